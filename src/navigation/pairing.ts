import { html } from 'lit-html'
import { errorText } from '../shell/errors'
import { closeModal, openPage } from '../shell/frame/dialog'
import { icon } from '../shell/frame/icons'
import { leaveUnasked } from '../shell/frame/unsaved'
import { hooks } from '../shell/hooks'
import { activeServerProfile, bridgeSettings, nativeProfile, writeTabText } from '../shell/host'
import { checkServer } from '../shell/server-page'
import { initialize } from '../shell/startup'
import { store } from '../shell/store'
import { api, nativeCall } from '../shell/transport'

/** Connects the app to a server with the code that the server shows. */
export function pairing(): void {
  const page = openPage('pairing', '连接服务器')
  const native = Boolean(globalThis.Native)
  // A browser talks to the host that served the page, and to no other.
  const address = native
    ? (ownServer()?.apiUrl ?? bridgeSettings().server ?? '')
    : `${location.origin}/vantle-api`

  const pair = async () => {
    const code = page.part('pair-code').value.trim()
    if (native) await pairNative(page.part('pair-server').value.trim(), code)
    else writeTabText('token', (await api<{ token: string }>('/pair', { code })).token)
    store.paired = true
    void initialize()
    if (!native && store.appView === 'server') void checkServer()
  }
  /** What went wrong stands under the code, where the user goes on. */
  const connect = async () => {
    draw()
    try {
      await pair()
      if (!page.signal.aborted) closeModal()
    } catch (error) {
      if (page.signal.aborted) throw error
      draw(errorText(error))
    }
  }
  function draw(failure = ''): void {
    page.draw(html`<form @submit=${(event: Event) => page.change(event, connect)}>
      <label class="field">服务地址<input id="pair-server" class="mono" type="text" inputmode="url" .value=${address}
        placeholder="https://example.com/vantle-api" ?readonly=${!native} autocapitalize="off" autocomplete="off" spellcheck="false"></label>
      <label class="field">配对码<input id="pair-code" class="mono" type="password" autocapitalize="off"
        autocomplete="off" spellcheck="false">
        <span id="pair-error" class="form-error" role="alert" ?hidden=${!failure}>${failure}</span>
        <span class="field-note">服务器启动连接服务时，会在终端里显示配对码。</span></label>
      <div class="dialog-actions">
        <button id="pair-submit" class="command primary" type="submit">${icon('link')}连接</button>
      </div>
    </form>`)
  }
  draw()
  page.part(address ? 'pair-code' : 'pair-server').focus()
}

const ownServer = () => store.serverProfiles.find(({ id }) => id === activeServerProfile)

async function pairNative(address: string, code: string): Promise<void> {
  // The native part pairs the active server, and another window may have gone on to another one.
  if (ownServer() && nativeProfile() !== activeServerProfile)
    await nativeCall('profiles', 'activate', JSON.stringify({ id: activeServerProfile }))
  await nativeCall('pair', address, code)
  if (nativeProfile() === activeServerProfile) return hooks.readServers?.()
  // It was the first server: this page was made for none.
  leaveUnasked()
  location.reload()
  return new Promise(() => {})
}
