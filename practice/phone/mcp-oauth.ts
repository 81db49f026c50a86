/*
 * Holds an authorization attempt for each profile in the phone's memory from open until it is
 * submitted or finished. open notes when the browser would be done and nudges the page at that
 * moment; submit sends the callback to the session and drops the attempt once a reply is there;
 * finish drops it without sending. Since the attempt lies in memory, a page loaded anew can ask
 * for it with pending.
 */
import { Failure } from '../../desktop/core/failure'
import type { McpOAuthBodies } from '../../src/shell/bridge'
import { route } from '../../src/shell/route'
import { callbackAddress } from '../connector/config/authorization-page'
import { type PhoneFamily, type PhoneMemory, sayInstead } from './family'

type Attempt = McpOAuthBodies['open'] & {
  /** When the person comes back from the browser, having agreed. */
  returns?: number
  delivery?: 'submitted'
}

const timeInBrowser = 3_000

const attempts = (memory: PhoneMemory) => memory.get<Record<string, Attempt | undefined>>('mcp-attempts', {})

function keep(memory: PhoneMemory, profile: string, attempt: Attempt | undefined): void {
  // An undefined attempt removes the entry, because JSON leaves such a property out.
  memory.set('mcp-attempts', { ...attempts(memory), [profile]: attempt })
}

/** The authorization of an MCP server, one for each profile. No browser opens: its trip is a few seconds' wait. */
export const mcpOAuth: PhoneFamily = ({ link, memory }) => {
  function post(id: string, { profile, session, action, body }: McpOAuthBodies['request']) {
    const path = route`/sessions/${session}/${action}`
    return link.call(id, 'requestForProfile', profile, 'POST', path, JSON.stringify(body))
  }

  function open(attempt: Attempt): void {
    const stays = memory.get('mcp-browser-stays', false)
    keep(memory, attempt.profile, { ...attempt, returns: stays ? undefined : Date.now() + timeInBrowser })
    sayInstead(link, '手机会在浏览器里打开授权页面，同意后回到这里')
    // This timer dies with the page, but returns is kept, so submit can still go by it after a
    // reload.
    if (!stays) link.page.setTimeout(() => link.page.resumeMcpOAuth?.(), timeInBrowser)
  }

  async function submit(id: string, held: Attempt | undefined): Promise<unknown> {
    // A missing attempt, one without returns and one still in the browser are refused alike.
    if (held?.returns === undefined || held.returns > Date.now())
      throw new Failure('浏览器还没有返回授权结果')
    const { profile, session, name, attempt, redirectUri = '', state = '' } = held
    // Noted before it travels: the reply may get lost, and a code serves once.
    keep(memory, profile, { ...held, delivery: 'submitted' })
    const body = { name, attempt_id: attempt, callback_url: callbackAddress(redirectUri, state) }
    const result = await post(id, { profile, session, action: 'mcp-auth-callback', body })
    // If post throws, this line isn't reached and the attempt stays, marked as submitted.
    keep(memory, profile, undefined)
    return result
  }

  return {
    calls: {
      mcpOAuth(id, action, json) {
        const body = JSON.parse(json)
        const held = attempts(memory)[body.profile]
        // A page may name an attempt that has been replaced; its submit then fails, and its finish
        // leaves the newer one alone.
        const meant = held?.attempt === body.attempt ? held : undefined
        switch (action) {
          case 'pending': {
            const { attempt, profile, session, name, delivery } = held ?? {}
            return { attempt, profile, session, name, delivery }
          }
          case 'request':
            return post(id, body)
          case 'open':
            return open(body)
          case 'submit':
            return submit(id, meant)
          case 'finish':
            return meant && keep(memory, body.profile, undefined)
        }
      },
    },
  }
}

/** For a test: the person stays in the browser, until the returned function is called. */
export function stayInBrowser(memory: PhoneMemory): () => void {
  memory.set('mcp-browser-stays', true)
  return () => {
    // 0 lies in the past, so submit accepts it, where undefined would count as not returned.
    for (const [profile, held] of Object.entries(attempts(memory)))
      keep(memory, profile, held && { ...held, returns: 0 })
  }
}
