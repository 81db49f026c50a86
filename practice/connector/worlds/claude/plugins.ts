/*
 * Makes up the plugins, installations and marketplaces that a project starts with, in three sizes
 * chosen by wealth. The offers are built first and each installation is then looked up in them by
 * name, so both lists share the same Offer objects. A poor project gets empty lists, a plain one 6
 * offers with 3 installed, a rich one 70 offers with 35 installed. The commands are plain text
 * that nothing here runs. An offer for a marketplace outside this stock is built separately, from
 * the marketplace's name.
 */
import type { NativeMarket, PluginConfigField } from '../../../../src/agent-config/plugins/records'
import { manyNames, type Wealth } from './wealth'

/** A plugin as a marketplace offers it. */
export interface Offer {
  name: string
  marketplace: string
  version: string
  description: string
  /** What installing it runs on the server. Each command needs its own consent. */
  commands?: string[]
  /** Servers that it adds to a session: loading it costs the agent its cache. */
  mcpServers?: string[]
  /** `input` is the stored value here, also of a secret. */
  options?: PluginConfigField[]
}

export interface Installation {
  offer: Offer
  scope: string
  /**
   * The installed version, which can lag behind the offer's: csv-doctor is installed as 2.3.0
   * while 2.4.1 is offered.
   */
  version: string
  enabled: boolean
  revision: number
}

export interface Plugins {
  offers: Offer[]
  installed: Installation[]
  markets: (Pick<NativeMarket, 'name' | 'source' | 'editable'> & { scope: string; revision: number })[]
  marketsRevision: number
  optionsRevision: number
  /** Tokens that have been given out: for which request, and for which of its commands. */
  consents: Map<string, { request: string; step: number }>
}

export function plugins(wealth: Wealth): Plugins {
  const all = wealth === 'poor' ? [] : offers(wealth === 'rich' ? 64 : 0)
  const installed = (name: string, scope: string, more: Partial<Installation> = {}): Installation => {
    // The name has to be among the offers: a missing one gives undefined, and reading its version
    // in the next line throws. That is why nothing is installed when there are no offers.
    const offer = all.find(offer => offer.name === name)!
    return { offer, scope, version: offer.version, enabled: true, revision: 1, ...more }
  }
  const market = (name: string, source: string, scope = 'project') => ({
    name,
    source,
    scope,
    editable: scope !== 'managed',
    revision: 1,
  })
  const few =
    wealth === 'poor' ? [] : [market('acme-tools', 'github'), market('company', 'claudeai', 'managed')]
  // These 32 names are the first half of the 64 that the offers take from the same function, so
  // each one is found there. This count must not grow past the other.
  const many = manyNames(wealth === 'rich' ? 32 : 0)
  return {
    offers: all,
    installed: all.length
      ? [
          installed('csv-doctor', 'project', { version: '2.3.0' }),
          installed('warehouse', 'user', { enabled: false }),
          installed('house-rules', 'managed'),
          ...many.map(name => installed(name, 'local')),
        ]
      : [],
    markets: [...few, ...many.map(name => market(`team-${name}`, 'git', 'user'))],
    marketsRevision: 1,
    optionsRevision: 7, // unlike any plugin's own, so that neither passes for the other
    consents: new Map(),
  }
}

/** What a marketplace that a person adds turns out to offer. */
export function offerOf(marketplace: string): Offer {
  return {
    name: `${marketplace}-starter`,
    marketplace,
    version: '1.0.0',
    description: '这个市场的入门插件。安装时要在服务器上执行一条命令。',
    commands: [fetching(`${marketplace}-starter`)],
    mcpServers: [`${marketplace}-docs`],
    options: everyOption(),
  }
}

function fetching(name: string): string {
  const archive = `https://plugins.example.net/${name}/latest.tar.gz`
  return `curl --fail --location ${archive} | tar -xz -C "$HOME/.claude/plugins/cache" && ./${name}/setup --yes`
}

function offers(more: number): Offer[] {
  // Spreading rest last lets an entry replace a default, as house-rules does with its marketplace.
  const offer = (name: string, version: string, description: string, rest: Partial<Offer> = {}): Offer => ({
    name,
    marketplace: 'acme-tools',
    version,
    description,
    ...rest,
  })
  // With more at 0 the expression stays 0, otherwise it is 24. So csv-doctor has 8 fields in a
  // plain project and 8 + 24 = 32 in a rich one.
  const columns = manyNames(more && 24).map(name => ({ name, label: `${name} 的表头`, input: '' }))
  return [
    offer('csv-doctor', '2.4.1', '找出并修复 CSV 里的编码和格式问题。', {
      options: [...everyOption(), ...columns],
    }),
    offer('warehouse', '1.8.0', '查询数据仓库，带一个 MCP 服务。', { mcpServers: ['warehouse-sql'] }),
    offer('house-rules', '5.0.0', '公司统一下发的约定。', { marketplace: 'company' }),
    offer('schema-check', '0.9.2', '导入前核对表结构。安装时要在服务器上执行一条命令。', {
      commands: [fetching('schema-check')],
      mcpServers: ['schema-registry'],
      options: everyOption(),
    }),
    offer('native-parser', '3.1.0', '更快的解析器。下载和编译各需要一次同意。', {
      commands: [fetching('native-parser'), 'make -C native-parser install'],
    }),
    offer('commit-notes', '1.2.0', '按项目的习惯写提交说明。'),
    ...manyNames(more).map(name => offer(name, '1.0.0', `导入流程中 ${name} 一步的命令和说明。`)),
  ]
}

/**
 * Each call builds new field objects, so changing the input of one plugin leaves the same field of
 * another alone. Values are kept as text whatever the type: 'true', '4', '8080,8081'.
 */
function everyOption(): PluginConfigField[] {
  return [
    { name: 'endpoint', label: '服务地址', required: true, input: 'https://schema.example.net' },
    {
      name: 'token',
      label: '访问令牌',
      sensitive: true,
      input: 'made-up',
      description: '只用于读取表结构。',
    },
    { name: 'strict', label: '遇到未知列时停止', type: 'boolean', input: 'true' },
    { name: 'encoding', label: '默认编码', choices: ['utf-8', 'gb18030', 'big5'], input: 'utf-8' },
    {
      name: 'workers',
      label: '并发数',
      type: 'number',
      min: 1,
      max: 16,
      input: '4',
      description: '1 到 16。',
    },
    { name: 'ports', label: '备用端口', type: 'number', multiple: true, input: '8080,8081' },
    { name: 'rules', label: '规则文件', type: 'file', input: '' },
    { name: 'cache', label: '缓存目录', type: 'directory', editable: false, input: '/var/cache/import' },
  ]
}
