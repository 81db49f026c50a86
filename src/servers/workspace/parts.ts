import { html, nothing } from 'lit-html'
import type { ServerProfile } from '../../shell/bridge'
import { type IconName, icon } from '../../shell/frame/icons'
import { iconButton, loadingState } from '../../shell/frame/parts'
import { store } from '../../shell/store'
import { renderServerView, serverWorkspaceId } from '../server-view'
import type { ConfigPage, ServerWorkspace } from './state'

// What the tabs and pages of a workspace are made of.

export function isWindowsHost({ environment }: ServerWorkspace, { remoteSystem }: ServerProfile): boolean {
  return remoteSystem === 'windows' || environment?.system.name === 'Windows'
}

/** The user is looking at this page of this server. */
export function isShown({ id, configPage }: ServerWorkspace, page: ConfigPage): boolean {
  return store.appView === 'server' && serverWorkspaceId() === id && configPage === page
}

/** A row that leads to another page. */
export function entryRow(symbol: IconName, label: string, description: string, click: () => unknown) {
  return html`<button class="row" type="button" aria-label=${label}
    aria-description=${description || nothing} @click=${click}>
    ${icon(symbol)}
    <span class="words"><b>${label}</b>${description ? html`<small>${description}</small>` : nothing}</span>
    <span class="icon small">${icon('chevron-right')}</span>
  </button>`
}

export function section(name: unknown, content: unknown, end: unknown = nothing) {
  return html`<section class="section"><header><h2>${name}</h2>${end}</header>${content}</section>`
}

export function refreshButton(title: string, busy: boolean | undefined, click: () => unknown) {
  return iconButton({ icon: 'refresh-cw', title, spinning: busy, click })
}

/** Stands where there is nothing to list. */
export function quietNote(text: string) {
  return html`<p class="note workspace-note">${text}</p>`
}

/** Stands where a report will be: while the host is asked for it, or after that has failed. */
export function missingReport(busy: boolean | undefined, reading: string, notRead: string) {
  return busy ? loadingState(reading) : quietNote(notRead)
}

/** For a form's `submit`: the browser has checked the limits of its fields by then. */
export function submitted(save: () => unknown) {
  return (event: Event) => {
    event.preventDefault()
    save()
  }
}

type Draft = 'codexDraft' | 'tmuxDraft' | 'githubDraft' | 'sharingDraft'

/**
 * Gives each field of a form its value, and keeps what is entered in the
 * workspace, where it outlasts the page.
 */
export function draftFields<Name extends Draft, Form extends Required<NonNullable<ServerWorkspace[Name]>>>(
  state: ServerWorkspace,
  draft: Name,
  form: Form,
) {
  return <Key extends keyof Form>(key: Key) => ({
    value: form[key],
    change(value: Form[Key]) {
      state[draft] = { ...state[draft], [key]: value }
      renderServerView()
    },
  })
}
