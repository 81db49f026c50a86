/*
 * Gives out the conversations of sub-agents, the newest page first and each page in ascending
 * order. Task messages are paged by their seq and share one function, with a key that names the
 * task or its child. Threads are paged by position, through a cursor.
 */
import { type Answers, type Call, type HostSession, Refusal, sessionOf } from '../world'
import { taskOf } from './tasks'

// The conversations of sub-agents, page by page from their end.

const threadPageSize = 30

export const taskMessageAnswers: Answers = {
  'GET /sessions/:sid/tasks/:id/messages': (world, { params, query }) => {
    const session = sessionOf(world, params.sid)
    return messagePage(session, taskOf(session, params.id).id, query)
  },

  'GET /sessions/:sid/tasks/:id/children/:child/messages': (world, { params, query }) => {
    const session = sessionOf(world, params.sid)
    const { id, workflowRunId } = taskOf(session, params.id)
    // A child without messages gets an empty page; only an unknown task is left to taskOf.
    return { ...messagePage(session, `${id}/${params.child}`, query), workflowRunId }
  },

  'GET /sessions/:sid/subagents/:id/history': (world, { params, query }) => {
    const { tasks, threads, stuckCursor } = sessionOf(world, params.sid).runtime
    if (!tasks.has(params.id!)) throw new Refusal(404, '子代理不存在')
    const items = threads.get(params.id!) ?? []
    const cursor = query.get('cursor')
    // The cursor names the index before which the page ends. Of 70 items the first page holds 40
    // to 69 and names before:40, the next 10 to 39, and the last 0 to 9 with no cursor.
    const end = cursor ? Number(cursor.replace('before:', '')) : items.length
    const start = Math.max(0, end - threadPageSize)
    const data = items
      .slice(start, end)
      .map(({ sentAt, ...item }) => ({ item, startedAtMs: sentAt && sentAt * 1_000 }))
    const next = start ? `before:${start}` : null
    return { data, order: 'asc', nextCursor: cursor && stuckCursor ? cursor : next }
  },
}

function messagePage({ runtime }: HostSession, key: string, query: Call['query']) {
  const before = Number(query.get('before'))
  const older = (runtime.taskMessages.get(key) ?? []).filter(({ seq }) => !before || seq < before)
  const items = older.slice(-Number(query.get('limit') ?? 20))
  const hasMore = older.length > items.length
  // An empty page gives 0 as before, together with a false hasMore.
  return { items, withdrawnIds: [], before: items[0]?.seq ?? 0, hasMore, source: 'transcript' }
}
