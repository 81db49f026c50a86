/*
 * Answers for the phone's system out of the practice memory: `calls` store what the app changes,
 * and the getters in `direct` read it back, an object as JSON text. A read brings its own default,
 * so nothing has to be stored beforehand. What needs a real phone is told in words through
 * `sayInstead`, and a page function is called when the page has to look again.
 */
import type { AppSecurityState, PermissionState, ThemePreference } from '../../src/shell/bridge'
import { type PhoneFamily, sayInstead } from './family'

/** A launcher takes a moment to place a widget. */
const placingTime = 2_000
const systemPages = { notifications: '通知', battery: '电池', app: '应用详情' }

/** What a phone's system keeps for the app: theme, lock, permissions and widgets. */
export const system: PhoneFamily = ({ link, memory }) => {
  const { page } = link
  const security = () =>
    memory.get<AppSecurityState>('security', {
      enabled: false,
      available: true,
      allowScreenshots: false,
      locked: false,
    })
  const permissions = () =>
    memory.get<PermissionState>('permissions', { notifications: true, batteryUnrestricted: false })
  const widgets = () => memory.get<number[]>('widgets', [])
  // A widget is stored as the moment from which it counts: one pinned at 10,000 is stored as
  // 12,000 and is left out until then, without a timer.
  const taskWidgetCount = () => widgets().filter(placed => placed <= Date.now()).length

  const night = page.matchMedia('(prefers-color-scheme: dark)')
  night.addEventListener('change', () => page.setSystemTheme?.(night.matches))

  return {
    calls: {
      setAppLock(_id, enabled) {
        sayInstead(link, '手机会先验证指纹或锁屏密码')
        memory.set('security', { ...security(), enabled })
      },
      setAppLockScreenshots: (_id, allowScreenshots) =>
        memory.set('security', { ...security(), allowScreenshots }),
      setLightMode: (_id, on) => memory.set('light-mode', on),
      pinTaskWidget: () => memory.set('widgets', [...widgets(), Date.now() + placingTime]),
    },

    direct: {
      appSecurity: () => JSON.stringify(security()),
      lightMode: () => memory.get('light-mode', false),
      systemDark: () => night.matches,
      themePreference: () => memory.get<ThemePreference>('theme', 'system'),
      setTheme: theme => memory.set('theme', theme),

      permissions: () => JSON.stringify(permissions()),
      openPermissionSettings(kind) {
        const { batteryUnrestricted } = permissions()
        // Worded from the value before the switch: false gives 解除, and the memory then gets true.
        // Other kinds leave the outcome empty, so nothing is stored for them.
        const outcome = kind === 'battery' ? `，就当你已${batteryUnrestricted ? '恢复' : '解除'}限制` : ''
        sayInstead(link, `手机会打开系统的${systemPages[kind]}设置${outcome}`)
        if (outcome)
          memory.set('permissions', { ...permissions(), batteryUnrestricted: !batteryUnrestricted })
        // A task of its own, so that the refresh runs after the new value is stored and this call
        // has returned.
        page.setTimeout(() => page.refreshPermissions?.()) // as on the return to the app
      },

      taskWidgetCount,
      taskWidgetDiagnostics: () =>
        JSON.stringify({
          version: (link.getters.appInfo as { version: string }).version,
          android: '15',
          registered: true,
          pinSupported: true,
          count: taskWidgetCount(),
          launcher: 'net.example.launcher',
        }),
      openHome: () => sayInstead(link, '手机会回到桌面'),
    },
  }
}
