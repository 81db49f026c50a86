import type { NotificationSettings } from '../../shell/bridge'

// The importance that the system gives a channel.
const off = 0
const statusBar = 3
const banner = 4

/** What the user has switched on here and the system has switched off. What it doesn't say is no reason. */
export function systemWarnings(settings: NotificationSettings): string[] {
  const { persistentIcon, lockscreen, completeBanner, completeSound } = settings
  const { monitorImportance, completionImportance, completionSound } = settings
  const below = (importance: unknown, level: number) => typeof importance === 'number' && importance < level
  const allowed = settings.systemAllowed !== false
  const completes = allowed && completionImportance !== off
  const rules: [holds: boolean, warning: string][] = [
    [!allowed, '系统已关闭应用通知'],
    [
      persistentIcon !== false && below(monitorImportance, statusBar),
      '系统已隐藏常驻图标，请在常驻任务总览类别中允许通知',
    ],
    [lockscreen !== false && settings.systemLockscreen === 0, '系统已关闭锁屏通知，请在系统通知设置中开启'],
    [lockscreen !== false && settings.completionLockscreen === -1, '系统已禁止当前完成通知类别在锁屏显示'],
    [allowed && !completes, '系统已关闭当前完成通知类别'],
    [
      completes && completeBanner !== false && below(completionImportance, banner),
      '系统未允许当前完成通知类别显示横幅',
    ],
    [completes && completeSound !== false && completionSound === false, '系统已关闭当前完成通知类别的声音'],
  ]
  return rules.filter(([holds]) => holds).map(([, warning]) => warning)
}
