import type { NativeHookCatalog } from './records'

/** The administrator has the say, or it can't be known that they haven't. */
export function locksHooks({ policy = {} }: NativeHookCatalog): boolean {
  return Boolean(
    policy.disabledByPolicy || policy.managedOnly || policy.pluginOnly || policy.policyUnreadable,
  )
}

/** Why some hooks may not run, or can't be changed. */
export function hookWarnings(catalog: NativeHookCatalog): string[] {
  const { policy = {}, safeMode, bareMode, errorCount, policyHookCount } = catalog
  const stillManaged = safeMode?.managedHooksStillApply ? '；受管 Hook 仍适用。' : ''
  return [
    policy.disabledByPolicy && '管理策略已禁用所有 Hook。',
    policy.managedOnly && '仅允许受管 Hook；受管配置不在此列出。',
    policy.pluginOnly && '管理策略限制了 Hook 自定义。',
    policy.policyUnreadable && '管理策略读取失败，编辑已锁定。',
    policy.allDisabled && !policy.disabledByPolicy && '当前配置已关闭非受管 Hook。',
    safeMode && `安全模式：${safeMode.exitHint || '部分 Hook 不会运行'}${stillManaged}`,
    bareMode && `Bare 模式：${bareMode.exitHint || '仅会话 Hook 可运行'}`,
    errorCount && `${errorCount} 个配置错误，相应配置未加载。`,
    policyHookCount && `${policyHookCount} 个受管 Hook。`,
  ].filter(warning => typeof warning === 'string')
}
