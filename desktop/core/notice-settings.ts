import type { NotificationOption, NotificationSettings } from '../../src/shell/bridge'

/** Their notes in hertz. */
export const tones = [
  { id: 'classic', name: '经典三音', notes: [523, 659, 784] },
  { id: 'chime', name: '清脆双音', notes: [988, 1_319] },
  { id: 'soft', name: '柔和单音', notes: [440] },
]

/** Each with its state at first. The last five do nothing on a computer: they are kept for a phone. */
export const switches: Record<NotificationOption, boolean> = {
  complete: true,
  completeBanner: true,
  completeSound: true,
  stage: false,
  attention: true,
  failure: true,
  live: true,
  persistentIcon: true,
  lockscreen: true,
  sound: true,
  vibration: true,
}

/** The quiet hours may pass midnight. */
export function isQuiet(settings: NotificationSettings, now: Date): boolean {
  const { quietEnabled, quietStart: start = '', quietEnd: end = '' } = settings
  const time = now.toTimeString().slice(0, 5)
  return quietEnabled === true && (start <= end ? start <= time && time < end : start <= time || time < end)
}
