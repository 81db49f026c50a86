import { html } from 'lit-html'
import { whileBusy } from '../shell/frame/busy'
import { closeModal, openPage } from '../shell/frame/dialog'
import { $ } from '../shell/frame/elements'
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

  const connect = async () => {
    const server = $('modal').querySelector<HTMLInputElement>('#pair-server')!.value.trim()
    const code = $('modal').querySelector<HTMLInputElement>('#pair-code')!.value.trim()
    try {
      if (native) await page.reply(nativeCall('pair', server, code))
      else
        sessionStorage.setItem('token', (await page.reply(api<{ token: string }>('/pair', { code }))).token)
    } catch (error) {
      page.fail(error)
      return
    }
    store.paired = true
    closeModal()
    await initialize()
  }
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    void whileBusy(event.submitter, connect)
  }
  page.draw(html`<form @submit=${submit}>
    <label class="field">服务地址<input id="pair-server" class="mono" type="text" inputmode="url" .value=${address}
      ?readonly=${!native} autocapitalize="off" autocomplete="off" spellcheck="false"></label>
    <label class="field">配对码<input id="pair-code" class="mono" type="password" autocapitalize="off"
      autocomplete="off" spellcheck="false"><span class="field-note">服务器启动连接服务时，会在终端里显示配对码。</span></label>
    <div class="dialog-actions"><button id="pair-submit" class="command primary" type="submit">${icon('link')}连接</button></div>
  </form>`)
  $('modal').querySelector<HTMLInputElement>('#pair-code')?.focus()
}
