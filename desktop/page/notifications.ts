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
  const play = tonePlayer(page)
  const askPermission = () => page.Notification?.requestPermission()

  function settings(): NotificationSettings {
    const chosen = link.getters.notificationSettings as NotificationSettings
    return { ...chosen, quietActive: isQuiet(chosen, new Date()), systemAllowed: allowed() }
  }

  function show({ kind, profile, sid, title, body }: Notice): void {
    const { completeBanner, completeSound, completionTone, quietActive } = settings()
    const completes = kind === 'complete'
    if (completes && completeSound && !quietActive) play(completionTone)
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
        if (preview) play(tone)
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

/** Gives what plays a tone. */
function tonePlayer(page: PageWindow): (tone?: string) => void {
  /** Rests between two tones, so that it holds up no other sound. */
  let sound: AudioContext | undefined
  let rest = 0

  // WebKit lets a sound be heard only if it was made during a press. The others remember that there was one.
  const prepare = ({ isTrusted }: Event) => {
    if (!isTrusted || sound) return
    sound = new page.AudioContext()
    void sound.suspend()
  }
  for (const press of ['click', 'keydown']) page.addEventListener(press, prepare, true)

  return tone => {
    const { notes } = tones.find(({ id }) => id === tone) ?? { notes: [] }
    const context = (sound ??= new page.AudioContext())
    void context.resume()
    for (const [index, frequency] of notes.entries()) {
      const start = context.currentTime + index * noteTime
      const note = new page.OscillatorNode(context, { frequency })
      const volume = new page.GainNode(context)
      volume.gain.setValueAtTime(0.2, start).exponentialRampToValueAtTime(0.001, start + 0.5)
      note.connect(volume).connect(context.destination)
      note.start(start)
      note.stop(start + 0.5)
    }
    page.clearTimeout(rest)
    rest = page.setTimeout(() => {
      if (context.state === 'running') return void context.suspend()
      sound = undefined // the browser has not let it begin: it must not sound an hour later
      void context.close()
    }, 3_000) // a headset may take its time
  }
}
