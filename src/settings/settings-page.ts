import './settings.css'
import { html, noChange, nothing, render } from 'lit-html'
import { $ } from '../shell/frame/elements'
import { type IconName, icon } from '../shell/frame/icons'
import { actionRow } from '../shell/frame/parts'
import { keyed } from '../shell/frame/repeat'
import { hooks } from '../shell/hooks'
import { desktopClient } from '../shell/host'
import { store } from '../shell/store'
import { appLock } from './app-lock'
import { appearance } from './appearance'
import { historyCache } from './history-cache'
import { notifications } from './notifications/notifications'
import { permissions } from './permissions'
import { heading, type Section } from './section'
import { sessionPreferences } from './session-preferences'

interface Category {
  id: string
  icon: IconName
  label: string
  section: Section
  /** This host has nothing to set there. */
  absent?: boolean
}

const updateEntry: Section = () => () =>
  html`${heading('download', '应用更新', { repeats: true })}
    <div class="sheet">${actionRow({ icon: 'download', text: '检查与管理更新', click: () => hooks.showAppUpdate?.() })}</div>
    <p class="note">支持后台下载，优先使用增量包；下载完成后由系统确认安装。</p>`

const settingsCategories: Category[] = [
  { id: 'appearance-settings', icon: 'palette', label: '外观', section: appearance },
  { id: 'notification-settings', icon: 'bell', label: '通知与提醒', section: notifications },
  { id: 'session-preferences', icon: 'messages-square', label: '会话', section: sessionPreferences },
  {
    id: 'security-settings',
    icon: 'shield-check',
    label: '安全',
    section: appLock,
    absent: !globalThis.Native?.appSecurity,
  },
  {
    id: 'permission-settings',
    icon: 'key-round',
    label: '系统权限',
    section: permissions,
    absent: desktopClient,
  },
  { id: 'storage-settings', icon: 'database', label: '本地存储', section: historyCache },
  {
    id: 'app-update-settings',
    icon: 'download',
    label: '应用更新',
    section: updateEntry,
    absent: !globalThis.Native?.appUpdateState,
  },
]
const categories = settingsCategories.filter(category => !category.absent)

const settingsScrollPositions = new Map<string, number>()
let activeSettingsCategory = categories[0]!
let drawerOpen = false
/** The opening that is on screen, and the views of the categories that it has shown. */
let visit: { end: AbortController; views: Map<Category, () => unknown> } | undefined

/** Begins the page anew, with a category or with the one shown last. */
export function openSettings(section?: string): void {
  visit?.end.abort()
  visit = { end: new AbortController(), views: new Map() }
  const { signal } = visit.end
  const page = $('settings-page')
  // Noted while the user scrolls: a hidden view has no offset.
  const noteOffset = () => {
    if (store.appView === 'settings') settingsScrollPositions.set(activeSettingsCategory.id, page.scrollTop)
  }
  page.addEventListener('scroll', noteOffset, { signal, passive: true })
  addEventListener('resize', renderSettings, { signal })
  selectSettingsCategory(typeof section === 'string' ? section : activeSettingsCategory.id)
}

function selectSettingsCategory(id: string): void {
  if (!visit) return
  const category = categories.find(category => category.id === id) ?? categories[0]!
  const { end, views } = visit
  if (!views.has(category))
    views.set(category, category.section({ signal: end.signal, draw: renderSettings }))
  activeSettingsCategory = category
  toggleSettingsDrawer(false)
  $('settings-page').scrollTop = settingsScrollPositions.get(category.id) ?? 0
}

export function toggleSettingsDrawer(open: boolean): void {
  drawerOpen = open
  $('settings-page').classList.toggle('settings-drawer-open', open)
  renderSettings()
  if (open) focus('.settings-list [aria-current]')
}

export function renderSettings(): void {
  if (visit && store.appView === 'settings') render(keyed(visit, pageView(visit.views)), $('settings-page'))
}

function pageView(views: Map<Category, () => unknown>) {
  const active = activeSettingsCategory
  return html`
    ${keyed(active, headView(active))}
    <button id="settings-shade" type="button" aria-label="关闭设置分类" tabindex="-1" ?hidden=${!drawerOpen}
      @click=${leaveDrawer}></button>
    <nav class="settings-list" aria-label="设置分类" ?inert=${!drawerOpen && innerWidth < 900}>
      <h2>设置</h2>
      ${categories.map(categoryButton)}
    </nav>
    <div id="settings-content" class="body" role="region" aria-label="${active.label}设置">
      ${categories.map(
        // A hidden category stays as it is, with what was typed in it.
        category => html`<section id=${category.id} ?hidden=${category !== active}>
          ${category === active ? views.get(category)?.() : noChange}
        </section>`,
      )}
    </div>`
}

/** Each category gets a new one: over a page too short to scroll, the browser would leave it glass. */
function headView({ label }: Category) {
  return html`<header class="page-head">
    <button id="settings-menu" class="icon" type="button" title="设置分类" aria-label="设置分类"
      aria-expanded=${drawerOpen} @click=${() => toggleSettingsDrawer(!drawerOpen)}>${icon('menu')}</button>
    <h1 id="settings-title">${label}</h1>
  </header>`
}

function categoryButton(category: Category) {
  const choose = () => {
    selectSettingsCategory(category.id)
    focus('#settings-menu')
  }
  return html`<button type="button" aria-current=${category === activeSettingsCategory ? 'page' : nothing}
    @click=${choose}>${icon(category.icon)}<span>${category.label}</span>${icon('chevron-right')}</button>`
}

function leaveDrawer(): void {
  toggleSettingsDrawer(false)
  focus('#settings-menu')
}

function focus(selector: string): void {
  $('settings-page').querySelector<HTMLElement>(selector)?.focus({ preventScroll: true })
}
