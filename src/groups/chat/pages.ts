import { lateDoor } from '../../shell/frame/late'

// The pages that open from a group's chat. Each loads when it is first needed.

export const showGroupMembers = lateDoor(() => import('../members/members'), 'showGroupMembers')
export const showGroupMemberConversation = lateDoor(
  () => import('../members/member-viewer'),
  'showGroupMemberConversation',
)
export const showGroupSettings = lateDoor(() => import('../lifecycle/group-settings'), 'showGroupSettings')
export const showGroupTasks = lateDoor(() => import('../work/tasks'), 'showGroupTasks')
export const showGroupGoals = lateDoor(() => import('../work/goals'), 'showGroupGoals')
export const showGroupAssets = lateDoor(() => import('../assets/assets'), 'showGroupAssets')
