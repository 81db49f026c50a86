import type { GatewayProbeResult, GatewayProtocol } from '../../../src/gateway/gateway-host'

// What the gateway keeps, and the made-up suppliers that it begins with. No real one is ever called.

export interface Gateway {
  suppliers: Supplier[]
  /** The other tool's store, from which suppliers can be copied. */
  elsewhere: (Supplier & { agent: string; reason?: string })[]
  keys: { id: string; label: string }[]
  /** Codex's configuration file. */
  file: CodexFile
  /** The file as it was before the gateway first wrote it. */
  backup?: CodexFile
  drift: boolean
  revision: number
}

export const configPath = '/home/deploy/.codex/config.toml'

export interface CodexFile {
  provider: 'vantle' | 'ccswitch' | 'none'
  model: string
}

export interface Supplier {
  /** 24 hex digits. */
  id: string
  name: string
  protocol: GatewayProtocol
  endpoint: string
  modelsEndpoint: string
  key: string
  model: string
  revision: number
  /** What the supplier would list, if it were asked. */
  upstream: string[]
  /** The catalogue, by upstream name. */
  models: Map<string, { custom?: boolean; probe?: GatewayProbeResult }>
  /** Deleted from the catalogue: a refresh doesn't bring them back. */
  removed: Set<string>
  /** Unix seconds. */
  updated?: number
  search?: { model: string; revision: number }
  trouble?: 'refresh-warns' | 'refresh-fails' | 'probe-fails'
}

export function newSupplier(id: string, fields: Partial<Supplier>): Supplier {
  return {
    id,
    name: '',
    protocol: 'responses',
    endpoint: '',
    modelsEndpoint: '',
    key: '',
    model: '',
    revision: 1,
    upstream: ['general-large', 'general-small', 'general-coder'],
    models: new Map(),
    removed: new Set(),
    ...fields,
  }
}

/** The id of the nth supplier of a gateway. */
export const supplierId = (n: number) => `5eed${(0xa17c3f + n * 0x1f3d5).toString(16)}`.padEnd(24, 'c09b4e')

export function madeUpGateway(now: number): Gateway {
  let count = 0
  function supplier(
    name: string,
    host: string,
    upstream: string[],
    fields: Partial<Supplier> = {},
  ): Supplier {
    return newSupplier(supplierId(count++), {
      name,
      endpoint: `https://${host}.example.net/v1`,
      key: `practice-${host}`,
      model: upstream[0] ?? '',
      upstream,
      models: new Map(upstream.map(model => [model, {}])),
      updated: upstream.length ? Math.floor(now / 1_000) - count * 5_400 : undefined,
      ...fields,
    })
  }
  const chat = { protocol: 'chat_completions' } as const
  const market = ['heron', 'lynx', 'otter', 'puma', 'raven', 'tapir'].flatMap(family =>
    Array.from({ length: 50 }, (_, at) => `${family}-${1 + (at % 5)}.${Math.floor(at / 5)}`),
  )
  const suppliers = [
    supplier('北辰', 'beichen', ['polaris-3', 'polaris-3-mini', 'polaris-coder']),
    supplier('百川集市', 'market', market, chat),
    supplier('青杉', 'qingshan', ['spruce-4', 'spruce-4-fast'], { protocol: 'anthropic' }),
    supplier('机房推理集群', 'cluster', ['base-32b'], chat),
    supplier('远帆', 'yuanfan', ['sail-2', 'sail-2-long'], { trouble: 'refresh-warns' }),
    supplier('旧的中转站', 'relay', ['relay-pro'], { ...chat, trouble: 'refresh-fails' }),
    supplier('试用额度', 'trial', ['trial-1'], { trouble: 'probe-fails' }),
    supplier('还没有模型', 'fresh', [], { upstream: ['sprout-1', 'sprout-1-mini'] }),
    supplier('等待密钥', 'pending', ['harbor-1'], { key: '' }),
  ]
  suppliers[3]!.models.set('team/finetune-v2', { custom: true })
  const elsewhere = [
    { ...supplier('云岭', 'yunling', ['ridge-7']), agent: 'codex' },
    { ...supplier('白鹭', 'bailu', ['egret-2'], { protocol: 'anthropic' }), agent: 'claude' },
    { ...supplier('北辰', 'beichen', ['polaris-3']), agent: 'codex' },
    { ...supplier('官方登录', 'login', []), agent: 'codex', reason: '使用账号登录，没有可迁移的密钥' },
  ]
  const file = { provider: 'none', model: 'atlas-5' } as const
  return { suppliers, elsewhere, keys: [], file, drift: false, revision: 1 }
}
