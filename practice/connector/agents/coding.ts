/*
 * Scripts of everyday coding work: fixing a bug by a list of steps, searching the web, and calling
 * the tools of an issue tracker. None of them waits for a decision by the user. The searches,
 * commands, edits and tool results are fixed texts, and the closing messages repeat facts from
 * them, so both must be changed together.
 */
import type { Turn } from './turn'

const loginDiff = `@@ -18,7 +18,10 @@ export async function callback(url: URL) {
-  const token = await exchange(code, { timeout: 3_000 })
+  const token = await retry(
+    () => exchange(code, { state, timeout: 10_000 }),
+    { times: 2, on: isNetworkError },
+  )`

export async function fixBug(turn: Turn): Promise<void> {
  const steps = ['复现问题', '找到原因', '修改登录回调', '补充测试', '运行全部测试']
  // The number says how many steps are done, so 0 makes the first one current.
  turn.steps(steps, 0, '先复现，再动手；不改数据库结构。')
  await turn.think('错误只在弱网下出现，说明和时间有关。先看回调请求等多久，再看重试时带的是哪个 state。')
  await turn.run('rg -n "timeout|state" src/auth', [
    'src/auth/callback.ts:21:  const token = await exchange(code, { timeout: 3_000 })',
    'src/auth/callback.ts:34:  const state = crypto.randomUUID()',
    'src/auth/session.ts:12:  if (stored.state !== state) throw new StateMismatch()',
  ])
  // Goes from 0 to 2, since the search above covers both reproducing the problem and finding its
  // cause.
  turn.steps(steps, 2)
  await turn.say('回调只等 3 秒，而重试会生成新的 `state`，旧的随即作废。我来改成沿用同一个。', 'commentary')
  await turn.edit([{ path: 'src/auth/callback.ts', diff: loginDiff }])
  turn.steps(steps, 3)
  await turn.edit([
    {
      path: 'src/auth/callback.test.ts',
      diff: "@@ -60,0 +61,4 @@\n+test('沿用同一个 state 重试', async () => {\n+  …\n+})",
    },
  ])
  turn.steps(steps, 4)
  // The three files' counts, 14, 9 and 31, add up to the 54 that the output and the closing
  // message name.
  await turn.run(
    'pnpm test',
    [
      ' ✓ src/auth/session.test.ts (14)',
      ' ✓ src/auth/callback.test.ts (9)',
      '   ✓ 沿用同一个 state 重试',
      '   ✓ 非网络错误不重试',
      ' ✓ src/cart/total.test.ts (31)',
      ' Tests  54 passed    Time  4.18s',
    ],
    { each: 450 },
  )
  // Equals the length of the list, so no step is left open.
  turn.steps(steps, 5)
  await turn.say(`改好了，54 个测试全部通过。

1. 超时放宽到 10 秒，只重试网络错误；
2. 重试沿用同一个 \`state\`，登录不会再中途作废。

改动只在 \`src/auth/callback.ts\`，没有碰数据库。`)
}

export async function searchWeb(turn: Turn): Promise<void> {
  await turn.search('OAuth 2.0 state parameter retry best practice')
  await turn.search('RFC 9700 state PKCE')
  await turn.say(`查到两条可靠的依据：

- **RFC 9700** 建议用 PKCE 防止授权码被截获，\`state\` 用来绑定浏览器会话；
- 同一次授权里重试时，\`state\` 可以不变，但授权码只能用一次。

所以我们的做法是：*网络错误*可以重试，*授权码已使用*不能重试。参考：[RFC 9700](https://www.rfc-editor.org/rfc/rfc9700)`)
}

export async function useTools(turn: Turn): Promise<void> {
  // The two issue numbers returned here are the ones the closing message names, and 1207 is looked
  // up next.
  await turn.useTool(
    'issue-tracker',
    'search',
    { query: '登录 超时', state: 'open' },
    { issues: [1182, 1207] },
  )
  await turn.useTool('issue-tracker', 'get', { id: 1207 }, { title: '地铁里登录总是失败', votes: 23 })
  await turn.say('相关的未关闭问题有两条：#1182 和 #1207。后者有 23 人附议，描述的正是弱网下的重试失败。')
}
