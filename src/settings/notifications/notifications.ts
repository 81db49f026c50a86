/*
 * Builds the notification section: monitoring and badge switches, the options, quiet hours, tone,
 * warnings about what the system withholds, and rows that lead to further pages. Each part is set
 * up once per visit and gives back a function that draws it. A drawing reads the settings from the
 * native bridge once and hands the same record to the parts that need it. Changes go the other
 * way, through the bridge and then `draw`, so a refused change falls back to the held value by
 * itself. Where the bridge lacks a method, the control is disabled, left out or answered with a
 * toast.
 */
import { html, nothing } from 'lit-html'
import { listOf } from '../../shell/border'
import type { NotificationChannel, NotificationOption, NotificationSettings } from '../../shell/bridge'
import { whileBusy } from '../../shell/frame/busy'
import { openPage } from '../../shell/frame/dialog'
import { switchField } from '../../shell/frame/fields'
import { icon } from '../../shell/frame/icons'
import { toast } from '../../shell/frame/notices'
import { choice } from '../../shell/frame/option-picker'
import { actionRow, iconButton } from '../../shell/frame/parts'
import { bridgeRecord, desktopClient, readText, writePreference } from '../../shell/host'
import { store } from '../../shell/store'
import { renderNavigationBadges } from '../../shell/sync/read-marks'
import { nativeCall } from '../../shell/transport'
import { officePush } from '../office-push/office-push'
import { answerOf, attempt, heading, type Section, type Visit } from '../section'
import { quietHours } from './quiet-hours'
import { systemWarnings } from './system-warnings'
import { showTaskWidget } from './task-widget'

/** Whose notices the desktop shows, as it stands in a sentence. */
const system = navigator.userAgent.includes('Windows') ? ' Windows ' : '系统'

/**
 * The keys index the native settings and also form the ids of the switches. `system` has spaces
 * around a Latin name to suit the middle of a sentence; at the start of a label `trim` takes the
 * outer one away, so ' Windows 通知横幅' becomes 'Windows 通知横幅'.
 */
const everywhere: [NotificationOption, string][] = [
  ['complete', '最终完成提醒'],
  ['completeBanner', desktopClient ? `${system}通知横幅`.trim() : '应用外完成横幅'],
  ['completeSound', '完成提示音'],
  ['stage', '阶段进展提醒'],
  ['attention', '等待回答与审批'],
  ['failure', '失败与异常'],
]
/**
 * Drawn everywhere but on the desktop client.
 */
const onPhones: [NotificationOption, string][] = [
  ['live', '任务汇总详情'],
  ['persistentIcon', '状态栏常驻图标'],
  ['lockscreen', '锁屏显示'],
  ['sound', '其他提醒声音'],
  ['vibration', '通知振动'],
]
const channels: [NotificationChannel, string][] = [
  ['complete', '最终完成'],
  ['questions', '等待回答'],
  ['approvals', '等待审批'],
  ['failures', '失败与异常'],
  ['monitor', '任务汇总与常驻图标'],
]

/** The native part owns all of it but the badges: each drawing shows what it holds at that moment. */
export const notifications: Section = visit => {
  // These run once per visit and the functions they return run at each drawing. Calling them
  // inside the drawing would reset their state, such as `wanted` or the tone being saved, whenever
  // something redraws.
  const monitoring = monitoringToggle(visit)
  const quiet = quietHours(visit)
  const tone = toneRow(visit)
  const robots = officePush(visit)

  function optionToggles(options: [NotificationOption, string][], settings: NotificationSettings) {
    // An option that the settings don't mention counts as on, except for 'stage'. A held `false`
    // is kept, since `??` replaces null and undefined alone.
    const isOn = (key: NotificationOption) => Boolean(settings[key] ?? key !== 'stage')
    const toggles = options.map(([key, text]) => {
      // Banner and sound go with the completion notice: while that is off they can't be changed,
      // but they still show their own value.
      const needsComplete = key === 'completeBanner' || key === 'completeSound'
      return switchField({
        id: `notification-${key}`,
        label: text,
        value: isOn(key),
        disabled: !globalThis.Native?.notificationOption || (needsComplete && !isOn('complete')),
        // The switch isn't set ahead of the answer. The drawing afterwards reads the settings
        // again and so shows what the native side has made of the request.
        change: on => attempt(() => globalThis.Native?.notificationOption?.(key, on)).then(visit.draw),
      })
    })
    return html`<div class="sheet settings">${toggles}</div>`
  }

  return () => {
    const settings = bridgeRecord('notificationSettings')
    // Without warnings the joined text is empty, which also hides the banner below.
    const warning = systemWarnings(settings).join('；')
    return html`
      ${heading('bell', '通知')}
      <div class="sheet settings">${monitoring()}${badgesToggle()}</div>
      ${optionToggles(everywhere, settings)}
      ${desktopClient ? nothing : optionToggles(onPhones, settings)}
      ${quiet(settings)}
      ${tone(settings)}
      <p class="note">
        ${
          desktopClient
            ? `通知由${system}通知中心显示；关闭窗口后应用会退出，最小化时仍可保持监控。`
            : '完成提醒在 10 秒内合并，首条提示，后续静默更新。锁屏与横幅还需在系统通知设置中允许。'
        }
      </p>
      <div id="notification-warning" class="banner" role="status" ?hidden=${!warning}>
        ${icon('circle-alert')}<div>${warning}</div>
      </div>
      <div class="sheet">${actionRows()}</div>
      ${robots()}`
  }
}

function monitoringToggle({ draw }: Visit) {
  /** Where nothing can monitor, the switch stays as the user has set it. */
  let wanted = false

  async function change(on: boolean): Promise<void> {
    wanted = on
    // `wanted` has no say where `monitor` exists: the drawing then asks the native side, and a
    // refused change flips the switch back.
    if (globalThis.Native?.monitor) await attempt(() => globalThis.Native?.monitor?.(on))
    else toast('通知需要 Android App')
    draw()
  }

  return () => {
    const held = answerOf(() => globalThis.Native?.monitoring?.())
    const on = globalThis.Native?.monitor ? Boolean(held) : wanted
    return switchField({ id: 'monitoring', label: '持续监控与通知', value: on, change })
  }
}

/**
 * Badges are on until the stored text is exactly 'false', so a device without a stored choice
 * shows them.
 */
function badgesToggle() {
  return switchField({
    id: 'navigation-badges',
    label: '底栏通知角标',
    value: readText('navigation-badges') !== 'false',
    change(on) {
      writePreference('navigation-badges', String(on))
      renderNavigationBadges()
    },
  })
}

function toneRow({ draw }: Visit) {
  /** The tone that is being saved. */
  let chosen: string | undefined

  // The new tone shows at once, with the controls disabled, while it is being saved. Clearing
  // `chosen` afterwards hands the display back to `completionTone`, so a refused tone gives way to
  // the one still held.
  async function change(tone: string): Promise<void> {
    chosen = tone
    draw()
    await attempt(() => nativeCall('notificationTone', tone, false))
    chosen = undefined
    draw()
  }

  return ({ completionTones, completionTone }: NotificationSettings) => {
    // A bridge that lists no tones leaves one choice, with the same id that `value` falls back to.
    const tones = listOf(completionTones ?? [{ id: 'classic', name: '经典三音' }])
    const options = tones.map(({ id, name }) => ({ value: id, text: name }))
    // The tone being saved comes first, then the held one, then the default.
    const value = chosen ?? completionTone ?? 'classic'
    const disabled = chosen !== undefined || !globalThis.Native?.notificationTone
    // The last argument separates the two uses of this call: true plays the tone as a preview,
    // false saves it.
    const preview = () => attempt(() => nativeCall('notificationTone', value, true))
    return html`<div class="sheet notification-tone">
      <span>提示音</span>
      ${choice({ id: 'notification-tone', label: '提示音', value, options, disabled, change })}
      ${iconButton({ id: 'preview-tone', icon: 'play', title: '试听提示音', disabled, click: preview })}
    </div>`
  }
}

function actionRows() {
  return [
    desktopClient
      ? actionRow({
          icon: 'settings',
          text: `${system}通知设置`.trim(),
          // The desktop has a single row for the notification settings, but the call needs a
          // channel, so it names this one.
          click: () => openChannel('complete'),
        })
      : [
          actionRow({ icon: 'panels-top-left', text: '桌面任务卡片', click: showTaskWidget }),
          actionRow({ icon: 'list-checks', text: '通知类别', click: showChannels }),
        ],
    globalThis.Native?.testCompletionNotification
      ? actionRow({ icon: 'send', text: '测试完成通知', click: sendTestNotice })
      : nothing,
  ]
}

function showChannels(): void {
  const rows = channels.map(([id, text]) =>
    actionRow({ icon: 'external-link', text, click: () => openChannel(id) }),
  )
  openPage('notification-channels', '通知类别').draw(html`<div class="sheet">${rows}</div>`)
}

function openChannel(id: NotificationChannel): void {
  if (globalThis.Native?.notificationChannel) void attempt(() => globalThis.Native?.notificationChannel?.(id))
  else toast('系统通知设置需要 Android App')
}

/**
 * `currentTarget` is taken from the event right away, because the browser resets it to null once
 * the event has been dispatched.
 */
function sendTestNotice({ currentTarget }: Event): Promise<void> {
  // `||` lets an empty title fall back to the sample name as well, not just a missing
  // conversation.
  const title = store.current?.title || '示例会话'
  return attempt(async () => {
    // A failure leaves this function through `attempt`, so the success toast below is skipped.
    await whileBusy(currentTarget, () => nativeCall('testCompletionNotification', title))
    toast(desktopClient ? `测试通知已发送，请查看${system}通知中心` : '测试通知已发送，可锁屏查看')
  })
}
