import type { ConnectorOptions } from '../connector/connector'
import type { GroupSeed } from '../connector/groups/seeds'
import { startHost } from '../host'
import { type App, type AppOptions, openApp } from '../open-app'

export const gid = 'a'.repeat(32)
export const groupPath = `/agent-groups/${gid}`

/** A host with one group, in which 阿青 works with Codex in "s1" and 阿白 with Claude Code in "s2". */
export function groupHost(seed: Partial<GroupSeed> = {}, options: ConnectorOptions = {}) {
  const members = [
    { id: 's1', name: '阿青' },
    { id: 's2', name: '阿白' },
  ]
  const host = startHost({
    sessions: [
      { id: 's1', model: 'atlas-5' },
      { id: 's2', agent: 'claude' },
    ],
    groups: [{ id: gid, name: '发布小组', members, ...seed }],
    ...options,
  })
  const bodies = (call: string) =>
    host.requests.filter(request => request.call === call).map(({ body }) => body)
  return { host, group: host.world.groups.get(gid)!, bodies }
}

/** The app with that group open, once the host has answered. */
export async function openGroup(
  seed?: Partial<GroupSeed>,
  options?: ConnectorOptions,
  appOptions?: AppOptions,
) {
  const world = groupHost(seed, options)
  const app = await openApp(world.host, appOptions)
  await app.tap(`[data-id="group:${gid}"]`)
  await app.sees('成员 · ', '#group-chat-subtitle')
  return { ...world, app }
}

/** Makes the open group sync now, as a return to the front does. */
export function syncNow(app: App): void {
  app.document.dispatchEvent(new Event('visibilitychange'))
}

export const draftText = (app: App) => app.find<HTMLTextAreaElement>('#group-text').value

export async function sendToGroup(app: App, text: string): Promise<void> {
  await app.type('#group-text', text)
  await app.tap('#group-submit')
  await app.waitFor(() => !draftText(app), 'the draft to be sent')
}

/** The tool row scrolls sideways on a phone. */
export async function openTool(app: App, id: string): Promise<void> {
  const button = await app.waitFor(() => app.find(id))
  button.scrollIntoView({ inline: 'center' })
  await app.tap(button)
}

/** What the browser's own file dialog, which no test can open, gives at the next pick. */
export function willPick(app: App, file: File): void {
  const transfer = new DataTransfer()
  transfer.items.add(file)
  app.window.HTMLInputElement.prototype.click = function () {
    this.files = transfer.files
    this.dispatchEvent(new Event('change'))
  }
}
