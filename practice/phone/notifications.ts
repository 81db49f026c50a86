import type { NotificationSettings } from '../../src/shell/bridge'
import { type PhoneFamily, sayInstead } from './family'

/** This system allows everything but notices on the lock screen, so that there is a warning to see. */
const system: NotificationSettings = {
  systemAllowed: true,
  monitorImportance: 3,
  completionImportance: 4,
  completionSound: true,
  systemLockscreen: 0,
}

/** The desktop's notifications, with a phone's system around them. */
export const notifications: PhoneFamily = ({ link, inherited: { calls, direct } }) => {
  const asOnPhone = (settings: NotificationSettings) => ({ ...settings, ...system })
  return {
    calls: {
      notificationTone: async (...args) => asOnPhone(await calls.notificationTone!(...args)),
      notificationQuietHours: async (...args) => asOnPhone(await calls.notificationQuietHours!(...args)),
      testCompletionNotification: (_id, title) => sayInstead(link, `手机会通知“${title}”已完成`),
    },
    direct: {
      notificationSettings: () => JSON.stringify(asOnPhone(JSON.parse(direct.notificationSettings!()))),
      notificationChannel: () => sayInstead(link, '手机会打开系统中这一通知类别的设置'),
    },
  }
}
