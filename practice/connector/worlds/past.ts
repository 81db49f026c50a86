import type { TimelineItem } from '../../../src/shell/types'
import { emit, sessionTime, spendTokens } from '../events'
import type { HostSession, World } from '../world'

export type PastItem = Partial<TimelineItem>

/** Seconds from one item to the next. */
const pace = 15

interface Past {
  /** The last item is so many seconds old. */
  ago?: number
  /** The last turn still runs. */
  running?: boolean
}

/** Writes a conversation that has already taken place. Each message of the user begins a turn. */
export function writePast(world: World, session: HostSession, items: PastItem[], past: Past = {}): void {
  const { ago = 0, running = false } = past
  const sid = session.state.id
  let turnId = ''
  let begun = 0
  session.ago = ago + items.length * pace

  const begin = (number: number) => {
    turnId = `${sid}-turn-${number}`
    begun = sessionTime(world, session)
    emit(world, session, 'turn/started', { turn: { id: turnId, startedAt: begun } })
  }
  const end = () => {
    if (!turnId) return
    const completedAt = sessionTime(world, session)
    emit(world, session, 'turn/completed', {
      turn: { id: turnId, status: 'completed', startedAt: begun, completedAt },
    })
  }

  for (const [index, { text, ...fields }] of items.entries()) {
    const asks = fields.type === 'userMessage'
    if (asks) end()
    if (asks || !turnId) begin(index + 1)
    const words = asks ? { content: [{ type: 'text', text }, ...(fields.content ?? [])] } : { text }
    const item = { id: `${sid}-${index + 1}`, type: 'agentMessage', ...fields, ...words }
    emit(world, session, 'item/completed', { item, turnId: fields.turnId ?? turnId })
    if (item.type === 'agentMessage') spendTokens(world, session, 2_400)
    session.ago -= pace
  }
  if (running && !turnId) begin(1)
  if (!running) end()
  session.ago = 0
}
