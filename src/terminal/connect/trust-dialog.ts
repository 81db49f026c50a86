/*
 * Recognises a native reply that asks for trust in a host key. The question goes to the person in
 * a dialog. On consent the shown fingerprint is sent with `sshTrust`, and the refused action runs
 * again after it.
 */
import { html, nothing } from 'lit-html'
import { hostKeyView } from '../../servers/host-key'
import type { HostKeyPrompt } from '../../shell/bridge'
import { closeForGood, openPage } from '../../shell/frame/dialog'
import { commandButton } from '../../shell/frame/parts'
import { nativeCall } from '../../shell/transport'

/**
 * A missing reply, or any value but a literal `true`, counts as no request.
 */
export const needsTrust = (reply?: object): reply is HostKeyPrompt =>
  (reply as Partial<HostKeyPrompt> | undefined)?.needsTrust === true

/** Shows a server's key. `again` repeats what was refused, once the key is trusted. */
export function askToTrust(
  profileId: string,
  prompt: HostKeyPrompt,
  again: () => unknown,
  session?: string,
): void {
  const { changed, fingerprint } = prompt
  const page = openPage('ssh-trust', changed ? '服务器指纹已变化' : '确认 SSH 主机', { session })
  const trust = (event: Event) =>
    page.change(
      event,
      () => nativeCall('sshTrust', profileId, fingerprint),
      () => {
        // Closed before `again` runs, so that a dialog opened by `again` stays.
        closeForGood()
        return again()
      },
    )
  const warning = changed ? html`<span>与此前保存的指纹不一致，请核对服务器身份。</span>` : nothing
  page.draw(html`
    ${hostKeyView(prompt, { end: warning })}
    <div class="dialog-actions">
      ${commandButton({ text: '信任此主机并连接', icon: 'shield-check', primary: true, danger: changed, click: trust })}
    </div>`)
}
