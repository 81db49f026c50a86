import type { CatalogReload } from './command-catalog'

/** What is to be said of a reload of the catalogue; nothing where all has gone well. */
export function reloadNotice(reload: CatalogReload): string {
  if (reload.status === 'held') {
    const {
      addedMcpServers: added = [],
      removedMcpServers: removed = [],
      lspToolChange,
    } = reload.cacheImpact ?? {}
    const changes = [
      added.length && `新增 MCP 服务 ${added.length} 个`,
      removed.length && `移除 MCP 服务 ${removed.length} 个`,
      lspToolChange && 'LSP 工具变更',
    ]
    return `刷新已暂停：${changes.filter(Boolean).join('，') || '工具目录变更'}可能使当前提示词缓存失效。`
  }
  if (reload.errorCount) return `目录已刷新，原生报告 ${reload.errorCount} 项加载错误。`
  if ('errorCount' in reload && reload.errorCount === undefined) return '目录已刷新，原生未提供加载错误统计。'
  return reload.cacheChecked === true ? '' : '目录已刷新，此版本未确认缓存影响检查。'
}
