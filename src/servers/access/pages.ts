import { lateDoor } from '../../shell/frame/late'

/** Opened from a server's workspace, and from a link that has been forwarded. */
export const showPortForwards = lateDoor(() => import('./port-forwards'), 'showPortForwards')
