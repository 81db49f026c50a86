import { html, nothing } from 'lit-html'
import { hooks } from '../../shell/hooks'
import { activeServerProfile, profileKey, readText, writePreference } from '../../shell/host'
import { isUnread } from '../../shell/sync/read-marks'
import type { AgentKind, SessionState } from '../../shell/types'

interface TreeFolder {
  /** The name under which the device remembers whether it is open. */
  key: string
  /** What is searched for, if it is found in here. The folder is open then, and afterwards as it was. */
  search?: string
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
  /** Where somebody else than the device remembers whether it is open. */
  fold?: Fold
}

interface Fold {
  open: boolean
  change(open: boolean): void
}

/** What has been opened and closed on this page: a device that is full remembers nothing. */
const folds = new Map<string, boolean>()
let changes = 0

/** Grows whenever a folder is opened or closed: a tree that skips its redraws must not skip that one. */
export function foldChanges(): number {
  return changes
}

function deviceFold(key: string, startsOpen: boolean): Fold {
  return {
    open: folds.get(key) ?? readText(`tree:${key}`, startsOpen ? 'open' : 'closed') !== 'closed',
    change(open) {
      folds.set(key, open)
      writePreference(`tree:${key}`, open ? 'open' : 'closed')
    },
  }
}

function searchFold(key: string, search: string): Fold {
  const name = `${key}?${search}`
  return { open: folds.get(name) ?? true, change: open => folds.set(name, open) }
}

/** A folder of a tree, which stays as the user has left it. */
export function treeFolder(folder: TreeFolder) {
  const {
    key,
    search,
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
  const { open, change } = search ? searchFold(key, search) : (fold ?? deviceFold(key, startsOpen))
  const toggle = () => {
    change(!open)
    changes++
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
  return html`<i class="completion-unread" role="img" aria-label="${count} 个会话有已完成的未读回复">${shown}</i>`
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
    folds.delete(key)
    writePreference(`tree:${key}`, null)
  }
  hooks.revealActiveServerProjects?.()
}
