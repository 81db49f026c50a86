import { html } from 'lit-html'
import { closeModal, openPage } from '../shell/frame/dialog'
import { icon } from '../shell/frame/icons'
import { bridgeSettings } from '../shell/host'
import { initialize } from '../shell/startup'
import { store } from '../shell/store'
import { api, nativeCall } from '../shell/transport'

/** Connects the app to a server with the code that the server shows. */
export function pairing(): void {
  const page = openPage('pairing', '连接服务器')
  const native = Boolean(globalThis.Native)
  // A browser talks to the host that served the page, and to no other.
  const address = native ? (bridgeSettings().server ?? '') : `${location.origin}/vantle-api`

  const pair = async () => {
    const code = page.part('pair-code').value.trim()
    if (native) await nativeCall('pair', page.part('pair-server').value.trim(), code)
    else sessionStorage.setItem('token', (await api<{ token: string }>('/pair', { code })).token)
    store.paired = true
    void initialize()
  }
  page.draw(html`<form @submit=${(event: Event) => page.change(event, pair, closeModal)}>
    <label class="field">服务地址<input id="pair-server" class="mono" type="text" inputmode="url" .value=${address}
      ?readonly=${!native} autocapitalize="off" autocomplete="off" spellcheck="false"></label>
    <label class="field">配对码<input id="pair-code" class="mono" type="password" autocapitalize="off"
      autocomplete="off" spellcheck="false"><span class="field-note">服务器启动连接服务时，会在终端里显示配对码。</span></label>
    <div class="dialog-actions"><button id="pair-submit" class="command primary" type="submit">${icon('link')}连接</button></div>
  </form>`)
  page.part('pair-code').focus()
}
