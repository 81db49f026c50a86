/*
 * Takes the user's messages to a group and hands them to members as tasks. Posting checks
 * everything first, then writes the message and dispatches it once per addressed member; the other
 * routes find those tasks again by message id, to retry a failed one or cancel those still
 * waiting.
 */
import { type Answers, Refusal } from '../world'
import { cancelWaiting, dispatch, enqueue } from './dispatch'
import { groupOf, type HostGroup, memberOf, post } from './records'

// What the user writes to a group. An id is taken once, however often it is sent.

export const messageAnswers: Answers = {
  'POST /agent-groups/:gid/messages': (world, { params, body }) => {
    const group = groupOf(world, params.gid)
    const { id, text, attachments, goal_id, broadcast } = body
    if (group.messages.some(message => message.id === id)) return { id }
    // An unknown target throws here, before anything has been written.
    const members = broadcast
      ? group.members
      : (body.targets as string[]).map(target => memberOf(group, target))
    // A message to nobody is just a note, which a paused group still takes.
    if (members.length && group.settings.paused) throw new Refusal(409, '群已暂停派发，只能留言')
    const goal = group.goals.find(goal => goal.id === goal_id)
    // An id that matches no goal leaves `goal` undefined and is refused as well.
    if (goal_id && goal?.state !== 'active') throw new Refusal(409, '这个目标已暂停或结束，不能再追加要求')
    const message = post(world, group, undefined, { id, text, attachments })
    for (const member of members) dispatch(world, group, message, member, goal?.root_id)
    return { id }
  },

  'GET /agent-groups/:gid/messages/:id': (world, { params }) => {
    const message = groupOf(world, params.gid).messages.find(({ id }) => id === params.id)
    if (!message) throw new Refusal(404, '这条群消息已不存在')
    return message
  },

  'POST /agent-groups/:gid/messages/:id/members/:member/recover': (world, { params }) => {
    const group = groupOf(world, params.gid)
    const task = tasksOf(group, params.id).find(({ member }) => member.id === params.member)
    if (!task) throw new Refusal(404, '没有这条投递记录')
    // Only a failed task is queued again, so repeating the call for a task in any other state
    // merely reports its status.
    if (task.status === 'failed') enqueue(world, group, task)
    return { status: task.status }
  },

  'DELETE /agent-groups/:gid/messages/:id/queued': (world, { params }) => {
    cancelWaiting(world, tasksOf(groupOf(world, params.gid), params.id))
    return {}
  },
}

const tasksOf = ({ tasks }: HostGroup, id?: string) => tasks.filter(({ message }) => message.id === id)
