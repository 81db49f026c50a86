import { $ } from '../../shell/frame/elements'
import { iconButton } from '../../shell/frame/parts'
import {
  drawn,
  type FloatingMenu,
  openFloatingMenu,
  positionConversationMenu,
} from '../../shell/frame/touch/floating-menu'
import { startHold } from '../../shell/frame/touch/hold'
import { hooks, provide } from '../../shell/hooks'
import { activeServerProfile } from '../../shell/host'
import { copyText } from '../../shell/text'
import { forwardServiceUrl } from '../markdown/service-links'
import { appendConversationActions } from './menu-actions'
import { clearChatSelection } from './text-selection'

let menu: FloatingMenu | null = null

/** Links of messages and documents: a press opens the file or the page, a long one the menu. */
export function initLinkMenu(): void {
  provide({ dismissLinkCopyMenu })
  document.addEventListener('pointerdown', event => {
    const link = conversationLinkTarget(event.target)
    if (link) startHold(event, () => showLinkCopyMenu(link))
  })
  // The keyboard's menu key. A pointer's menu has been taken by the hold.
  document.addEventListener('contextmenu', event => {
    const link = conversationLinkTarget(event.target)
    if (!link || event.defaultPrevented) return
    event.preventDefault()
    showLinkCopyMenu(link)
    menu?.element.querySelector('button')?.focus()
  })
  document.addEventListener('click', event => {
    if (!(event.target instanceof Element)) return
    const copy = event.target.closest('.md-copy')
    if (copy) void copyText(blockText(copy.closest('.md-block')!))
    const link = event.target.closest('.bubble a[href]')
    if (!link) return
    event.preventDefault() // the app itself never navigates
    const href = link.getAttribute('href')!
    const { writer } = link.closest<HTMLElement>('.bubble')!.dataset
    if (!href.startsWith('#')) hooks.showConversationLink?.(href, writer)
  })
}

/** The link of a message or of the document reader that a pointer is on. */
export function conversationLinkTarget(target: EventTarget | null): HTMLAnchorElement | null {
  if (!(target instanceof Element)) return null
  const link = target.closest<HTMLAnchorElement>('a[href]')
  return link?.closest('.bubble, #reader-content') ? link : null
}

export function showLinkCopyMenu(link: HTMLAnchorElement): void {
  clearChatSelection()
  dismissLinkCopyMenu()
  const href = link.getAttribute('href') ?? ''
  const opened = openFloatingMenu('link-copy-menu', '链接操作')
  const { element, dismiss } = opened
  menu = opened
  const then = (action: () => void) => () => {
    dismiss()
    action()
  }
  const add = (button: unknown) => element.append(drawn(button))
  add(iconButton({ icon: 'link', title: '复制链接', click: then(() => void copyText(href)) }))
  if (!globalThis.VantleShare && globalThis.Native?.portForward && forwardServiceUrl(href)) {
    const forward = then(() => hooks.showCustomServiceForward?.(href, activeServerProfile))
    add(iconButton({ icon: 'network', title: '通过服务器转发', click: forward }))
  }
  appendConversationActions(element, link.closest('.message'), dismiss)
  add(iconButton({ icon: 'x', title: '关闭', click: dismiss }))
  // A long link runs over several lines: the menu belongs to the first.
  positionConversationMenu(element, link.getClientRects()[0] ?? link.getBoundingClientRect(), boundsOf(link))
}

export function dismissLinkCopyMenu(): void {
  menu?.dismiss()
  menu = null
}

/** What can be seen of the text that holds the link: a bar lies over the top of the conversation. */
function boundsOf(link: Element) {
  const view = link.closest('#messages, #group-feed, #reader-content, .child-conversation-page')
  if (!view) return undefined
  const { top, bottom, left, right } = view.getBoundingClientRect()
  const bar = view.id === 'messages' ? $('session-title').parentElement!.getBoundingClientRect().bottom : 0
  return { top: Math.max(top, bar), bottom, left, right }
}

/** A table is copied as lines with tabs, which a spreadsheet takes as cells. */
function blockText(block: Element): string {
  const code = block.querySelector('pre')
  if (code) return code.textContent.replace(/\n$/, '')
  const cell = ({ textContent }: Element) => textContent.replace(/\s*\n\s*/g, ' ')
  return [...block.querySelectorAll('tr')].map(row => [...row.cells].map(cell).join('\t')).join('\n')
}
