import { html } from 'lit-html'
import { conversationMessageHtml } from '../../conversation/messages/message-markup'
import { toolHtml } from '../../conversation/messages/tool-card'
import { listOf } from '../../shell/border'
import { route } from '../../shell/route'
import { unlessDead } from '../../shell/sync/dead-request'
import { api } from '../../shell/transport'
import type { AgentTask, TimelineItem } from '../../shell/types'
import { noCodexMessages, type ThreadPage, withCodexPage } from './child-messages'
import { openChildPage } from './child-page'
import { workingPause } from './task-fold'
import { isUnderWay } from './task-status'
import { taskActivityState } from './task-tracker'

interface SubAgentHistoryPage {
  data?: { item?: TimelineItem; startedAtMs?: number }[]
  nextCursor?: string
  order?: string
}

/** So many pages without an entry are passed over in one load. */
const attempts = 3

/** The thread of one of Codex's sub-agents. No event tells of its messages: it is read again while it runs. */
export function showCodexTaskMessages(sid: string, task: AgentTask): void {
  const runs = () => isUnderWay(taskActivityState().tasks.get(task.id) ?? task)
  let held = noCodexMessages
  /** If it has ended since, its last answer may have come too late for that load. */
  let ranAtLoad = false
  openChildPage('codex-child-messages', sid, task, {
    async load(kind, atEnd) {
      ranAtLoad = runs()
      const page = await readPage(sid, task.id, kind === 'older' ? held.cursor : '')
      held = withCodexPage(held, page, kind, atEnd())
    },
    held: () => ({ messages: held.items, hasOlder: held.cursor !== '', readingOlder: held.readingOlder }),
    row: (item: TimelineItem) => itemView(item, `${sid}:child:${task.id}`),
    every: () => (!held.readingOlder && (ranAtLoad || runs()) ? workingPause : undefined),
  })
}

async function readPage(sid: string, thread: string, from: string): Promise<ThreadPage> {
  let cursor = from
  for (let attempt = 1; ; attempt++) {
    const path = route`/sessions/${sid}/subagents/${thread}/history?order=asc&cursor=${cursor || undefined}`
    const { data, nextCursor = '', order } = await unlessDead(api<SubAgentHistoryPage>(path))
    if (cursor && nextCursor === cursor) throw new Error('原生历史分页未前进，请刷新重试')
    cursor = nextCursor
    const items = listOf(data).flatMap(({ item, startedAtMs }) =>
      item?.id ? { ...item, sentAt: item.sentAt ?? (startedAtMs && startedAtMs / 1_000) } : [],
    )
    if (items.length || !cursor || attempt === attempts) {
      return { items: order === 'asc' ? items : items.reverse(), cursor }
    }
  }
}

function itemView(item: TimelineItem, scope: string) {
  if (['userMessage', 'agentMessage', 'plan', 'systemNote'].includes(item.type)) {
    return conversationMessageHtml(item, { readOnly: true, name: 'Codex', scope })
  }
  // The thread's record doesn't mark a step as completed, as the events do.
  const step = { ...item, completed: item.completed ?? item.status !== 'inProgress' }
  return html`<div class="process-group" data-item=${item.id}>${toolHtml(step)}</div>`
}
