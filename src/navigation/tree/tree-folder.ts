import { html, nothing } from 'lit-html'
import { hooks } from '../../shell/hooks'
import { activeServerProfile, profileKey, readText, writePreference } from '../../shell/host'
import { isUnread } from '../../shell/sync/read-marks'
import type { AgentKind, SessionState } from '../../shell/types'

interface TreeFolder {
  /** The name under which the device remembers whether it is open. */
  key?: string
  startsOpen?: boolean
  /** Its class, and that of its heading. */
  name: string
  headingName: string
  /** How many unread answers it hides while it is closed. */
  unread?(): number
  heading(open: boolean): unknown
  /** The buttons at the end of its heading. */
  actions?: unknown
  /** Begins a long press on its heading. */
  hold?(event: PointerEvent): void
  body(): unknown
  /** Draws the list that it stands in, if that is not the sidebar. */
  redraw?(): void
  /** Whether it is open, where somebody else than the device remembers that. */
  fold?: { open: boolean; change(open: boolean): void }
}

let folds = 0

/** Grows whenever a folder is opened or closed: a tree that skips its redraws must not skip that one. */
export function foldChanges(): number {
  return folds
}

/** A folder of a tree, which stays as the user has left it. */
export function treeFolder(folder: TreeFolder) {
  const {
    key,
    startsOpen = true,
    name,
    headingName,
    unread,
    heading,
    actions,
    hold,
    body,
    redraw,
    fold,
  } = folder
  const open = fold?.open ?? readText(`tree:${key}`, startsOpen ? 'open' : 'closed') !== 'closed'
  const toggle = () => {
    if (fold) fold.change(!open)
    else writePreference(`tree:${key}`, open ? 'closed' : 'open')
    folds++
    ;(redraw ?? hooks.renderSidebar)?.()
  }
  // Not a <details>: a screen reader does not find the buttons inside a <summary>.
  return html`<div class=${name}>
    <div class="tree-heading ${headingName}">
      <button class="tree-toggle" type="button" aria-expanded=${open} @click=${toggle}
        @pointerdown=${hold}>
        ${heading(open)}${open || !unread ? nothing : unreadBadge(unread())}
      </button>
      ${actions}
    </div>
    ${open ? body() : nothing}
  </div>`
}

export function unreadCount(sessions: SessionState[], server = activeServerProfile): number {
  return sessions.filter(session => isUnread(session, server)).length
}

export function unreadBadge(count: number) {
  if (!count) return nothing
  const shown = count > 99 ? '99+' : count
  return html`<i class="completion-unread" role="img" aria-label="${count} 个未读回复">${shown}</i>`
}

export const unreadDot = () => html`<i class="unread" role="img" aria-label="有未读回复"></i>`

/** The key of a folder in a server's tree. */
export function foldKey(folder: string, server = activeServerProfile): string {
  return server === activeServerProfile ? profileKey(folder) : `${server}:${folder}`
}

/** Lets a project of the active server be seen, whatever was closed above it. */
export function revealProject(id: string, agent: AgentKind): void {
  const group = `agent:${agent}`
  for (const key of [foldKey(group), `${activeServerProfile}:${group}`, foldKey(`project:${agent}:${id}`)]) {
    writePreference(`tree:${key}`, null)
  }
  hooks.revealActiveServerProjects?.()
}
