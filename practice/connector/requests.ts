/*
 * Puts an agent's questions to the user and brings the answers back. Asking returns a promise and
 * keeps its resolve function with the request in session.requests; responding takes the request
 * off that list and calls the function. The session is set running again only when no request is
 * left.
 */
import type { PendingRequest, RequestQuestion, RequestResponse } from '../../src/shell/types'
import { emit } from './events'
import { type Answers, type HostSession, Refusal, sessionOf, update, type World } from './world'

// What an agent asks of the user: approvals, questions and forms.

export const requestAnswers: Answers = {
  'POST /sessions/:sid/respond': (world, { params, body, guest }) => {
    const session = sessionOf(world, params.sid)
    // A message id that is already on record is acknowledged without another effect, so a repeated
    // answer is not refused.
    if (session.messages.has(body.message_id)) return {}
    // Ids are compared as JSON, which keeps the number 7 apart from the string "7".
    const key = JSON.stringify(body.requestId)
    const request = session.requests.find(({ payload }) => JSON.stringify(payload.requestId) === key)
    if (!request) throw new Refusal(409, '这个请求已经结束，无需再回答')
    const { requestId, message_id, ...response } = body
    // The record must stand before echo runs, which reads the guest's name from it.
    session.messages.set(message_id, {
      status: 'sent',
      body: { text: '', images: [] },
      revision: 0,
      shown: false,
      guest,
    })
    session.requests = session.requests.filter(other => other !== request)
    const { questions, displayAnswer } = request.payload
    if (questions && displayAnswer !== false) echo(world, session, questions, response, message_id)
    update(session, session.requests.length ? {} : { status: 'running' })
    request.answer?.(response)
    return {}
  },
}

/** The answer stands in the conversation. What was typed hidden does not. */
function echo(
  world: World,
  session: HostSession,
  questions: RequestQuestion[],
  { answers = {} }: RequestResponse,
  clientId: string,
): void {
  // A question with two answers gives three lines, a secret one only its own text.
  const text = questions
    .flatMap(({ id, question, isSecret }) => [question, ...(isSecret ? [] : (answers[id]?.answers ?? []))])
    .join('\n')
  const sharedAuthor = session.messages.get(clientId)?.guest?.name
  const content = [{ type: 'text', text }]
  const item = { id: `answer-${clientId}`, type: 'userMessage', clientId, content, sharedAuthor }
  emit(world, session, 'item/completed', { item, turnId: session.state.turn_id })
}

/** Asks the user and waits for the answer. */
export function ask(
  world: World,
  session: HostSession,
  method: string,
  payload: Omit<PendingRequest['payload'], 'requestId'>,
  signal: AbortSignal,
): Promise<RequestResponse> {
  return new Promise((resolve, reject) => {
    // A promise settles once, so an abort after the answer has no effect.
    signal.addEventListener('abort', () => reject(signal.reason), { once: true })
    const request = { method, payload: { requestId: world.id('request'), ...payload }, answer: resolve }
    session.requests = [...session.requests, request]
    update(session, { status: 'approval' })
  })
}

/**
 * Leaves out the function that takes the answer, so the result holds only the method and payload.
 */
export function openRequests({ requests }: HostSession): PendingRequest[] {
  return requests.map(({ method, payload }) => ({ method, payload }))
}
