import { lateDoor } from '../shell/frame/late'

// The pages of this room. Their code is not in the first load.

export const editServer = lateDoor(() => import('./list/server-form'), 'editServer')
