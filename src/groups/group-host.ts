import { listOf } from '../shell/border'
import { route } from '../shell/route'
import { unlessDead } from '../shell/sync/dead-request'
import { isNamed } from '../shell/sync/replies'
import { messageId } from '../shell/text'
import { api, failureStatus } from '../shell/transport'
import type { AttachmentItem, RequestResponse } from '../shell/types'
import type { GroupAlert, GroupMessage, GroupSettings, GroupState } from './types'

// A group itself and its messages, as the host keeps them.

export async function createGroup(name: string): Promise<{ id: string; name: string }> {
  const reply = await api<{ id: string }>('/agent-groups', { name })
  if (!isNamed(reply)) throw new Error('创建结果未确认，请刷新群聊列表后查看')
  return { id: reply.id, name }
}

/** Without a cursor: the latest messages. With one: what has changed since, in and after the visible ones. */
export async function readGroup(
  gid: string,
  since?: { after: number; visibleFrom: number },
): Promise<GroupState> {
  const path = route`/agent-groups/${gid}?after=${since?.after}&visible_from=${since?.visibleFrom}`
  const reply = await unlessDead(api<GroupState>(path))
  // Taken for an empty group, it would wipe the feed and its copy on the device.
  if (!Array.isArray(reply?.members)) throw new Error('响应数据不完整，请重试')
  return usableGroup(reply)
}

/** A reply or a stored copy in the shape that the types promise. */
export function usableGroup(group: Partial<GroupState>): GroupState {
  const members = listOf(group.members)
    .filter(isNamed)
    .map(member => ({ ...member, name: String(member.name ?? '') }))
  const nameOf = (member: string) => members.find(({ id }) => id === member)?.name || '成员'
  return {
    ...group,
    name: String(group.name ?? ''),
    members,
    messages: usableMessages(group.messages),
    deliveries: listOf(group.deliveries),
    alerts: listOf(group.alerts).map(alert => ({ ...alert, name: alert.name || nameOf(alert.member_id) })),
    work: listOf(group.work).map(row => ({ ...row, member_id: row.member_id ?? '' })),
    read_links: listOf(group.read_links),
    rounds: listOf(group.rounds),
  }
}

function usableMessages(rows?: GroupMessage[]): GroupMessage[] {
  return listOf(rows)
    .filter(row => isNamed(row) && Number.isFinite(row.seq))
    .map(row => ({
      ...row,
      sender: String(row.sender ?? ''),
      text: String(row.text ?? ''),
      attachments: listOf(row.attachments),
    }))
}

export type OlderBatch = Pick<GroupState, 'messages' | 'has_more'>

export async function readOlder(gid: string, before: number): Promise<OlderBatch> {
  const { messages, has_more } = await unlessDead(
    api<OlderBatch>(route`/agent-groups/${gid}?before=${before}`),
  )
  return { messages: usableMessages(messages), has_more }
}

/** Gives the settings as the host has them afterwards. */
export async function saveGroupSettings(gid: string, body: GroupSettings): Promise<GroupSettings> {
  const reply = await api<{ settings?: GroupSettings } | undefined>(
    route`/agent-groups/${gid}`,
    body,
    'PATCH',
  )
  return reply?.settings ?? readGroup(gid)
}

/** Safe to repeat after a lost reply. A 404 alone proves nothing: an older connector may not know the call. */
export async function dissolveGroup(gid: string): Promise<void> {
  const notFound = (error: unknown) => failureStatus(error) === 404
  try {
    await api(route`/agent-groups/${gid}`, undefined, 'DELETE')
  } catch (error) {
    const gone = notFound(error) && (await readGroup(gid).then(() => false, notFound))
    if (!gone) throw error
  }
}

interface Post {
  id: string
  text: string
  goal_id?: string
  attachments: AttachmentItem[]
  broadcast: boolean
  targets: string[]
}

/** Safe to repeat: the host knows a message by its id and dispatches it once. */
export function postMessage(gid: string, post: Post): Promise<unknown> {
  const attachments = post.attachments.map(({ localPreview, uploadIndex, ...item }) => item)
  return unlessDead(api(route`/agent-groups/${gid}/messages`, { ...post, attachments }))
}

/** A message that may lie far before those of the feed. */
export async function readMessage(gid: string, id: string): Promise<{ text: string; sender?: string }> {
  const { text, sender } = await api<Partial<GroupMessage>>(route`/agent-groups/${gid}/messages/${id}`)
  return { text: String(text ?? ''), sender }
}

export async function recoverDelivery(gid: string, id: string, member: string): Promise<void> {
  const { status } = await api<{ status?: string }>(
    route`/agent-groups/${gid}/messages/${id}/members/${member}/recover`,
    {},
  )
  if (status === 'failed') throw new Error('尚不能确认是否已接收，已保留任务并等待后台核对，不会重复发送。')
}

export function cancelQueued(gid: string, id: string): Promise<unknown> {
  return api(route`/agent-groups/${gid}/messages/${id}/queued`, undefined, 'DELETE')
}

export async function interruptMember(gid: string, member: string, turnId?: string): Promise<void> {
  const { interrupted } = await api<{ interrupted?: boolean }>(
    route`/agent-groups/${gid}/members/${member}/interrupt`,
    { turnId },
  )
  if (interrupted === false) throw new Error('任务已经结束或切换，请刷新后重试')
}

export function answerMember(
  gid: string,
  { member_id, payload }: GroupAlert,
  response: RequestResponse,
): Promise<unknown> {
  const body = {
    requestId: payload?.requestId,
    turnId: payload?.turnId,
    ...response,
    message_id: messageId(),
  }
  return api(route`/agent-groups/${gid}/members/${member_id}/respond`, body)
}
