import type { TimelineItem } from '../../shell/types'

/** What stands after the last slash of either kind. */
export function fileName(path = ''): string {
  return path.split(/[/\\]/).at(-1)!
}

/** The text parts of a message, without those that only repeat a mention. */
export function textContent({ content = [] }: Pick<TimelineItem, 'content'>): string {
  const repeated = new Set(
    content
      .filter(part => part.type === 'mention')
      .map(({ name, path }) => `Attached file: ${name}\nLocal path: ${path}`),
  )
  return content
    .filter(part => part.type === 'text' && !repeated.has(part.text ?? ''))
    .map(part => part.text ?? '')
    .join('\n')
}

/** What the reader sees of a message, to copy, edit or quote it. */
export function visibleMessageText(item: TimelineItem): string {
  return groupTask(item)?.text ?? wholeText(item)
}

const wholeText = (item: TimelineItem) => item.text || textContent(item)

/** What a guest has written is never read as one: a header of their own making would hide the rest from the owner. */
export function groupTask(item: TimelineItem): ReturnType<typeof groupTaskDisplay> {
  const mayBeTask = item.type === 'userMessage' && !item.sharedAuthor
  return mayBeTask ? groupTaskDisplay(wholeText(item)) : null
}

const taskMarker = '\n群消息内容：\n'
const oldTaskHeader =
  /^\[Vantle Agent 群聊任务\]\n群: (.*) \([0-9a-f]{32}\)\n消息 ID: [0-9a-f-]{36}\n你的成员名: /

/** A message of a group chat comes with a header for the agent, which the reader needn't see. */
export function groupTaskDisplay(text: unknown): { group: string; sender: string; text: string } | null {
  if (typeof text !== 'string') return null
  const end = text.indexOf(taskMarker)
  if (end < 0) return null
  const header = text.slice(0, end)
  const message = text.slice(end + taskMarker.length)
  const [version, fields = ''] = header.split('\n', 2)
  if (version !== '[Vantle Agent 群聊任务 v2]' || !header.includes('\n')) {
    const group = oldTaskHeader.exec(header)?.[1]
    return group === undefined ? null : { group, sender: '', text: message }
  }
  try {
    const { group_id, message_id, group, sender } = JSON.parse(fields)
    const known = /^[0-9a-f]{32}$/.test(group_id) && /^[0-9a-f-]{36}$/.test(message_id)
    if (!known || typeof group !== 'string' || typeof sender !== 'string') return null
    return { group, sender, text: message }
  } catch {
    return null
  }
}
