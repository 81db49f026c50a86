import type { SessionSeed } from '../connector'
import { take } from '../queue'
import { addSession, update, type World } from '../world'
import { writePast } from './past'

/** The few sessions that a test is about. Those that run have no script: they run until somebody ends the turn. */
export function smallWorld(world: World, seeds: SessionSeed[]): void {
  if (!world.projects.length) world.projects = [{ id: 'p1', name: 'acme-web', path: '/srv/apps/acme-web' }]
  for (const {
    items = [],
    requests = [],
    queue = [],
    nativeHistory = false,
    quirks = {},
    ...fields
  } of seeds) {
    const session = addSession(world, fields)
    const status = fields.status ?? (requests.length ? 'approval' : 'idle')
    const running = status === 'running' || status === 'approval'
    if (items.length || running) writePast(world, session, items, { running })
    Object.assign(session, { requests, nativeHistory, quirks })
    for (const text of queue) take(world, session, world.id('message'), { text, images: [] })
    update(session, { ...fields, status })
  }
}
