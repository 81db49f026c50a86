/*
 * Presents a connector's session as a pane. Nothing is cached: `lines` reads the session's items
 * at each redraw, and a typed line goes to the connector through `take`. An attached viewer sits
 * in `session.waiting` to be redrawn, and is counted in `workView`.
 */
import type { TimelineItem } from '../../../src/shell/types'
import { take } from '../../connector/queue'
import { type HostSession, update, type World } from '../../connector/world'
import { printable } from './keys'
import type { Pane } from './screen'

const lastMessages = 20
/**
 * Counted by session, since each `agentPane` call makes a new pane: with two terminals on one
 * session, `workView` stays true until both let go.
 */
const viewers = new WeakMap<HostSession, number>()

/** An agent's own command line: the last messages of its session. A typed line becomes the next one. */
export function agentPane(world: World, session: HostSession): Pane {
  function count(change: number): void {
    viewers.set(session, (viewers.get(session) ?? 0) + change)
    session.workView = Boolean(viewers.get(session))
    update(session)
  }

  return {
    title: session.state.title ?? session.state.id,
    lines: () => [...session.items.values()].filter(isMessage).slice(-lastMessages).flatMap(linesOf),
    prompt: () => '› ',
    enter(text) {
      const closed = session.state.status === 'archived' || session.state.status === 'deleting'
      if (text.trim() && !closed) take(world, session, world.id('message'), { text, images: [] })
    },
    attach({ redraw }) {
      const follow = () => {
        session.waiting.add(follow)
        redraw()
      }
      count(1)
      session.waiting.add(follow)
      return () => {
        // Off the list first, so that the update in `count` can't redraw a viewer that has left.
        session.waiting.delete(follow)
        count(-1)
      }
    },
  }
}

const isMessage = ({ type }: TimelineItem) => type === 'userMessage' || type === 'agentMessage'

function linesOf({ type, text, content = [] }: TimelineItem): string[] {
  const words = text ?? content.map(part => part.text ?? '').join('\n')
  return printable(`${type === 'userMessage' ? '›' : '•'} ${words}\n`).split('\n')
}
