import { html } from 'lit-html'
import { icon } from '../shell/frame/icons'
import { hooks } from '../shell/hooks'
import { profileKey, readPreference, writePreference } from '../shell/host'

const key = profileKey('favorites')

/** What the user has starred on this server: ids of sessions, and "group:<gid>". */
export const favorites = new Set<string>(stored())

function stored(): string[] {
  const ids = readPreference<unknown>(key, [])
  return Array.isArray(ids) ? ids.filter(id => typeof id === 'string') : []
}

export function toggleFavorite(id: string): void {
  const starred = !favorites.has(id)
  change(ids => (starred ? ids.add(id) : ids.delete(id)))
  hooks.renderSidebar?.()
  hooks.renderHome?.()
}

/** Forgets the stars of sessions that are gone. */
export function dropFavorites(gone: string[]): void {
  change(ids => {
    for (const id of gone) ids.delete(id)
  })
}

/** The device may hold further stars, of another tab. */
function change(apply: (ids: Set<string>) => unknown): void {
  const kept = new Set(stored())
  for (const ids of [favorites, kept]) apply(ids)
  writePreference(key, [...kept])
}

export function starButton(id: string) {
  const starred = favorites.has(id)
  const title = starred ? '取消收藏' : '收藏会话'
  return html`<button class=${starred ? 'icon small favorite selected' : 'icon small favorite'} type="button"
    title=${title} aria-label=${title} aria-pressed=${starred} @click=${() => toggleFavorite(id)}>${icon('star')}</button>`
}
