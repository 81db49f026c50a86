/*
 * Answers the marketplace calls of a session from the plugin state that its project holds in
 * memory. Adding checks the revision of the whole list, while updating and removing go through
 * editableMarket and check the revision of the one marketplace. Changes end in outcome, which
 * raises the list revision when something was saved and sends the new catalog back, so a caller
 * can go on from the reply without reading the list again.
 */
import type { MarketResult, NativeMarketCatalog } from '../../../src/agent-config/plugins/records'
import { Refusal } from '../world'
import { offerOf, type Plugins } from '../worlds/claude/plugins'
import { type ClaudeCall, checkRevision, claudeAnswers } from './claude-calls'

export const marketAnswers = claudeAnswers({
  'native-markets': ({ project }) => catalog(project.plugins),

  'market-add': ({ project: { plugins }, body }) => {
    // A new marketplace has no revision of its own yet, so the caller proves that it knows the
    // current list.
    checkRevision(plugins.marketsRevision, body.revision, '市场列表')
    const address: string = body.source.trim().replace(/\/+$/, '')
    const name = address.replace(/^.*[/:]|\.(git|json)$/g, '')
    const source = body.hosted ? 'claudeai' : sourceKind(address)
    if (!name || !source) throw new Refusal(400, '请填写 owner/repo、URL 或服务器上的目录')
    // Both "git" and "github" begin with "git" and pass; "directory", "url" and "claudeai" do not.
    if (body.sparse && !source.startsWith('git')) throw new Refusal(400, '只有 Git 来源可以限制检出目录')
    if (plugins.markets.some(market => market.name === name))
      throw new Refusal(409, `已经有名为 ${name} 的市场`)
    plugins.markets.unshift({ name, source, scope: body.scope, editable: true, revision: 1 })
    plugins.offers.unshift(offerOf(name))
    return outcome(plugins, true)
  },

  'market-update': call => {
    // Raising this revision makes a key and revision from an earlier listing stale, even though
    // the name stays.
    editableMarket(call).revision++
    return outcome(call.project.plugins, true)
  },

  'market-remove': call => {
    const { plugins } = call.project
    const market = editableMarket(call)
    if (call.body.acknowledgeDataRemoval !== true) throw new Refusal(400, '移除市场需要确认')
    // A wrong scope is no refusal: the reply says that nothing was saved, and no revision moves.
    if (market.scope !== call.body.scope) return outcome(plugins, false)
    plugins.markets = plugins.markets.filter(other => other !== market)
    plugins.offers = plugins.offers.filter(offer => offer.marketplace !== market.name)
    // Installed plugins go together with the marketplace and its offers, or the plugin list would
    // still show entries whose source is gone.
    plugins.installed = plugins.installed.filter(({ offer }) => offer.marketplace !== market.name)
    return outcome(plugins, true)
  },
})

function sourceKind(address: string): string | undefined {
  if (address.startsWith('/')) return 'directory'
  if (address.endsWith('.git')) return 'git'
  if (/^https?:\/\//.test(address)) return 'url'
  return /^[\w.-]+\/[\w.-]+$/.test(address) ? 'github' : undefined
}

function editableMarket({ project, body }: ClaudeCall) {
  const market = project.plugins.markets.find(({ name }) => name === body.key)
  if (!market) throw new Refusal(404, '这个市场已不存在，请重新读取')
  checkRevision(market.revision, body.revision, '市场')
  if (!market.editable) throw new Refusal(403, '这个市场由管理员下发，不能修改')
  return market
}

function outcome(plugins: Plugins, saved: boolean): MarketResult {
  // The revision must rise before the catalog is built, since the catalog carries it to the caller
  // for the next add.
  if (saved) plugins.marketsRevision++
  return { saved, refreshFailed: false, catalog: catalog(plugins) }
}

/** Like the agent's own list, it does not tell where a marketplace is declared. */
function catalog({ markets, marketsRevision }: Plugins): NativeMarketCatalog {
  // The name doubles as the key, which works because adding refuses a name that is already there.
  return {
    revision: String(marketsRevision),
    markets: markets.map(({ name, source, editable, revision }) => ({
      key: name,
      revision: String(revision),
      name,
      source,
      editable,
    })),
    truncated: false,
  }
}
