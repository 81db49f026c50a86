/*
 * Applies settings to a session at once, or holds them as its pending_config until nothing stands
 * in the way. saveSettings decides which; applyInTime waits out the obstacles and then calls
 * apply. The revision ties them together: a later save or a cancel replaces or clears the record,
 * and the older wait gives up. Held settings keep sendNext from starting a turn, so it is called
 * again once they are applied or cancelled.
 */
import { isHeld } from '../../../src/agent-config/effective-settings'
import { pause } from '../../../src/shell/pause'
import type { ConfigSubmitResult, PendingConfig, SettingsBody } from '../../../src/shell/types'
import { sendNext } from '../agents/work'
import { emit } from '../events'
import { type HostSession, Refusal, update, type World } from '../world'

// Settings change between turns. What is saved at another time is held, and applied when its time has come.

/** Applies settings or holds them. With "gateway" they bind the session to `body.model`, or to no gateway model. */
export function saveSettings(
  world: World,
  session: HostSession,
  body: SettingsBody,
  kind?: 'gateway',
): ConfigSubmitResult {
  const record: PendingConfig = {
    ...withEarlier(session.state.pending_config, body, kind),
    status: 'pending',
    session_id: session.state.id,
    revision: world.id('settings'),
  }
  const blocked = obstacle(session)
  // Settings that cannot work are recorded as failed right away; apply leaves the session's own
  // fields untouched in that case.
  if (!blocked && failure(record)) {
    apply(world, session, record)
    return { pendingConfig: session.state.pending_config ?? undefined }
  }
  if (!blocked && !record.kind) {
    // Compared before takeOver, which writes the new value into the state.
    const suggestionsChange = body.prompt_suggestions !== session.state.claude_prompt_suggestions
    takeOver(session, record)
    update(session, { pending_config: undefined })
    emit(world, session, 'session/configured')
    sendNext(world, session)
    return { reloadRequired: suggestionsChange && needsRestart(session) }
  }
  // A gateway save is held even when the session is idle, because it has the gateway itself to
  // wait for.
  const pendingConfig = { ...record, waitingFor: blocked ?? 'gateway-ready' }
  announce(world, session, pendingConfig)
  // Not awaited: the caller gets its deferred answer while the wait goes on.
  void applyInTime(world, session, pendingConfig)
  return { pendingConfig, deferred: true }
}

export function cancelSettings(world: World, session: HostSession, revision: string | null): void {
  const held = session.state.pending_config
  if (!isHeld(held) || held.revision !== revision) throw new Refusal(409, '待生效设置已经变化，请刷新后重试')
  if (held.status === 'applying') throw new Refusal(409, '设置正在应用，不能再取消')
  // With the record gone, stands() in applyInTime turns false and the waiting save ends without
  // effect.
  update(session, { pending_config: undefined })
  emit(world, session, 'session/configured')
  sendNext(world, session)
}

/** The agent's program runs with other prompt suggestions than those that are saved. */
export function needsRestart({ state, startedWith }: HostSession): boolean {
  return Boolean(state.claude_prompt_suggestions) !== startedWith.promptSuggestions
}

/** A save adds to the one that still waits. */
function withEarlier(earlier: PendingConfig | null | undefined, body: SettingsBody, kind?: 'gateway') {
  if (!isHeld(earlier)) return { body, kind }
  const leavesGateway = !kind && earlier.kind && !earlier.body?.model && body.model !== undefined
  // Say the earlier save leaves the gateway and this one picks model m. The kind stays 'gateway',
  // so a plain `model: m` would make takeOver bind the session to the gateway again. With model ''
  // and nativeModel m it stays off the gateway and still gets m.
  const added = leavesGateway ? { ...body, model: '', nativeModel: body.model } : body
  return { body: { ...earlier.body, ...added }, kind: kind ?? earlier.kind }
}

function obstacle({ state, run, workView }: HostSession): PendingConfig['waitingFor'] {
  // The first obstacle found is the one reported, so an open work view hides a lost connection.
  // Undefined means that settings can be applied now.
  if (workView) return 'cli-view'
  if (state.status === 'disconnected' || state.status === 'starting') return 'connection'
  return run || state.status === 'running' || state.status === 'approval' ? 'turn' : undefined
}

async function applyInTime(world: World, session: HostSession, saved: PendingConfig): Promise<void> {
  const stands = () => session.state.pending_config?.revision === saved.revision
  const waitFor = (waitingFor: PendingConfig['waitingFor']) => {
    // Spares a second announcement when the reason is still the same.
    if (session.state.pending_config?.waitingFor === waitingFor) return
    announce(world, session, { ...saved, waitingFor })
  }
  while (stands() && obstacle(session)) {
    waitFor(obstacle(session))
    // Sleeps until something calls the resolver left in `waiting`; the loop then checks both
    // conditions afresh.
    await new Promise<void>(changed => session.waiting.add(changed))
  }
  if (stands() && saved.kind) {
    waitFor('gateway-ready')
    await pause(3_000 / world.speed)
  }
  if (!stands()) return
  const record = { ...saved, waitingFor: undefined }
  announce(world, session, { ...record, status: 'applying' })
  await pause(1_200 / world.speed)
  // Cancelling is refused while the status is 'applying', but a new save is not, so the record may
  // have been replaced during the pause.
  if (stands()) apply(world, session, record)
}

function apply(world: World, session: HostSession, record: PendingConfig): void {
  const error = failure(record)
  if (error) {
    announce(world, session, { ...record, status: 'failed', error })
    return
  }
  takeOver(session, record)
  // needsRestart reads the state, so it gives the right result only after takeOver.
  announce(world, session, {
    ...record,
    status: 'applied',
    result: { reloadRequired: needsRestart(session) },
  })
  sendNext(world, session)
}

function failure({ body }: PendingConfig): string | undefined {
  const model = body?.model || body?.nativeModel
  return model?.includes('broken') ? `模型 ${model.split('/').at(-1)} 没有应答，请换一个模型` : undefined
}

function takeOver(session: HostSession, { body = {}, kind }: PendingConfig): void {
  // An empty model in a gateway save releases the session from the gateway.
  if (kind) session.gateway = Boolean(body.model)
  const fields = {
    model: kind ? body.model || body.nativeModel || '' : body.model,
    effort: body.effort,
    sandbox: body.sandbox,
    approval: body.approval,
    claude_permission_mode: body.permission_mode,
    collaboration_mode: body.mode,
    claude_prompt_suggestions: body.prompt_suggestions,
    output_style: body.output_style,
  }
  // A field that the save leaves out keeps its present value, while an empty string or false is
  // written.
  update(session, Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)))
}

/** The record stands in the session's own too: that is what the app reads with each poll. */
function announce(world: World, session: HostSession, record: PendingConfig): void {
  update(session, { pending_config: record })
  // 'applying' is sent as session/config-pending; other statuses go out under their own name.
  emit(world, session, `session/config-${record.status === 'applying' ? 'pending' : record.status}`)
}
