import '../servers.css'
import './list.css'
import { html, nothing, render } from 'lit-html'
import { errorText } from '../../shell/errors'
import { $, update } from '../../shell/frame/elements'
import { icon } from '../../shell/frame/icons'
import { commandButton, emptyState, failureBanner, loadingSheets } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { store } from '../../shell/store'
import { editServer } from '../pages'
import { probeRunning, refreshServerPreviews } from '../probes'
import { loadProfiles } from '../profiles'
import { renderServerView, showScreen } from '../server-view'
import { connectorBatchUpdating, updateOnlineConnectors } from './batch-update'
import { serverCard } from './server-card'

/** The cards of all servers: at once as they were last known, and then as they are. */
export async function showServerList(): Promise<void> {
  let loading = true
  let failure = ''

  function view() {
    const banner = failureBanner(failure, showServerList)
    if (failure || store.serverProfiles.length) return html`${banner}${cardsView()}`
    return loading ? loadingSheets() : emptyState('server', '暂无服务器', nothing, addButton())
  }

  showScreen({
    draw(content) {
      renderHeading()
      render(view(), content)
    },
  })
  await loadProfiles().catch(error => (failure = errorText(error)))
  loading = false
  renderServerView()
  void refreshServerPreviews()
}

function cardsView() {
  return html`<div class="server-list">${repeat(store.serverProfiles, ({ id }) => id, serverCard)}</div>`
}

const add = () => editServer()
const addButton = () => commandButton({ text: '添加服务器', icon: 'plus', click: add })
const refresh = () => refreshServerPreviews(true)

function renderHeading(): void {
  const { serverProbe, remoteSetup } = globalThis.Native ?? {}
  const probing = probeRunning()
  const updating = connectorBatchUpdating()
  update($<HTMLButtonElement>('server-update'), {
    hidden: !serverProbe || !remoteSetup,
    disabled: probing || updating,
    onclick: updateOnlineConnectors,
  })
  render(updating ? icon('loader-circle', 'spin') : icon('download-cloud'), $('server-update'))
  update($<HTMLButtonElement>('server-refresh'), {
    hidden: !serverProbe,
    disabled: probing,
    onclick: refresh,
  })
  render(icon('refresh-cw', probing ? 'spin' : ''), $('server-refresh'))
  update($('server-add'), { hidden: false, onclick: add })
}
