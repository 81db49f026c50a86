import type { NotificationSettings } from '../../src/shell/bridge'
import { Failure } from '../core/failure'
import { isQuiet, tones } from '../core/notice-settings'
import type { Notice } from '../core/wire'
import type { PageWindow } from './link'
import type { PageFamily } from './operations'

/** Shows what the core's watch has found, as the browser's own notifications. */
export const notifications: PageFamily = link => {
  const { page } = link
  const allowed = () => page.Notification?.permission === 'granted'
  const askPermission = () => page.Notification?.requestPermission()

  function settings(): NotificationSettings {
    const chosen = link.getters.notificationSettings as NotificationSettings
    return { ...chosen, quietActive: isQuiet(chosen, new Date()), systemAllowed: allowed() }
  }

  function show({ kind, profile, sid, title, body }: Notice): void {
    const { completeBanner, completeSound, completionTone, quietActive } = settings()
    const completes = kind === 'complete'
    if (completes && completeSound && !quietActive) play(page, completionTone)
    if (!allowed() || (completes && !completeBanner)) return
    const notification = new page.Notification(title, { body, silent: completes || quietActive })
    notification.addEventListener('click', () => {
      notification.close()
      page.focus()
      if (sid) page.openSession?.(sid, profile)
    })
  }

  const tellFocus = () => link.command('focusChanged', page.document.hasFocus())
  page.addEventListener('focus', tellFocus)
  page.addEventListener('blur', tellFocus)
  link.whenOpened(tellFocus)
  link.listen(message => 'notice' in message && show(message.notice))

  return {
    calls: {
      async notificationTone(id, tone, preview) {
        if (preview) play(page, tone)
        await link.call(id, 'notificationTone', tone, preview)
        return settings()
      },
      async notificationQuietHours(id, enabled, start, end) {
        await link.call(id, 'notificationQuietHours', enabled, start, end)
        return settings()
      },
      async testCompletionNotification(_id, body) {
        await askPermission()
        if (!allowed()) throw new Failure('浏览器未允许通知，请在地址栏的网站设置中允许后重试')
        const { completeBanner } = settings()
        show({ kind: 'complete', profile: link.profile, sid: '', title: '任务已完成（测试）', body })
        if (!completeBanner) throw new Failure('完成横幅已关闭，测试通知不会显示')
      },
    },
    direct: {
      notificationSettings: () => JSON.stringify(settings()),
      notificationChannel() {
        // A browser asks only once, and lets no page open its settings.
        if (page.Notification?.permission !== 'default')
          throw new Failure('请在地址栏的网站设置中更改通知权限')
        void askPermission()
      },
      monitor(enabled) {
        link.block('monitor', enabled)
        if (enabled) void askPermission()
      },
    },
  }
}

const noteTime = 0.14

function play(page: PageWindow, tone?: string): void {
  const { notes } = tones.find(({ id }) => id === tone) ?? { notes: [] }
  const sound = new page.AudioContext()
  for (const [index, frequency] of notes.entries()) {
    const start = sound.currentTime + index * noteTime
    const note = new page.OscillatorNode(sound, { frequency })
    const volume = new page.GainNode(sound)
    volume.gain.setValueAtTime(0.2, start).exponentialRampToValueAtTime(0.001, start + 0.5)
    note.connect(volume).connect(sound.destination)
    note.start(start)
    note.stop(start + 0.5)
  }
  // Also where the browser has not let it begin: it must not sound an hour later.
  page.setTimeout(() => sound.close(), 1_500)
}
