/*
 * Draws the switches for locking the app and for allowing screenshots. The native part holds both
 * values, and they are read again at each drawing. A switch only asks for a change: the wish is
 * shown while the answer is awaited, then the held value again.
 */
import { html, nothing } from 'lit-html'
import { errorText } from '../shell/errors'
import { switchField } from '../shell/frame/fields'
import { bridgeRecord } from '../shell/host'
import { nativeCall } from '../shell/transport'
import { heading, type Section } from './section'

type LockCall = 'setAppLock' | 'setAppLockScreenshots'

export const appLock: Section = ({ draw }) => {
  /** The native part is asking the user to prove who they are. */
  let pending: { call: LockCall; on: boolean } | undefined
  let error = ''

  // Draws before the call to show the wish, and after it so that a refused change falls back to
  // the held value.
  async function change(call: LockCall, on: boolean): Promise<void> {
    pending = { call, on }
    error = ''
    draw()
    // The failure becomes text here, so the lines below still run; otherwise `pending` would stay
    // set and keep the switches locked.
    await nativeCall(call, on).catch(failure => (error = errorText(failure)))
    pending = undefined
    draw()
  }

  // Any pending change disables both switches, so two can't overlap, but only the one concerned
  // shows the wish.
  function lockToggle(id: string, text: string, call: LockCall, held = false, possible = true) {
    const on = pending?.call === call ? pending.on : held
    const disabled = Boolean(pending) || !possible
    return html`<div class="sheet settings">
      ${switchField({ id, label: text, value: on, disabled, change: on => change(call, on) })}
    </div>`
  }

  return () => {
    const { enabled, available, reason, allowScreenshots } = bridgeRecord('appSecurity')
    // `enabled` counts too, so that a lock which is on can be turned off even when it is no longer
    // available.
    const possible = Boolean((available || enabled) && globalThis.Native?.setAppLock)
    return html`
      ${heading('shield-check', '安全设置')}
      ${lockToggle('app-lock', '指纹解锁应用', 'setAppLock', enabled === true, possible)}
      <p class="note">
        ${available ? '启动应用或从后台返回时验证身份，支持系统锁屏密码。后台任务继续运行。' : reason}
      </p>
      ${
        enabled && globalThis.Native?.setAppLockScreenshots
          ? html`${lockToggle('app-lock-screenshots', '解锁后允许截图', 'setAppLockScreenshots', allowScreenshots === true)}
            <p class="note">解锁后允许截图与录屏，锁定时仍保护画面。</p>`
          : nothing
      }
      <p id="app-lock-error" class="form-error" role="status">${error}</p>`
  }
}
