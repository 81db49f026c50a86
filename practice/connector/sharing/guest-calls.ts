import type { QueueEntry, ShareCapabilities } from '../../../src/shell/types'
import { type Call, Refusal, sessionState } from '../world'
import type { Visit } from './guests'
import { isSeated } from './records'

// Which of the app's calls a guest may make, and what they get to see. What is not listed here is refused.

/** Says why a call is refused, or nothing. */
type Rule = (visit: Visit, call: Call) => string | false | undefined

const notOpen = '共享访客不能进行此操作'

const capabilityNames: Record<keyof ShareCapabilities, string> = {
  session_settings: '会话设置',
  permission_settings: '权限配置',
  goals: '目标模式',
  web_search: '联网选项',
  file_resources: '查看链接文件',
}

/** What each field of a session's settings needs. No guest may set another. */
const settingNeeds = new Map<string, keyof ShareCapabilities>([
  ['model', 'session_settings'],
  ['effort', 'session_settings'],
  ['permission_mode', 'permission_settings'],
  ['sandbox', 'permission_settings'],
  ['approval', 'permission_settings'],
])

const lacks = ({ share }: Visit, key: keyof ShareCapabilities) =>
  !share.capabilities[key] && `此共享未开放${capabilityNames[key]}`

const may =
  (key: keyof ShareCapabilities): Rule =>
  visit =>
    lacks(visit, key)

const seat: Rule = ({ world, guest }) => !isSeated(world, guest) && '请先取得协作名额'

const ownRow: Rule = (visit, { params }) => !hasWritten(visit, params.id) && '只能修改自己的排队消息'

const ownImage: Rule = (visit, { params }) => !belongsHere(visit, params.name) && '此图片不属于共享的会话'

const noReload: Rule = (_visit, { body }) => body.refresh && notOpen

const message: Rule = (visit, { body }) => {
  const { text, images, files = [], links = [], skills = [], goal, web_search_mode: search = 'auto' } = body
  // It stands in everybody's queue, and the agent's turn would fail on it.
  if (typeof text !== 'string' || ![images, files, links].every(isTextList)) return '消息格式不正确'
  const foreign = [...images, ...files].some(name => !belongsHere(visit, name))
  return (
    (skills?.length !== 0 && notOpen) || // a skill names any path of the host
    (goal && lacks(visit, 'goals')) ||
    (search !== 'auto' && lacks(visit, 'web_search')) ||
    (foreign && '附件不属于共享的会话')
  )
}

const settings: Rule = (visit, { body }) => {
  const needs = Object.keys(body).map(field => settingNeeds.get(field))
  if (!needs.length) return lacks(visit, 'permission_settings') && lacks(visit, 'session_settings')
  return needs.map(key => (key ? lacks(visit, key) : notOpen)).find(Boolean)
}

/** By method and the path below the shared session. */
const sessionCalls: Record<string, Rule[]> = {
  'GET history': [],
  'GET events': [],
  'GET queue': [],
  'GET image-data/:name': [ownImage],
  'GET native-attachments/:itemId': [],
  'GET native-attachments/:itemId/:blockIndex': [],
  'POST goal-get': [],
  'POST queue-receipts': [],

  // What the panels only read
  'GET tasks': [],
  'GET tasks/:id/messages': [],
  'GET tasks/:id/result': [],
  'GET tasks/:id/resume-request': [],
  'GET tasks/:id/children/:child/messages': [],
  'GET subagents/:id/history': [],
  'GET side-questions': [],
  'POST tasks/refresh': [],
  'POST task-output': [],
  'POST context': [],
  'POST native-usage': [],
  'POST native-plan': [],
  'POST commands': [noReload],

  'POST queue': [seat, message],
  'PUT queue/:id': [seat, ownRow, message],
  'DELETE queue/:id': [seat, ownRow],
  'POST queue/:id/edit': [seat, ownRow],
  'POST queue/:id/edit-cancel': [seat, ownRow],
  'POST queue/:id/top': [seat, ownRow],
  'POST queue/:id/steer': [seat, ownRow],
  'POST respond': [seat],
  'POST interrupt': [seat],
  'POST compact': [seat],
  'POST upload': [seat],
  'POST upload-file': [seat],
  'POST goal-set': [seat, may('goals')],
  'POST goal-clear': [seat, may('goals')],
  'POST mode': [seat, may('session_settings')],
  'POST config': [seat, settings],
  'POST linked-file': [may('file_resources')],
}

/** One of the app's calls, and how the owner would get it answered. */
export interface AppCall {
  /** 'POST /sessions/:sid/queue' */
  name: string
  call: Call
  answer(call: Call): unknown
}

export async function answerGuest(visit: Visit, wanted: AppCall | undefined): Promise<unknown> {
  if (!wanted) throw new Refusal(403, notOpen)
  const { name, call, answer } = wanted
  const { world, session, guest } = visit
  if (name === 'GET /sessions') return [sessionState(session)]
  if (name === 'GET /projects') return world.projects.filter(({ id }) => id === session.state.project_id)

  const rules = sessionCalls[name.replace('/sessions/:sid/', '')]
  if (!rules) throw new Refusal(403, notOpen)
  if (call.params.sid !== session.state.id) throw new Refusal(403, '共享访客只能访问被共享的会话')
  const refusal = rules.map(rule => rule(visit, call)).find(Boolean)
  if (refusal) throw new Refusal(403, refusal)

  const reply = (await answer({ ...call, guest })) as { queue?: QueueEntry[] }
  if (!reply.queue) return reply
  return { ...reply, queue: reply.queue.map(row => ({ ...row, sharedEditable: hasWritten(visit, row.id) })) }
}

function isTextList(value: unknown): boolean {
  return Array.isArray(value) && value.every(entry => typeof entry === 'string')
}

function hasWritten({ session, guest }: Visit, messageId = ''): boolean {
  return session.messages.get(messageId)?.guest === guest
}

/** The uploads of all sessions lie side by side. This one was sent to the shared session, or is shown in it. */
function belongsHere({ world, session }: Visit, name = ''): boolean {
  if (world.uploads.get(name)?.sessionId === session.state.id) return true
  const parts = [...session.items.values()].flatMap(({ content }) => content ?? [])
  return parts.some(({ path }) => path?.split('/').at(-1) === name)
}
