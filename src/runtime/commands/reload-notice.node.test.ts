/*
 * Checks the notice for each kind of reload answer in a table, from a held one to one with nothing
 * to say.
 */
import { assert, test } from 'vitest'
import { withoutNulls } from '../../shell/border'
import { reloadNotice } from './reload-notice'

test('a reload says what it would cost, or what is unsure about it', () => {
  const cacheImpact = { addedMcpServers: ['a', 'b'], removedMcpServers: ['c'] }
  // A null errorCount must stay distinct from a missing one: the first reports that errors aren't
  // counted, the second, in the last row, says nothing.
  const cases: [fromHost: object, notice: string][] = [
    [
      { status: 'held', cacheImpact },
      '刷新已暂停：新增 MCP 服务 2 个，移除 MCP 服务 1 个可能使当前提示词缓存失效。',
    ],
    [{ status: 'held', cacheImpact: null }, '刷新已暂停：工具目录变更可能使当前提示词缓存失效。'],
    [{ errorCount: 3 }, '目录已刷新，原生报告 3 项加载错误。'],
    [{ errorCount: null, cacheChecked: true }, '目录已刷新，原生未提供加载错误统计。'],
    [{ errorCount: 0 }, '目录已刷新，此版本未确认缓存影响检查。'],
    [{ cacheChecked: true }, ''],
  ]
  for (const [fromHost, notice] of cases) assert.equal(reloadNotice(withoutNulls(fromHost)), notice)
})
