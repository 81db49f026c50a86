/*
 * Draws the guest's login form or, once the client is ready, the toolbar with its list of seats.
 * Everything shown comes from `client.state`; the views keep nothing themselves. Input and clicks
 * go back through the client's methods, and a new call of `renderSharedShell` shows the result.
 */
import { html, nothing, render } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { type IconName, icon } from '../../shell/frame/icons'
import { commandButton, errorLine } from '../../shell/frame/parts'
import type { SeatHolder } from '../records'
import type { ShareClient, SharedShellState } from './client'

/** Draws what a guest has around the conversation: the login before it, then the toolbar above it. */
export function renderSharedShell(client: ShareClient, container: HTMLElement): void {
  // The body lies outside what the template renders, so its marks are set separately, on every
  // draw.
  markPage(client.state)
  render(client.state.ready ? toolbarView(client) : loginView(client), container)
}

/** By these the style sheet hides what the guest may not use. */
function markPage({ ready, control, capabilities }: SharedShellState): void {
  const { body } = document
  body.classList.toggle('shared-ready', ready)
  body.classList.toggle('shared-readonly', !control)
  for (const key of [
    'session_settings',
    'permission_settings',
    'goals',
    'web_search',
    'file_resources',
  ] as const) {
    // `replace` with a string changes the first underscore only, which is enough for these keys:
    // "file_resources" gives `data-share-file-resources`. A capability that is missing is written
    // as "false", so the attribute is there in either case.
    body.setAttribute(`data-share-${key.replace('_', '-')}`, String(capabilities[key] === true))
  }
}

function loginView(client: ShareClient) {
  const join = (event: Event) => {
    // Without this the browser would submit the form itself and load the page anew. The primary
    // button and the Enter key both come here and ask to collaborate; viewing has its own click
    // handler.
    event.preventDefault()
    void client.joinShare(true)
  }
  const waiting = html`<p class="shared-waiting" role="status">正在连接…</p>`
  return html`<main class="shared-login">
    <form @submit=${join}>
      <img src="../assets/logo.svg" width="64" height="64" alt="Vantle Agent">
      <h1>共享会话</h1>
      ${client.state.resuming ? waiting : fieldsView(client)}
    </form>
  </main>`
}

/**
 * The methods are taken off the client and called without it, so they must not depend on `this`.
 */
function fieldsView({ state: { token, name, error, busy }, change, joinShare }: ShareClient) {
  // Each keystroke goes into the client's state. `live` compares with what the field really holds,
  // not with the last value drawn, so the state wins where the two differ.
  const typing = (field: 'token' | 'name') => (event: Event) =>
    change({ [field]: (event.target as HTMLInputElement).value })
  // A token of spaces counts as empty and blocks both ways in. The name may stay empty.
  const disabled = busy || !token.trim()
  return html`
    <label class="field">共享令牌
      <input id="shared-token" class="mono" type="password" autocomplete="off" maxlength="160" required
        .value=${live(token)} @input=${typing('token')}>
    </label>
    <label class="field">你的称呼
      <input id="shared-name" autocomplete="nickname" maxlength="40" placeholder="访客"
        .value=${live(name)} @input=${typing('name')}>
    </label>
    ${errorLine(error, 'shared-error')}
    <div class="field-pair">
      ${commandButton({ text: '仅查看', disabled, click: () => joinShare(false) })}
      ${commandButton({ text: busy ? '正在连接…' : '加入协作', primary: true, disabled })}
    </div>`
}

function toolbarView({ state, change, changeSeat, leaveShare }: ShareClient) {
  const { role, control, controllers, maxControllers, people, error, busy } = state
  const count = `${controllers.length}/${maxControllers}`
  // An error opens the list even when the guest has not, since its text is drawn in there. The
  // click therefore has to clear the error as well: with `people` false and an error set, changing
  // `people` alone would leave the list open.
  const open = people || error !== ''
  const seat = () =>
    toolButton('shared-seat', control ? 'hand' : 'eye', control ? '释放协作名额' : '取得协作名额', {
      pressed: control,
      // Asks for the opposite of what is drawn: a guest with a seat gives it up, one without asks
      // for it.
      click: () => changeSeat(!control),
    })
  return html`<div class="shared-toolbar">
    <button id="shared-people" class="icon" type="button" title="协作人数 ${count}" aria-label="协作人数 ${count}"
      aria-expanded=${open} @click=${() => change({ people: !open, error: '' })}>
      ${icon('users')}<span class="shared-label">协作人数</span><span class="mono">${count}</span>
    </button>
    ${role === 'collaborate' ? seat() : html`<small class="badge">只读</small>`}
    ${toolButton('shared-leave', 'log-out', '退出共享', { busy, click: leaveShare })}
    ${open ? seatsView(state) : nothing}
  </div>`
}

/** A symbol; a wide screen shows its words, too. */
function toolButton(
  id: string,
  symbol: IconName,
  label: string,
  { pressed, busy, click }: { pressed?: boolean; busy?: boolean; click(): void },
) {
  // `nothing` removes `aria-pressed`, so a button without a pressed state is not announced as a
  // toggle. The click handler is called without the event.
  return html`<button id=${id} class="icon" type="button" title=${label} aria-label=${label}
    aria-pressed=${pressed ?? nothing} ?disabled=${busy} @click=${() => click()}>
    ${busy ? icon('loader-circle', 'spin') : icon(symbol)}<span class="shared-label">${label}</span>
  </button>`
}

function seatsView({ controllers, maxControllers, error }: SharedShellState) {
  const holder = ({ name }: SeatHolder) =>
    html`<p class="shared-holder">${icon('user')}<span class="cut">${name}</span></p>`
  return html`<section id="shared-seats" class="sheet" role="status">
    <h2>协作中 ${controllers.length} / ${maxControllers}</h2>
    ${controllers.map(holder)}
    ${errorLine(error)}
  </section>`
}
