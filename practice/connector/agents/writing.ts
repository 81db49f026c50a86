/*
 * Scripts that answer with text alone: a short confirmation of what arrived, a plan, or a long
 * report. answerBriefly hands over to proposePlan when the session is in plan mode, and
 * writeReport streams the Markdown constant at the end.
 */
import type { Turn } from './turn'

export async function answerBriefly(turn: Turn): Promise<void> {
  const { text, images, files = [] } = turn.message
  if (turn.planning) return proposePlan(turn)
  // A count of 0 stays 0 here and is dropped by filter(Boolean) below: two images and no files add
  // only "，附 2 张图片".
  const extras = [images.length && `${images.length} 张图片`, files.length && `${files.length} 个文件`]
  await turn.think('这是练习服务器，先确认收到了什么，再说明可以试什么。')
  await turn.say(`收到：${text || '没有文字'}${extras
    .filter(Boolean)
    .map(extra => `，附 ${extra}`)
    .join('')}。

我是练习用的 Agent，不会真的执行任务。消息里带上「报告」「修复」「审批」「提问」「十分钟」等词，可以看到不同的过程；完整的列表在会话「从这里开始」里。`)
  if (turn.agent === 'claude')
    turn.tell('claude/promptSuggestion', { text: '写一份报告，说明登录超时的原因' })
}

export async function proposePlan(turn: Turn): Promise<void> {
  await turn.think('范围是登录回调，不能碰数据库。分三步，每一步都能单独回退。')
  // Goes out as a plan item rather than an agent message.
  await turn.propose(`## 修复弱网下的登录

1. **放宽超时**：回调等待从 3 秒改为 10 秒。
2. **沿用 \`state\`**：重试不再生成新的值。
3. **补测试**：用请求拦截模拟 20% 丢包。

每一步单独提交，出问题可以只回退那一步。`)
}

export async function writeReport(turn: Turn): Promise<void> {
  await turn.think('读者是整个团队：先给结论，再给数据和做法，最后列出还没有把握的地方。')
  await turn.say(report)
}

/**
 * Inside this template literal backticks are escaped and backslashes doubled, so `\\approx`
 * reaches the reader as `\approx`. The dollar signs of the formulas can stand bare as long as no
 * brace follows them directly.
 */
export const report = `# 登录超时分析报告

**结论：弱网下的登录失败来自重试，而不是超时本身。**只改一处，失败率就能从 *18.3%* 降到 *0.9%* 左右。

## 现象

登录回调（OAuth callback）在弱信号下要走两次往返。三种网络下的数据如下：

| 网络 | 交换耗时 | 失败率 | 样本 |
|:--|--:|--:|--:|
| Wi-Fi | 0.4 s | 0.1% | 18,204 |
| 4G 良好 | 1.2 s | 0.6% | 9,377 |
| 4G 弱信号 | 4.7 s | 18.3% | 1,204 |

## 原因

回调只等 \`3s\`。设单次往返成功的概率为 $p$，两次往返都成功的概率是 $p^2$；重试 $n$ 次之后

$$
P(n) = 1 - (1 - p^2)^{n+1}
$$

弱信号下 $p \\approx 0.9$，不重试时只有 $P(0) = 0.81$，重试两次就到 $P(2) = 0.993$。可惜重试换了新的 \`state\`，后两次注定失败：

\`\`\`mermaid
flowchart TD
  A[用户点击登录] --> B{3 秒内有回应？}
  B -->|有| C[登录成功]
  B -->|没有| D[生成新的 state 重试]
  D --> E[服务端拒绝旧授权码]
\`\`\`

## 做法

1. 超时放宽到 10 秒，只重试网络错误；
2. 重试沿用同一个 \`state\`：

   \`\`\`ts
   const token = await retry(
     () => exchange(code, { state }), // 同一个 state，服务端可以认出来
     { times: 2, timeout: 10_000 },
   )
   \`\`\`

3. 发布后观察一周：
   - [x] 失败率面板
   - [ ] 按运营商拆分
   - [ ] 海外节点

> 授权码只能使用一次。如果服务端其实已经收到第一次请求，重试会得到 \`invalid_grant\`，这时应当请用户重新登录。

## 还没有把握的地方

海外节点的样本太少（n = 37），暂时不下结论。原始数据在 [docs/login-timeout.csv](docs/login-timeout.csv)，计算脚本是 \`scripts/login_stats.py\`。
`
