/*
 * Scripts for the awkward courses a turn can take: a long job, announced retries, a failed build,
 * a lost connection, a message taken back and a configuration changed from outside. They act
 * through the steps of the Turn they receive. fail and disconnect end by throwing, and the class
 * of the error decides how work closes the turn.
 */
import { configPath } from '../gateway/suppliers'
import { AgentFailure, Disconnection, type Turn } from './turn'

/** Works on for ten minutes: time enough to queue, add and interrupt. */
export async function longRun(turn: Turn): Promise<void> {
  const batches = 40
  const steps = ['导出旧队列', '迁移消息', '逐批核对', '切换消费者', '清理旧队列']
  await turn.say('共 40 批消息，每批迁移后立即核对。过程中可以随时补充要求。', 'commentary')
  for (let batch = 1; batch <= batches; batch++) {
    // Batches 1 to 13 give 1, 14 to 26 give 2, 27 to 39 give 3, and batch 40 gives 4.
    turn.steps(steps, Math.min(4, 1 + Math.floor((batch / batches) * 3)))
    const name = `batch-${String(batch).padStart(2, '0')}`
    // At speed 1 a batch takes 0.5 s + 4 × 3 s + 2 s = 14.5 s, so 40 of them come to 580 s.
    await turn.run(
      `node scripts/migrate.mjs --batch ${batch}`,
      ['读取 500 条', '写入 billing-v2 …', '核对金额与币种', `✓ ${name} 完成，0 处差异`],
      { each: 3_000 },
    )
    if (batch % 8 === 0) await turn.say(`已完成 ${batch} / ${batches} 批，没有差异。`, 'commentary')
    await turn.pause(2_000)
  }
  await turn.say('20,000 条消息全部迁移并核对完毕，新队列已经接手。')
}

export async function retry(turn: Turn): Promise<void> {
  await turn.think('先看最近一次部署改了什么。')
  for (const attempt of [1, 2]) {
    // The error is only reported, not thrown, so the script goes on and the turn can still
    // complete.
    turn.tell('error', { error: { message: `模型暂时繁忙，正在重试（${attempt}/5）` }, willRetry: true })
    await turn.pause(2_500)
  }
  await turn.say('重试成功。最近一次部署只改了静态资源，和登录无关。')
}

export async function fail(turn: Turn): Promise<void> {
  await turn.run(
    'pnpm build',
    ['vite v8 building for production…', '✗ Build failed in 812ms', 'Out of memory'],
    { exitCode: 134 },
  )
  throw new AgentFailure('构建进程内存不足，任务已停止')
}

export async function disconnect(turn: Turn): Promise<void> {
  await turn.say('正在读取服务器日志，文件比较大，', 'commentary')
  // Unlike AgentFailure, this makes work return without calling endTurn, so no turn/completed
  // follows.
  throw new Disconnection('与 Agent 的连接已断开')
}

export async function takeBack(turn: Turn): Promise<void> {
  await turn.pause(800)
  turn.takeBack()
  await turn.say('已撤回上一条消息和它之后的内容，可以从那里重新开始。')
}

/** Writes into Codex's configuration behind the model gateway's back. */
export async function changeCodexFile(turn: Turn): Promise<void> {
  const { gateway } = turn.world
  await turn.run(`sed -i 's/^model = .*/model = "atlas-5-mini"/' ${configPath}`, [])
  gateway.file = { ...gateway.file, model: 'atlas-5-mini' }
  gateway.drift = Boolean(gateway.backup)
  gateway.revision++
  await turn.say('已把 Codex 配置里的默认模型改成 `atlas-5-mini`。')
}
