import { html, nothing } from 'lit-html'
import { guard } from 'lit-html/directives/guard.js'
import { childConversation, nearEnd } from '../../conversation/messages/child-conversation'
import { openPage } from '../../shell/frame/dialog'
import { fromEnd } from '../../shell/frame/elements'
import { emptyState } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import type { AgentTask } from '../../shell/types'
import { type PageKind, pagedLoads } from '../paged-loads'

/** How one kind of agent gives out the conversation of a sub-agent. */
interface ChildSource<Message> {
  /** Reads a page and takes it in. `atEnd` tells whether the reader is at the end by then. */
  load(kind: PageKind, atEnd: () => boolean): Promise<void>
  held(): { messages: Message[]; hasOlder: boolean; readingOlder: boolean }
  row(message: Message): unknown
  every?(): number | undefined
}

/** A sub-agent's conversation, over the whole screen. `loadNewest` is for whoever hears that it has grown. */
export function openChildPage<Message extends { id: string }>(
  view: string,
  sid: string,
  task: AgentTask,
  { load, held, row, every }: ChildSource<Message>,
) {
  const title = task.description || task.agentPath || '子代理对话'
  const page = openPage(view, title, { session: sid, conversation: '返回父对话' })
  const atEnd = () => fromEnd(page.part('child-feed')) < nearEnd
  const loads = pagedLoads(page.signal, {
    load: kind => load(kind, atEnd),
    every,
    draw: toEnd => draw(toEnd),
  })

  const draw = childConversation(page, {
    older: loads.older,
    latest: loads.reset,
    retry: loads.retry,
    view() {
      const { messages, hasOlder, readingOlder } = held()
      const { running, error } = loads
      const isEmpty = !messages.length && !running && !error
      const rows = repeat(
        messages,
        ({ id }) => id,
        message => guard([message], () => row(message)),
      )
      return {
        rows: html`${rows}${isEmpty ? emptyState('messages-square', '暂无子代理消息') : nothing}`,
        loading: running && (running === 'older' ? 'older' : 'newest'),
        behind: readingOlder,
        hasOlder,
        error,
      }
    },
  })
  loads.start()
  return { signal: page.signal, loadNewest: loads.newest }
}
