/*
 * Three scripts in which the agent stops for the user and goes on according to the answer. One
 * asks leave to run a command, one puts two questions, and one has a form filled in. Each awaits
 * the turn's reply, so nothing after that point is shown before the user has decided. A refusal of
 * the command or the form ends its script early with a message.
 */
import type { Turn } from './turn'

export async function approval(turn: Turn): Promise<void> {
  await turn.think('先改回调，再补测试。弱网要能模拟丢包。')
  await turn.edit([
    {
      path: 'src/auth/callback.ts',
      diff: '@@ -21 +21 @@\n-exchange(code, { timeout: 3_000 })\n+exchange(code, { state, timeout: 10_000 })',
    },
  ])
  await turn.run('pnpm test auth/callback', [
    ' ✓ src/auth/callback.test.ts (9)',
    '   ✓ 沿用同一个 state 重试',
    ' Tests  9 passed    Time  1.84s',
  ])
  await turn.say('单元测试已通过。集成测试要模拟丢包，仓库里还没有请求拦截工具，需要先装一个。', 'commentary')
  // Held once, so that the command the user allows is exactly the one that is then run.
  const command = 'pnpm add -D msw@2 --filter @acme/auth'
  const allowed = await turn.approve('安装请求拦截工具，用来模拟弱网。只写入开发依赖。', { command })
  // A refusal skips both the installation and the weak-network test, which depends on the
  // installed package.
  if (!allowed) {
    await turn.say(
      '好的，不安装。我改用手写的 `fetch` 替身来模拟丢包，测试会少覆盖一种情况：**连接中途断开**。',
    )
    return
  }
  await turn.run(command, [
    'Progress: resolved 1284, reused 1279, downloaded 5, added 5, done',
    '+ msw 2.10.4',
  ])
  await turn.run('pnpm test weak-network', [
    ' ✓ test/weak-network.spec.ts (3)',
    '   ✓ 丢包 20% 时仍能登录',
    '   ✓ 断线后沿用同一个 state',
    '   ✓ 非网络错误不重试',
    ' Tests  3 passed    Time  6.02s',
  ])
  await turn.say('已安装 `msw`，三条弱网集成测试都通过了。')
}

export async function questions(turn: Turn): Promise<void> {
  await turn.think('重复执行只发生在夜里两点到三点之间，和夏令时、锁过期都可能有关。先确认期望的行为。')
  // The answers come back under the ids given here, so `overlap` and `notify` must match the names
  // used in the closing message.
  const answers = await turn.question([
    {
      id: 'overlap',
      question: '上一次任务还没结束时，新的任务应该怎么办？',
      options: [
        { label: '跳过这一次', description: '适合会自己补齐数据的任务' },
        { label: '排队等待', description: '每一次都会执行，但可能越积越多' },
      ],
    },
    {
      id: 'notify',
      question: '任务被跳过时通知谁？',
      options: [{ label: '值班群' }, { label: '只写日志' }],
    },
  ])
  // This output is the same whatever was answered; the choices show up only in the message after
  // it.
  await turn.run('git diff --stat', [
    ' cron/runner.ts | 18 ++++++++++++------',
    ' 1 file changed, 12 insertions(+), 6 deletions(-)',
  ])
  await turn.say(`已按你的回答修改 \`cron/runner.ts\`：

- 任务重叠时：**${answers.overlap}**
- 被跳过时通知：**${answers.notify}**`)
}

export async function form(turn: Turn): Promise<void> {
  await turn.say('发布单需要几项只有你知道的信息。', 'commentary')
  // A reply without content counts as an empty object, so an accepted form would then print `{}`.
  const { decision, content = {} } = await turn.form({
    server: 'release-desk',
    message: '填写这次发布的信息',
    mode: 'form',
    fields: [
      { name: 'version', label: '版本号', required: true, default: '2.8.0' },
      {
        name: 'channel',
        label: '发布渠道',
        required: true,
        options: [
          { value: 'beta', label: '内测' },
          { value: 'stable', label: '正式' },
        ],
      },
      {
        name: 'regions',
        label: '地区',
        type: 'array',
        options: [
          { value: 'bj', label: '北京' },
          { value: 'sh', label: '上海' },
          { value: 'sg', label: '新加坡' },
        ],
      },
      { name: 'percent', label: '灰度比例', type: 'integer', default: 10, description: '1 到 100' },
      { name: 'date', label: '发布日期', format: 'date' },
      { name: 'owner', label: '负责人邮箱', format: 'email' },
      { name: 'notify', label: '完成后通知值班群', type: 'boolean', default: true },
    ],
  })
  // Whatever isn't an acceptance ends here, and the content is ignored.
  if (decision !== 'accept') {
    await turn.say('没有填写发布单，发布先不进行。')
    return
  }
  await turn.say(`发布单已建好：

\`\`\`json
${JSON.stringify(content, null, 2)}
\`\`\``)
}
