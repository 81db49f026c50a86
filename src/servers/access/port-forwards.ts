/*
 * Shows a server's port forwarding rules, reads them again at intervals, and carries out what the
 * user does to them. `refresh` and `act` both write the shared `rules` and end in `draw`. `act`
 * marks itself as running and waits for a refresh under way before it sends anything, so an older
 * list cannot overwrite its result. Errors of the list and of actions are kept apart, because a
 * good refresh may clear only the former.
 */
import '../servers.css'
import './access.css'
import { html, nothing } from 'lit-html'
import type { PortForwardRule } from '../../shell/bridge'
import { errorText } from '../../shell/errors'
import { openPage } from '../../shell/frame/dialog'
import { repeatLoad } from '../../shell/frame/loads'
import { toast } from '../../shell/frame/notices'
import {
  commandButton,
  emptyState,
  errorLine,
  failureBanner,
  iconButton,
  loadingSheets,
} from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { isAppForeground } from '../../shell/host'
import { serverProfile } from '../profiles'
import { forwardAction } from './forward-calls'
import { type ForwardList, forwardCard, type RuleAction } from './forward-card'
import { showForwardEditor } from './forward-editor'

/** The ports of this device that lead to a server, as the native part reports them. */
export function showPortForwards(profileId: string): void {
  const profile = serverProfile(profileId)
  if (!profile) return
  const page = openPage('port-forwards', `端口转发 · ${profile.name}`, { place: profileId })
  // Undefined until a first list has come, which shows as loading. An empty array means that there
  // are no rules.
  let rules: PortForwardRule[] | undefined
  let listError = ''
  let actionError = ''
  let refreshing: Promise<void> | undefined

  // Shared with the cards: `running` is the action under way, and `asking` is the id of the rule
  // whose card has a question open.
  const list: ForwardList = {
    act,
    edit: rule => showForwardEditor(profileId, rule, () => showPortForwards(profileId)),
    ask(id) {
      list.asking = id
      draw()
    },
  }

  /** In the background of the page: it disables nothing, and leaves the error of an action standing. */
  async function refresh(): Promise<void> {
    // The failure is caught here because `act` awaits this promise outside its own `try`. A
    // rejection there would leave `running` set and the page disabled. The rules read last stay on
    // view.
    try {
      rules = (await forwardAction(profileId, 'list', {})).rules
      listError = ''
    } catch (error) {
      listError = errorText(error)
    }
    draw()
  }

  async function act(action: RuleAction | 'list', id = ''): Promise<void> {
    // A second tap during an action is dropped, not queued.
    if (list.running) return
    list.running = { action, id }
    actionError = ''
    draw()
    // `running` is set before this wait, so the buttons are already disabled while the old list
    // arrives.
    await refreshing
    try {
      const reply = await forwardAction(profileId, action, action === 'list' ? {} : { id })
      rules = reply.rules
      listError = ''
      // The result of a test is not announced once the page is gone.
      if (reply.test && !page.signal.aborted) toast(reply.test.message)
    } catch (error) {
      if (action === 'list') listError = errorText(error)
      else actionError = errorText(error)
    }
    // Both end together, after a failure too: a question about deleting closes and has to be asked
    // again.
    list.running = list.asking = undefined
    draw()
  }

  const add = () => list.edit()

  function rulesView() {
    // With no list yet, an error speaks for itself, and the loading sheets would wrongly promise
    // more.
    if (!rules) return listError || actionError ? nothing : loadingSheets()
    if (rules.length) {
      return repeat(
        rules,
        rule => rule.id,
        rule => forwardCard(rule, list),
      )
    }
    const button = commandButton({ text: '添加端口转发', icon: 'plus', click: add })
    return emptyState(
      'waypoints',
      '暂无转发规则',
      '把服务器上的端口接到这台设备，就能在本机浏览器里打开。',
      button,
    )
  }

  function draw(): void {
    const disabled = Boolean(list.running)
    page.draw(html`<div class="toolbar forward-toolbar">
        <span class="words"><b>SSH 本地转发</b><small>本机 127.0.0.1 → 远端目标 · TCP</small></span>
        ${iconButton({
          id: 'forward-refresh',
          icon: 'refresh-cw',
          title: '刷新转发状态',
          disabled,
          click: () => act('list'),
        })}
        ${iconButton({
          id: 'forward-add',
          icon: 'plus',
          title: '添加端口转发',
          primary: true,
          disabled,
          click: add,
        })}
      </div>
      ${errorLine(actionError, 'forward-error')}
      ${failureBanner(actionError ? '' : listError, () => act('list'))}
      <div id="forward-list" class="server-cards" aria-live="polite">${rulesView()}</div>`)
  }

  draw()
  // Each round stores its promise, so `act` can wait for the latest one.
  repeatLoad(page.signal, () => (refreshing = refresh()), {
    every: 3_000,
    // A running action or an open question counts like an app out of sight, so no refresh redraws
    // the list beneath it.
    background: () => !isAppForeground() || Boolean(list.running || list.asking),
  })
}
