import { spendTokens } from '../events'
import type { Turn } from './turn'

/** Goes through the numbered steps of the plan that the message holds. */
export async function carryOutPlan(turn: Turn): Promise<void> {
  const steps = [...turn.message.text.matchAll(/^\d+\. (.+)$/gm)].map(([, step]) =>
    step!.replace(/[*`]/g, ''),
  )
  for (const [done, step] of steps.entries()) {
    turn.steps(steps, done, '按确认过的计划逐步实施，每一步单独提交。')
    const name = step.split('：')[0]
    await turn.edit([{ path: 'src/auth/callback.ts', diff: `@@ -18,0 +19 @@\n+// ${name}` }])
    await turn.run(`pnpm test && git commit -am "${name}"`, [' Tests  54 passed', `[main] ${name}`], {
      each: 1_400,
    })
  }
  turn.steps(steps, steps.length)
  await turn.say(`计划的 ${steps.length} 个步骤都完成了，测试全部通过。`)
}

/** Works round after round for as long as the goal is active, ten minutes at most. */
export async function pursueGoal(turn: Turn): Promise<void> {
  const isActive = () => turn.session.goal?.status === 'active'
  await turn.say('我会朝这个目标一轮一轮做下去。点击顶部的目标条可以暂停或结束它。', 'commentary')
  for (let round = 1; round <= 100 && isActive(); round++) {
    const rate = (99.5 - 18 / (round + 1)).toFixed(2)
    await turn.run(`node scripts/measure.mjs --round ${round}`, ['模拟 500 次登录', `成功率 ${rate}%`], {
      each: 700,
    })
    for (let rest = 0; rest < 8 && isActive(); rest++) await turn.pause(500)
  }
  if (isActive()) return turn.say('这一轮先到这里，目标还没有达成。')
  await turn.say('好，先停在这里。')
  if (isActive()) await pursueGoal(turn) // resumed while it was still speaking
}

/** The commands that Claude Code runs by itself, without asking the model. */
export async function changeSetting(turn: Turn): Promise<void> {
  const { world, session } = turn
  const { settings } = session.runtime
  const [command, value] = turn.message.text.split(/[ =](?!autoCompact)/)
  if (command === '/fast') settings.fast = value === 'on'
  else if (command === '/autocompact') settings.window = Number(value) || undefined
  else settings.autoCompact = value === 'true'
  spendTokens(world, session, 0)
  await turn.say(`设置已生效：\`${turn.message.text}\``)
}
