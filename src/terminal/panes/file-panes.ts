import { serverProfile } from '../../servers/profiles'
import { listOf } from '../../shell/border'
import type { SshFileReply, SshFileRequest, SshFileRow } from '../../shell/bridge'
import { errorText, type RequestError } from '../../shell/errors'
import { toast } from '../../shell/frame/notices'
import { nativeCall } from '../../shell/transport'
import { allTerminals, isConnected, type TerminalItem } from '../terminals'

// The folders that the file workspace shows, and all that is asked of their server.

export interface SshFilePane {
  /** "." is where the login begins. */
  path: string
  /** What stands in the path field in its place. */
  typed?: string
  rows: SshFileRow[]
  more: boolean
  /** Raised by every load and reset: a late reply is known by it. */
  serial: number
  /** -Infinity for never, or stale. */
  loadedAt: number
  /** The server's connected terminals at that time. */
  connection: string
  loading: boolean
  error: string
}

const freshFor = 30_000

function emptyPane(serial = 0): SshFilePane {
  const listing = { path: '.', typed: undefined, rows: [], more: false }
  return { ...listing, serial, loadedAt: -Infinity, connection: '', loading: false, error: '' }
}

export const panes = [emptyPane(), emptyPane()] as const

export const workspace = {
  /** The profile that is browsed; empty for none. */
  host: '',
  dual: false,
  /** A change runs. */
  busy: false,
  /** Given by the view when it opens. */
  draw() {},
}

export const shownPanes = () => panes.slice(0, workspace.dual ? 2 : 1)

export function loginOf(profileId: string): string {
  const profile = serverProfile(profileId)
  return profile ? `${profile.username}@${profile.host.toLowerCase()}:${profile.port}` : profileId
}

/** The first connected terminal of each login: two profiles of one login show the same files. */
export function connectedHosts(): Map<string, TerminalItem> {
  const hosts = new Map<string, TerminalItem>()
  for (const item of allTerminals().filter(isConnected)) {
    const login = loginOf(item.profileId)
    if (!hosts.has(login)) hosts.set(login, item)
  }
  return hosts
}

function connectionKey(): string {
  const connected = allTerminals().filter(item => item.profileId === workspace.host && isConnected(item))
  return connected
    .map(({ id }) => id)
    .sort()
    .join()
}

/** Turns to a server, and reads what is missing or stale. */
export function browse(host = workspace.host): void {
  if (host !== workspace.host) for (const pane of panes) Object.assign(pane, emptyPane(pane.serial + 1))
  workspace.host = host
  workspace.draw()
  if (host) shownPanes().forEach(ensureLoaded)
}

function ensureLoaded(pane: SshFilePane): void {
  const stale = pane.connection !== connectionKey() || performance.now() - pane.loadedAt >= freshFor
  if (stale && !pane.loading) void load(pane)
}

export function request(profile: string, body: SshFileRequest): Promise<SshFileReply> {
  return nativeCall('sshFiles', profile, JSON.stringify(body))
}

/** A listing that fails leaves the rows that were there. */
export async function load(pane: SshFilePane, path = pane.path, append = false): Promise<void> {
  const serial = ++pane.serial
  const { typed } = pane
  const connection = connectionKey()
  Object.assign(pane, { loadedAt: -Infinity, loading: true, error: '' })
  workspace.draw()
  const held = append ? pane.rows : []
  const outcome: Partial<SshFilePane> = await request(workspace.host, {
    action: 'list',
    path,
    offset: held.length,
  })
    .then(reply => ({
      path: reply.path ?? path,
      typed: pane.typed === typed ? undefined : pane.typed,
      rows: [...held, ...listOf(reply.entries)],
      more: reply.more === true,
      loadedAt: performance.now(),
      connection,
    }))
    .catch(error => ({ error: errorText(error) }))
  if (pane.serial !== serial) return
  Object.assign(pane, outcome, { loading: false })
  workspace.draw()
}

/** One change at a time. One whose reply was lost may have happened: it is never repeated. */
export async function mutate(profile: string, change: Omit<SshFileRequest, 'recursive'>): Promise<void> {
  if (workspace.busy) return
  workspace.busy = true
  workspace.draw()
  try {
    await request(profile, { ...change, recursive: change.action === 'delete' })
    toast('操作完成')
  } catch (error) {
    const inDoubt = (error as RequestError).diagnostics?.exception === 'BridgeTimeout'
    throw inDoubt ? new Error('操作结果待确认，请刷新目录核对，不要重复提交') : error
  } finally {
    for (const pane of panes) pane.loadedAt = -Infinity
    workspace.busy = false
    workspace.draw()
    if (profile === workspace.host) for (const pane of shownPanes()) void load(pane)
  }
}
