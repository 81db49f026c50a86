/*
 * Shows how much room the history cache takes, with a button that clears it. Setting up the
 * section starts a first measurement, and a placeholder stands in the line until that ends.
 * Clearing measures again, and a counter shared by the measurements lets the latest one alone
 * change the shown size.
 */
import { html } from 'lit-html'
import { fileSize } from '../files/file-size'
import { whileBusy } from '../shell/frame/busy'
import { toast } from '../shell/frame/notices'
import { commandButton } from '../shell/frame/parts'
import { store } from '../shell/store'
import { deleteHistoryCache, measureHistoryCache } from '../shell/sync/cache-upkeep'
import { heading, type Section } from './section'

/** The room that conversations take on the device. */
export const historyCache: Section = ({ signal, draw }) => {
  let size = '计算中…'
  let measurings = 0

  async function refreshCacheSize(): Promise<void> {
    // The first measurement is number 1. If a clearing starts number 2 before it ends, 1 !== 2
    // holds and the outdated size is dropped.
    const measuring = ++measurings
    const bytes = await measureHistoryCache(signal)
    if (measuring !== measurings) return // the cache has been cleared meanwhile
    size = bytes === null ? '不可用' : cacheSize(bytes)
    draw()
  }

  async function clearHistoryCache(): Promise<void> {
    const cleared = await deleteHistoryCache()
    // The images in the store go even when the deletion has failed. The toast waits for the new
    // measurement, so the size is up to date when it appears.
    store.imageCache.clear()
    await refreshCacheSize()
    toast(cleared ? '历史缓存已清理' : '清理历史缓存失败，请重试')
  }

  void refreshCacheSize()
  return () => html`
    ${heading('database', '本地存储', { repeats: true })}
    <div class="sheet settings">
      <p class="setting"><span class="name">历史缓存 <output id="cache-size">${size}</output></span></p>
    </div>
    ${commandButton({
      id: 'clear-cache',
      icon: 'brush',
      text: '清理历史缓存',
      click: event => whileBusy(event.currentTarget, clearHistoryCache),
    })}`
}

/**
 * Zero is exact and goes without the '约' of an estimate.
 */
export function cacheSize(bytes: number): string {
  return bytes ? `约 ${fileSize(bytes)}` : '0 B'
}
