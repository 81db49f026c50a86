import './dialogs.css'
import { html, nothing } from 'lit-html'
import { errorText, isAbort } from '../shell/errors'
import type { Page } from '../shell/frame/dialog'
import { type IconName, icon } from '../shell/frame/icons'
import { toast } from '../shell/frame/notices'

export interface MenuEntry {
  id: string
  icon: IconName
  text: string
  /** What it reads while its work runs. */
  busyText?: string
  hidden?: boolean
  disabled?: boolean
  danger?: boolean
  /** It isn't red, but stops something: like a red one it takes no hasty press. */
  ends?: boolean
  /** A failure is a notice, and the menu stays. */
  choose(): unknown
}

/** Fills a page with a sheet of entries, below what `head` says of their subject. */
export function drawMenu(page: Page, entries: MenuEntry[], head: unknown = nothing): void {
  const working = new Set<MenuEntry>()

  async function choose(entry: MenuEntry): Promise<void> {
    if (entry.busyText) working.add(entry)
    draw()
    try {
      await entry.choose()
    } catch (error) {
      if (!isAbort(error)) toast(errorText(error))
    }
    working.delete(entry)
    draw()
  }

  function entryView(entry: MenuEntry) {
    const busy = working.has(entry)
    return html`<button id=${entry.id} class="row ${entry.danger ? 'danger' : entry.ends ? 'ends' : ''}" type="button"
      ?disabled=${entry.disabled || busy} @click=${() => choose(entry)}>
      ${busy ? icon('loader-circle', 'spin') : icon(entry.icon)}<span>${busy ? entry.busyText : entry.text}</span>
    </button>`
  }

  function draw(): void {
    const shown = entries.filter(entry => !entry.hidden)
    page.draw(html`${head}<div class="sheet menu-sheet">${shown.map(entryView)}</div>`)
  }

  draw()
}
