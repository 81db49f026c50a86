import { listOf } from '../shell/border'
import type { Method } from '../shell/bridge'
import { activeServerProfile } from '../shell/host'
import { route } from '../shell/route'
import { unlessMade } from '../shell/sync/repeatable'
import { api, nativeCall } from '../shell/transport'

// The model gateway of a server: one virtual supplier in front of several real ones. Their keys stay there.

export type GatewayProtocol = 'responses' | 'chat_completions' | 'anthropic'

export interface GatewayCatalog {
  baseUrl?: string
  keys: GatewayAccessKey[]
  sources: GatewaySource[]
  data: GatewayModel[]
  /** A supplier can search through another one. */
  nativeSearchRouting?: boolean
}

export interface GatewayAccessKey {
  id: string
  label: string
}

/** A supplier as the catalogue sees it. */
export interface GatewaySource {
  id: string
  name: string
  protocol: GatewayProtocol
  modelCount?: number
  /** Unix seconds. */
  updated?: number
  searchRoute?: { search_model?: string; revision?: string }
}

export interface GatewayModel {
  /** "<source id>/<upstream name>". */
  id: string
  displayName?: string
  sourceId?: string
  sourceName?: string
  upstreamModel?: string
  /** Added by hand. */
  custom?: boolean
  hostedWebSearch?: boolean
  probe?: GatewayProbeResult
}

export interface GatewayProbeResult {
  ok: boolean
  message?: string
}

export interface GatewayModelChange {
  model: string
  upstreamModel?: string
  message?: string
}

/** What Codex's own configuration file on the server says. */
export interface GatewayConfigStatus {
  provider?: string
  model?: string
  hasBackup?: boolean
  /** Somebody else has changed the file since the gateway wrote it. */
  drift?: boolean
  restoreConflictSupported?: boolean
  evidence?: string
  configPath?: string
  revision?: string
}

export interface GatewaySupplier {
  id: string
  name: string
  protocol: GatewayProtocol
  hasKey?: boolean
  model?: string
  endpoint?: string
  modelsEndpoint?: string
  revision?: string
}

export interface GatewayConfiguration {
  status: GatewayConfigStatus
  suppliers: GatewaySupplier[]
}

export interface GatewayImportList {
  items: { id: string; name: string; agent?: string; supported?: boolean; model?: string; reason?: string }[]
  note?: string
  revision?: string
}

/** Asks the gateway of any saved server; without the native part's help only that of the page's own. */
export async function gatewayRequest<T>(
  profile: string,
  path: string,
  body?: unknown,
  method: Method = body === undefined ? 'GET' : 'POST',
): Promise<T> {
  if (globalThis.Native?.modelGateway) {
    return ((await nativeCall('modelGateway', profile, method, path, JSON.stringify(body ?? {}))) ?? {}) as T
  }
  if (profile !== activeServerProfile) throw new Error('请先连接此服务器')
  return api(path, body, method)
}

const gateway = '/host/model-gateway'
const named = <T extends { id: string; name: string }>(rows?: T[]) =>
  withIds(rows).map(row => ({ ...row, name: row.name ?? row.id }))
const withIds = <T extends { id: string }>(rows?: T[]) =>
  listOf(rows).filter(row => typeof row.id === 'string')

export async function readCatalog(profile = activeServerProfile): Promise<GatewayCatalog> {
  const reply = await gatewayRequest<Partial<GatewayCatalog>>(profile, gateway)
  return { ...reply, keys: withIds(reply.keys), sources: named(reply.sources), data: withIds(reply.data) }
}

/** The supplier of a model: the one that it names, else the one that its id begins with. */
export function sourceOf(model: GatewayModel, sources: GatewaySource[]): string | undefined {
  return model.sourceId || sources.find(({ id }) => model.id.startsWith(`${id}/`))?.id
}

export async function readConfiguration(profile: string): Promise<GatewayConfiguration> {
  const reply = await gatewayRequest<Partial<GatewayConfiguration>>(profile, `${gateway}/configuration`)
  return { status: reply.status ?? {}, suppliers: named(reply.suppliers) }
}

export async function readImportList(profile: string): Promise<GatewayImportList> {
  const reply = await gatewayRequest<Partial<GatewayImportList>>(profile, `${gateway}/import`)
  return { ...reply, items: named(reply.items) }
}

/** Gives the host's words on what it has done. */
export async function changeConfiguration(
  profile: string,
  action: 'save' | 'delete' | 'import' | 'use' | 'restore',
  body: object,
): Promise<string> {
  type Reply = { message?: string; recoveryBackup?: string }
  const path = `${gateway}/configuration/${action}`
  const { message = '', recoveryBackup } = await gatewayRequest<Reply>(profile, path, body)
  return recoveryBackup ? `${message}，备份路径：${recoveryBackup}` : message
}

const sourcePath = (source: string) => gateway + route`/sources/${source}`

/** Lets the host read a supplier's models anew. */
export function refreshSource(profile: string, source: string): Promise<{ warning?: string }> {
  return gatewayRequest(profile, `${sourcePath(source)}/refresh`, {})
}

/** An empty model lets the search follow the chat's supplier. */
export function saveSearchRoute(profile: string, source: string, model: string, revision?: string) {
  return gatewayRequest(profile, `${sourcePath(source)}/search`, { model, revision: revision ?? null }, 'PUT')
}

/** Safe to repeat: a name that the supplier has already gives that model. */
export function addModel(profile: string, source: string, name: string): Promise<GatewayModelChange> {
  return changeModel(profile, `${sourcePath(source)}/models`, { model: name })
}

export function editModel(profile: string, source: string, id: string, name: string) {
  const request = changeModel(profile, `${sourcePath(source)}/models/edit`, { previous: id, model: name })
  return unlessMade(request, async () => {
    const { data, sources } = await readCatalog(profile)
    const renamed = data.find(row => row.upstreamModel === name && sourceOf(row, sources) === source)
    if (!renamed || data.some(row => row.id === id && row !== renamed)) return undefined
    return { model: renamed.id, upstreamModel: name, message: '自定义模型已修改' }
  })
}

async function changeModel(profile: string, path: string, body: object): Promise<GatewayModelChange> {
  const change = await gatewayRequest<GatewayModelChange>(profile, path, body)
  // An empty id would be saved as "no gateway model".
  if (!change.model) throw new Error('未收到模型的保存结果，请重试')
  return change
}

export function deleteModel(profile: string, source: string, id: string): Promise<{ message?: string }> {
  const path = `${sourcePath(source)}/models/delete`
  return unlessMade(gatewayRequest<{ message?: string }>(profile, path, { model: id }), async () => {
    const { data } = await readCatalog(profile)
    return data.some(row => row.id === id) ? undefined : { message: '模型已从目录移除' }
  })
}

/** Sends the model one small real request, which costs money. */
export function probeModel(profile: string, source: string, id: string): Promise<GatewayProbeResult> {
  return gatewayRequest(profile, `${sourcePath(source)}/probe`, { model: id })
}

/** The key's text comes this once. */
export function createAccessKey(profile: string, label: string): Promise<{ id: string; key: string }> {
  return gatewayRequest(profile, `${gateway}/keys`, { label })
}

export function revokeAccessKey(profile: string, id: string) {
  return gatewayRequest(profile, gateway + route`/keys/${id}`, undefined, 'DELETE')
}
