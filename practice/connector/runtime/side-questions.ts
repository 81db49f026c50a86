/*
 * Takes questions beside the conversation, one at a time, and gives them out in pages. A question
 * is told as running at once and as completed after a pause. The map that the handlers read is
 * filled from these events by noteRuntimeEvent, not by the handlers.
 */
import { pause } from '../../../src/shell/pause'
import type { SideQuestion } from '../../../src/shell/types'
import { emit } from '../events'
import { type Answers, Refusal, sessionOf } from '../world'

// Questions beside the conversation. An id is taken once, however often it is sent.

export const sideQuestionAnswers: Answers = {
  'GET /sessions/:sid/side-questions': (world, { params, query }) => {
    // A missing value becomes 0 and sets no limit; real numbers start at 1.
    const before = Number(query.get('before'))
    const older = [...sessionOf(world, params.sid).runtime.sideQuestions.values()].filter(
      ({ seq }) => !before || seq < before,
    )
    // Of 25 questions the first page holds 6 to 25 and gives 6 as before, which then brings 1 to
    // 5.
    const items = older.slice(-Number(query.get('limit') ?? 20))
    return { items, hasMore: older.length > items.length, before: items[0]?.seq ?? 0 }
  },

  'POST /sessions/:sid/side-question': (world, { params, body }) => {
    const session = sessionOf(world, params.sid)
    const { sideQuestions } = session.runtime
    const { id, question } = body
    // This must precede the check below, or a running question sent again would be refused because
    // of itself.
    if (sideQuestions.has(id)) return { item: sideQuestions.get(id) }
    if ([...sideQuestions.values()].some(({ status }) => status === 'running')) {
      throw new Refusal(409, '请等待上一个侧边问题回答完毕')
    }
    const tell = (item: SideQuestion) =>
      emit(world, session, 'claude/sideQuestion', { item: { ...item, updatedAt: world.now() / 1_000 } })
    const item = {
      id,
      question,
      seq: sideQuestions.size + 1,
      createdAt: world.now() / 1_000,
      status: 'running',
    }
    tell(item)
    const response = `关于「${question.slice(0, 40)}」：\n我是练习用的 Agent，给不出真正的答案。这个问题和答复都不会进入主对话，也没有打断正在做的事。`
    // The request is answered without waiting for this. The second event has the same id, so it
    // replaces the running entry.
    void pause(4_000 / world.speed).then(() => tell({ ...item, status: 'completed', response }))
    return { item: sideQuestions.get(id) }
  },
}
