import { route } from '../shell/route'
import { api } from '../shell/transport'
import type { ConfigSubmitResult, PendingConfig, SettingsBody } from '../shell/types'

/** Whether a Codex session runs on a model of the gateway, and on which. */
export interface GatewayBinding {
  enabled: boolean
  model: string
}

/** The binding as the user has saved it last: a choice that the host still holds counts already. */
export async function readBinding(sid: string, pending?: PendingConfig): Promise<GatewayBinding> {
  const { enabled, model = '' } = await api<Partial<GatewayBinding>>(route`/sessions/${sid}/model-gateway`)
  if (pending?.kind !== 'gateway' || pending.status === 'applied') return { enabled: enabled === true, model }
  return { enabled: Boolean(pending.body?.model), model: pending.body?.model ?? '' }
}

/** A choice that changes the binding is saved with `saveBinding`, any other with the session's other settings. */
export function changesBinding(saved: GatewayBinding, chosen: GatewayBinding): boolean {
  return chosen.enabled !== saved.enabled || (chosen.enabled && chosen.model !== saved.model)
}

/** Binds a session to the gateway's model, or back to one of its own. Other settings may go along. */
export function saveBinding(sid: string, { enabled, model }: GatewayBinding, settings: SettingsBody = {}) {
  const body = { ...settings, ...(enabled ? { model } : { model: '', nativeModel: model }) }
  return api<ConfigSubmitResult & { model?: string }>(route`/sessions/${sid}/model-gateway`, body, 'PUT')
}
