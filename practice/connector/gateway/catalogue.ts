/*
 * Answers the gateway's catalogue routes from the state held in `world.gateway`. Outside its
 * supplier a model is known as `<supplier id>/<upstream name>`: `gatewayModels` builds that form
 * and `nameOf` takes it apart again. Handlers find the supplier before they change anything, then
 * alter it in place, so the next listing shows the result. Refresh and probe only wait and then
 * read the supplier's own fields; they send nothing out. The lookup and the two checks at the top
 * are shared with the configuration routes.
 */
import type { GatewayCatalog, GatewayModel } from '../../../src/gateway/gateway-host'
import { pause } from '../../../src/shell/pause'
import { saveSettings } from '../config/held-settings'
import { type Answers, Refusal, sessionOf, type World } from '../world'
import type { Supplier } from './suppliers'

export function supplierOf(world: World, id: string | undefined): Supplier {
  const supplier = world.gateway.suppliers.find(row => row.id === id)
  if (!supplier) throw new Refusal(404, '供应商不存在，请重新检测')
  return supplier
}

export function checkRevision(held: number | undefined, sent: unknown): void {
  // Revisions travel as strings, so a held 3 matches '3' but not the number 3. While nothing is
  // held, the caller has to send null; leaving the field out is refused too.
  if ((held === undefined ? null : String(held)) !== sent)
    throw new Refusal(409, '配置已被其他设备修改，请重新检测后再试')
}

export function checkListed(world: World, id: string): void {
  // Compares whole catalogue ids, so a bare upstream name is refused.
  if (!gatewayModels(world).some(model => model.id === id))
    throw new Refusal(400, '模型不在聚合目录中，请重新选择')
}

function gatewayModels(world: World): GatewayModel[] {
  // The marks of a model, `custom` and `probe`, are spread onto its row, so whatever is stored in
  // the map shows up in the listing.
  return world.gateway.suppliers.flatMap(({ id, name, protocol, models }) =>
    [...models].map(([upstreamModel, marks]) => ({
      id: `${id}/${upstreamModel}`,
      displayName: `${upstreamModel} · ${name}`,
      sourceId: id,
      sourceName: name,
      upstreamModel,
      hostedWebSearch: protocol === 'responses',
      ...marks,
    })),
  )
}

/** The upstream name of a supplier's model. */
function nameOf(supplier: Supplier, id: unknown): string {
  // Cut by length, not split at a slash, because upstream names may hold slashes themselves: after
  // a 24-character id the name starts at 25, and `<id>/team/finetune-v2` gives `team/finetune-v2`.
  const name = String(id).slice(supplier.id.length + 1)
  if (!String(id).startsWith(supplier.id) || !supplier.models.has(name))
    throw new Refusal(404, '目录中没有这个模型')
  return name
}

function addModel(supplier: Supplier, typed: unknown) {
  // A missing name becomes '' and then fails the pattern, which wants at least one character.
  const name = String(typed ?? '').trim()
  if (!/^[\w./:-]{1,160}$/.test(name)) throw new Refusal(400, '模型名称只能包含字母、数字和 . / : _ -')
  // Read before the map is touched, as it also picks the message. A known model keeps its marks,
  // so typing the name of a listed upstream model doesn't turn it into a custom one.
  const known = supplier.models.has(name)
  if (!known) supplier.models.set(name, { custom: true })
  // Typing a deleted name again lifts the deletion, for later refreshes as well.
  supplier.removed.delete(name)
  const message = known ? '目录中已有这个模型' : '模型已保存到目录，尚未验证可用性'
  return { model: `${supplier.id}/${name}`, upstreamModel: name, message }
}

export const catalogueAnswers: Answers = {
  'GET /host/model-gateway': (world): GatewayCatalog => ({
    baseUrl: 'http://127.0.0.1:18870/v1',
    keys: world.gateway.keys,
    sources: world.gateway.suppliers.map(({ id, name, protocol, models, updated, search }) => ({
      id,
      name,
      protocol,
      modelCount: models.size,
      updated,
      searchRoute: search && { search_model: search.model, revision: String(search.revision) },
    })),
    data: gatewayModels(world),
    nativeSearchRouting: true,
  }),

  'POST /host/model-gateway/sources/:id/refresh': async (world, { params }) => {
    // Scaled by the world's speed: at speed 10 the wait is 150 ms.
    await pause(1_500 / world.speed)
    const supplier = supplierOf(world, params.id)
    if (!supplier.key) throw new Refusal(400, '此供应商缺少密钥，请先编辑并保存密钥')
    // Thrown before the catalogue or its time is touched, so the old list stands.
    if (supplier.trouble === 'refresh-fails') throw new Refusal(502, '供应商没有应答，已保留原有模型目录')
    // Merges instead of replacing: models already listed keep their probe results, and custom ones
    // stay although the supplier doesn't list them.
    for (const name of supplier.upstream) {
      if (!supplier.removed.has(name) && !supplier.models.has(name)) supplier.models.set(name, {})
    }
    supplier.updated = Math.floor(world.now() / 1_000)
    return supplier.trouble === 'refresh-warns'
      ? { warning: '供应商只返回了部分模型，其余沿用上次的目录' }
      : {}
  },

  'PUT /host/model-gateway/sources/:id/search': (world, { params, body }) => {
    const supplier = supplierOf(world, params.id)
    // The first setting must come with revision null and is stored as revision 1; the next one
    // must then send '1'.
    checkRevision(supplier.search?.revision, body.revision)
    // An empty model skips the check, so a route can be cleared. The revision still goes up.
    if (body.model) checkListed(world, body.model)
    supplier.search = { model: body.model, revision: (supplier.search?.revision ?? 0) + 1 }
    return {}
  },

  'POST /host/model-gateway/sources/:id/models': (world, { params, body }) =>
    addModel(supplierOf(world, params.id), body.model),

  'POST /host/model-gateway/sources/:id/models/edit': (world, { params, body }) => {
    const supplier = supplierOf(world, params.id)
    const previous = nameOf(supplier, body.previous)
    if (!supplier.models.get(previous)?.custom) throw new Refusal(400, '只能修改自定义模型')
    // Adds the new name before the old one is dropped: if the name is refused, the previous model
    // is still there.
    const change = addModel(supplier, body.model)
    // When the name is unchanged, `addModel` has found it in the map, and deleting it here would
    // lose the model.
    if (change.upstreamModel !== previous) supplier.models.delete(previous)
    return { ...change, message: '自定义模型已修改' }
  },

  'POST /host/model-gateway/sources/:id/models/delete': (world, { params, body }) => {
    const supplier = supplierOf(world, params.id)
    const name = nameOf(supplier, body.model)
    supplier.models.delete(name)
    // Without this note the next refresh would bring the name back from `upstream`.
    supplier.removed.add(name)
    return { message: '模型已从目录移除' }
  },

  'POST /host/model-gateway/sources/:id/probe': async (world, { params, body }) => {
    await pause(1_200 / world.speed)
    // Looked up after the wait, so a supplier or model deleted in the meantime is refused.
    const supplier = supplierOf(world, params.id)
    const name = nameOf(supplier, body.model)
    const ok = Boolean(supplier.key) && supplier.trouble !== 'probe-fails'
    const probe = {
      ok,
      message: ok ? '练习：模型已应答，没有发出真实请求' : '练习：供应商拒绝了请求，请检查密钥和额度',
    }
    // Replaces the earlier result and keeps `custom`. A failed probe is a normal answer and is
    // stored like a good one.
    supplier.models.set(name, { ...supplier.models.get(name), probe })
    return probe
  },

  'POST /host/model-gateway/keys': (world, { body }) => {
    const id = world.id('key')
    world.gateway.keys.unshift({ id, label: body.label })
    // The key is given out in this reply alone: the list keeps just its id and label.
    return { id, key: world.id('practice-gateway-key') }
  },

  'DELETE /host/model-gateway/keys/:id': ({ gateway }, { params }) => {
    // An unknown id changes nothing and gets the same answer, so a repeated delete succeeds.
    gateway.keys = gateway.keys.filter(({ id }) => id !== params.id)
    return {}
  },

  'GET /sessions/:sid/model-gateway': (world, { params }) => {
    const { gateway, state } = sessionOf(world, params.sid)
    return { enabled: gateway, model: gateway ? state.model : '' }
  },

  'PUT /sessions/:sid/model-gateway': (world, { params, body }) => {
    const session = sessionOf(world, params.sid)
    if (session.state.agent === 'claude') throw new Refusal(400, '只有 Codex 会话可以使用模型聚合')
    // Without a model there is nothing to look up, and the reply names `nativeModel` instead.
    if (body.model) checkListed(world, body.model)
    return { ...saveSettings(world, session, body, 'gateway'), model: body.model || body.nativeModel }
  },
}
