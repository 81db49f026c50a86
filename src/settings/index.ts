/*
 * Connects the settings to the shell: it registers the functions by which other code opens the
 * settings, the about page and the app update, and handles the light mode switch. The settings
 * page itself is a late module, loaded by the first `appSettings` call. Until then the drawer and
 * the permission refresh do nothing, because they reach it through `loaded?.` and don't start a
 * load.
 */
import { render } from 'lit-html'
import { errorText } from '../shell/errors'
import { closeForGood } from '../shell/frame/dialog'
import { $ } from '../shell/frame/elements'
import { tabSkips } from '../shell/frame/focus/tab-key'
import { lateDoor, lateModule } from '../shell/frame/late'
import { toast } from '../shell/frame/notices'
import { failureBanner } from '../shell/frame/parts'
import { setView } from '../shell/frame/views'
import { provide, publish } from '../shell/hooks'
import { desktopClient, writePreference } from '../shell/host'
import { store } from '../shell/store'
import { nativeCall } from '../shell/transport'

const settingsPage = lateModule(() => import('./settings-page'))

/** What a person sets on the device itself. */
export function initSettings(): void {
  // With this flag set, none of the registrations and listeners below come into being.
  if (globalThis.VantleShare) return
  const showAppUpdate = lateDoor(() => import('./app-update'), 'showAppUpdate')
  provide({
    appSettings,
    toggleSettingsDrawer: open => settingsPage.loaded?.toggleSettingsDrawer(open),
    showAbout: lateDoor(() => import('./about'), 'showAbout'),
    showAppUpdate,
  })
  publish({ showAppUpdate, refreshPermissions: () => settingsPage.loaded?.renderSettings() })
  $('light-mode-toggle').addEventListener('change', toggleLightMode)
  tabSkips('#settings-page > :is(.page-head, .body), .bottom-nav', '#settings-shade')
  if (desktopClient) $('tool-permissions').remove()
}

/** Shows the view at once, and draws it when its code has come. */
async function appSettings(section?: string): Promise<void> {
  closeForGood()
  setView('settings')
  try {
    const { openSettings } = settingsPage.loaded ?? (await settingsPage.load())
    // The user may have moved to another view while the module was loading, and the page must not
    // open behind their back.
    if (store.appView === 'settings') openSettings(section)
  } catch (error) {
    // Keeps the section that was asked for, so a retry ends up in the same place.
    const retry = () => appSettings(section)
    render(failureBanner(errorText(error), retry), $('settings-page'))
  }
}

async function toggleLightMode(): Promise<void> {
  const toggle = $<HTMLInputElement>('light-mode-toggle')
  const on = toggle.checked
  // Locked until the native call is over, so that a second change can't overtake the first. The
  // preference is written after the native side has agreed; a failure skips that and puts the box
  // back to `!on`.
  toggle.disabled = true
  try {
    if (globalThis.Native?.setLightMode) await nativeCall('setLightMode', on)
    writePreference('lightMode', String(on))
  } catch (error) {
    toggle.checked = !on
    toast(errorText(error))
  }
  toggle.disabled = false
}
