/*
 * Draws the quiet hours, a switch and two time fields, and saves them through the native bridge.
 * `saving` and `typing` outlive the single drawing: the first locks the controls during a save,
 * the second tells a time being typed from one that was picked. A picked time is saved on change,
 * a typed one on Enter or when the field loses the focus. Either way `save` sends the whole period
 * and draws both before and after the call.
 */
import { html, noChange } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { NotificationSettings } from '../../shell/bridge'
import { switchField } from '../../shell/frame/fields'
import { bridgeRecord, desktopClient } from '../../shell/host'
import { nativeCall } from '../../shell/transport'
import { attempt, type Visit } from '../section'

interface Period {
  enabled: boolean
  start: string
  end: string
}

/** The hours in which notices make no sound. Each change saves the whole period. */
export function quietHours({ draw }: Visit) {
  // Set while a save is under way. It turns away a second save and is shown in place of the held
  // settings, so the new time doesn't jump back meanwhile.
  let saving: Period | undefined
  /** The field in which keys are changing the time: it reports a change at every digit. */
  let typing: 'start' | 'end' | undefined

  /**
   * Another window may have changed the rest of the period since it was drawn. The inputs are disabled meanwhile,
   * which takes the focus: `focused` gets it back.
   */
  async function save(change: Partial<Period>, focused: unknown = document.activeElement): Promise<void> {
    if (saving) return
    // Reads the settings afresh and lays the change over them. If the page still shows 23:00 but
    // 22:15 is held by now, changing the end to 07:50 saves 22:15 to 07:50.
    const period = { ...periodOf(bridgeRecord('notificationSettings')), ...change }
    saving = period
    draw()
    await attempt(() => nativeCall('notificationQuietHours', period.enabled, period.start, period.end))
    saving = undefined
    draw()
    // The focus returns only if it has dropped to the body; a user who has moved on to another
    // control stays there.
    if (focused instanceof HTMLElement && document.activeElement === document.body) {
      focused.focus({ preventScroll: true })
    }
  }

  function timeField(name: 'start' | 'end', text: string, period: Period, disabled: boolean) {
    const commit = (event: Event, focused?: unknown) => {
      const time = (event.target as HTMLInputElement).value
      // Has to come before the drawing: while `typing` names this field, the template leaves the
      // input's text alone and an empty field would not go back.
      typing = undefined
      if (time && time !== period[name]) void save({ [name]: time }, focused)
      else draw() // an empty field goes back
    }
    const key = (event: KeyboardEvent) => {
      // `\w` stands for one character, so digits count as typing, while 'Tab' and 'Shift' don't
      // match.
      if (event.key === 'Enter') commit(event)
      else if (/^(\w|Arrow\w+|Backspace|Delete)$/.test(event.key)) typing = name
    }
    // `live` compares with the input's actual value. The plain binding would compare with the
    // value last drawn, find it unchanged and leave an emptied field empty.
    return html`<label class="field">${text}
      <input id="quiet-${name}" class="mono" type="time" required ?disabled=${disabled}
        .value=${typing === name ? noChange : live(period[name])}
        @keydown=${key}
        @change=${(event: Event) => typing === name || commit(event)}
        @blur=${(event: FocusEvent) => typing === name && commit(event, event.relatedTarget)}>
    </label>`
  }

  return (settings: NotificationSettings) => {
    const { quietActive } = settings
    const period = saving ?? periodOf(settings)
    const disabled = Boolean(saving) || !globalThis.Native?.notificationQuietHours
    const change = (enabled: boolean) => save({ enabled })
    return html`
      <div class="sheet settings">
        ${switchField({ id: 'quiet-enabled', label: '夜间勿扰', value: period.enabled, disabled, change })}
        <div class="setting field-pair" ?hidden=${!period.enabled}>
          ${timeField('start', '开始时间', period, disabled)}
          ${timeField('end', '结束时间', period, disabled)}
        </div>
      </div>
      <p id="quiet-status" class="note" role="status">
        ${
          quietActive
            ? '勿扰中：通知静默显示，保留通知记录。'
            : `按${desktopClient ? '电脑' : '手机'}本地时间生效，时段内通知静默显示，保留通知记录。`
        }
      </p>`
  }
}

/**
 * Quiet hours are off unless the setting is exactly `true`. An empty time gets the default, just
 * like a missing one.
 */
function periodOf({ quietEnabled, quietStart, quietEnd }: NotificationSettings): Period {
  return { enabled: quietEnabled === true, start: quietStart || '23:00', end: quietEnd || '08:00' }
}
