import { listOf, withoutNulls } from '../../shell/border'
import type { GuestRights } from '../records'
import { cancelled } from './request'

interface HeartbeatOwner {
  send(body: { control?: boolean }): Promise<Partial<GuestRights> | null>
  /** Takes the answer to the latest heartbeat. */
  apply(rights: GuestRights): void
}

/** A guest's sign of life: it keeps the seat, and brings the rights as they are now. */
export function createHeartbeat({ send, apply }: HeartbeatOwner) {
  let heartbeatGeneration = 0
  let pendingHeartbeat: Promise<void> | undefined

  async function sendHeartbeat(control?: boolean): Promise<void> {
    const generation = ++heartbeatGeneration
    const reply = await send({ control })
    if (generation !== heartbeatGeneration) throw cancelled()
    const rights = withoutNulls(reply ?? {})
    const { maxControllers = 3, capabilities = {} } = rights
    apply({
      control: rights.control === true,
      controllers: listOf(rights.controllers),
      maxControllers,
      capabilities,
    })
  }

  /** A plain one joins the one on its way. A wish for a seat, or to give it up, overtakes it. */
  function heartbeatOnce(control?: boolean): Promise<void> {
    if (control !== undefined) {
      pendingHeartbeat = undefined
      return sendHeartbeat(control)
    }
    if (pendingHeartbeat) return pendingHeartbeat
    const own = sendHeartbeat().finally(() => {
      if (pendingHeartbeat === own) pendingHeartbeat = undefined
    })
    return (pendingHeartbeat = own)
  }

  /** No answer that is on its way counts any more. */
  function dropHeartbeats(): void {
    heartbeatGeneration++
    pendingHeartbeat = undefined
  }

  return { heartbeatOnce, dropHeartbeats }
}
