/*
 * Answers the routes that edit suppliers and that switch Codex's configuration file to the gateway
 * and back. Two revisions guard them: a supplier's own for editing or deleting it, and the
 * gateway's for using, restoring and importing. Saving or deleting a supplier raises the gateway's
 * revision too, so a page loaded earlier has to be read again first. The checks come before the
 * writes in each handler, so a refusal leaves the state as it was.
 */
import type { GatewayConfiguration, GatewayImportList } from '../../../src/gateway/gateway-host'
import { type Answers, Refusal } from '../world'
import { checkListed, checkRevision, supplierOf } from './catalogue'
import { configPath, newSupplier, supplierId } from './suppliers'

const evidence = {
  vantle: '配置中的 model_provider 指向本机的 Vantle Gateway',
  ccswitch: '配置中的供应商由 CC Switch 写入',
  none: '配置中没有 model_provider，Codex 使用自己的供应商',
}

export const configurationAnswers: Answers = {
  'GET /host/model-gateway/configuration': ({ gateway }): GatewayConfiguration => ({
    status: {
      ...gateway.file,
      hasBackup: Boolean(gateway.backup),
      drift: gateway.drift,
      restoreConflictSupported: true,
      evidence: evidence[gateway.file.provider],
      configPath,
      revision: String(gateway.revision),
    },
    suppliers: gateway.suppliers.map(
      ({ id, name, protocol, key, model, endpoint, modelsEndpoint, revision }) => {
        // The key itself stays out of the reply; the caller learns only whether there is one.
        return {
          id,
          name,
          protocol,
          hasKey: key !== '',
          model,
          endpoint,
          modelsEndpoint,
          revision: String(revision),
        }
      },
    ),
  }),

  'POST /host/model-gateway/configuration/save': (world, { body }) => {
    const { gateway } = world
    const { name, protocol, endpoint, model, modelsEndpoint } = body
    // A new supplier stays outside the list until the checks have passed. Its number comes from
    // the gateway's revision, 101 at revision 1, which is clear of the low numbers used by
    // `madeUpGateway`; each save raises the revision, so the next one gets another number.
    const supplier = body.id
      ? supplierOf(world, body.id)
      : newSupplier(supplierId(100 + gateway.revision), {})
    if (body.id) checkRevision(supplier.revision, body.revision)
    // An empty key keeps the stored one. A new supplier has none stored, so it must bring its own.
    const key = body.key || supplier.key
    if (!key) throw new Refusal(400, '请填写此供应商的 API 密钥')
    Object.assign(supplier, { name, protocol, endpoint, model, modelsEndpoint, key })
    // A new supplier starts at 1 and is therefore first listed with revision 2.
    supplier.revision++
    // Puts the default model into the catalogue, so that `checkListed` accepts it.
    if (model && !supplier.models.has(model)) supplier.models.set(model, { custom: true })
    if (!body.id) gateway.suppliers.unshift(supplier)
    gateway.revision++
    return { message: '供应商已保存' }
  },

  'POST /host/model-gateway/configuration/delete': (world, { body }) => {
    const { gateway } = world
    const supplier = supplierOf(world, body.id)
    checkRevision(supplier.revision, body.revision)
    // The slash is part of the prefix, so the id has to match in full.
    const uses = (model?: string) => model?.startsWith(`${supplier.id}/`)
    if (uses(gateway.file.model)) throw new Refusal(409, '原生配置的默认模型来自此供应商，请先更换或还原配置')
    // Only sessions that use the gateway count; the model of another session doesn't hold the
    // supplier back.
    const user = [...world.sessions.values()].find(session => session.gateway && uses(session.state.model))
    if (user) throw new Refusal(409, `会话“${user.state.title}”正在使用此供应商，请先更换它的模型`)
    gateway.suppliers = gateway.suppliers.filter(other => other !== supplier)
    gateway.revision++
    return {
      message: '供应商已删除',
      recoveryBackup: `/home/deploy/.local/share/vantle-agent/backups/${supplier.id}.json`,
    }
  },

  'POST /host/model-gateway/configuration/use': (world, { body }) => {
    const { gateway } = world
    checkRevision(gateway.revision, body.revision)
    if (gateway.drift) throw new Refusal(409, '配置有外部修改，请先还原后再使用')
    checkListed(world, body.model)
    // Only the first use fills the backup. Changing from one gateway model to another keeps the
    // original file there, not the gateway's own.
    gateway.backup ??= gateway.file
    gateway.file = { provider: 'vantle', model: body.model }
    gateway.revision++
    return { message: '已备份原配置，Codex 现在使用 Vantle Gateway' }
  },

  'POST /host/model-gateway/configuration/restore': ({ gateway }, { body }) => {
    checkRevision(gateway.revision, body.revision)
    // Taken out before the reset below, because the message still depends on the old `drift`.
    const { backup, drift } = gateway
    if (!backup) throw new Refusal(409, '没有可还原的备份')
    if (drift && body.confirm_external_changes !== true)
      throw new Refusal(409, '配置有外部修改，需要再次确认')
    Object.assign(gateway, { file: backup, backup: undefined, drift: false, revision: gateway.revision + 1 })
    return { message: drift ? '已另存当前配置，并还原覆盖前的配置' : '已还原覆盖前的配置' }
  },

  'GET /host/model-gateway/import': ({ gateway }): GatewayImportList => ({
    items: gateway.elsewhere.map(({ id, name, agent, model, reason }) => {
      // `reason` says why an entry can't be copied, and its absence is what makes the entry
      // supported.
      return { id, name, agent, model, reason, supported: !reason }
    }),
    note: '练习：这些供应商是虚构的。',
    revision: String(gateway.revision),
  }),

  'POST /host/model-gateway/configuration/import': ({ gateway }, { body }) => {
    checkRevision(gateway.revision, body.revision)
    // Entries with a reason are dropped here, so they don't count as skipped.
    const wanted = gateway.elsewhere.filter(({ id, reason }) => body.ids.includes(id) && !reason)
    // The endpoint decides whether a supplier is already known, not its id. Of the made-up ones,
    // choosing 云岭 and 北辰 copies 1 and skips 1, since the endpoint of 北辰 is in the list from the
    // start.
    const fresh = wanted.filter(
      ({ endpoint }) => !gateway.suppliers.some(known => known.endpoint === endpoint),
    )
    // Cloned, maps and sets included; otherwise an edit to the copy would also change the entry in
    // `elsewhere`.
    gateway.suppliers.unshift(...structuredClone(fresh))
    gateway.revision++
    const skipped = wanted.length - fresh.length
    return { message: `已迁移 ${fresh.length} 个供应商${skipped ? `，跳过 ${skipped} 个已有来源` : ''}` }
  },
}
