import type { Turn } from './turn'

/** The MCP server through which a member acts in its group. */
export const groupTools = 'vantle-group'

/** Hands in a document, and asks another member of the group to check it. */
export async function handOn(turn: Turn): Promise<void> {
  await turn.think('先把结论整理成文档，再请另一位成员独立核对。')
  const text = `# 处理记录\n\n任务：${turn.message.text}\n\n- 回调超时放宽到 10 秒\n- 重试沿用同一个 \`state\`\n`
  await turn.useTool(groupTools, 'submit_asset', { title: '处理记录', text }, { accepted: true })
  await turn.useTool(
    groupTools,
    'hand_on',
    { text: '请核对「处理记录」，有问题直接修复。' },
    { accepted: true },
  )
  await turn.say('「处理记录」已整理好，等另一位成员核对后就可以验收。')
}
