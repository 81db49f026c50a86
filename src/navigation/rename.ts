/*
 * Asks for a new name for a project or session and writes it to the server that owns the item. On
 * the active server the host is asked first and the shared lists are changed afterwards, so a
 * failure leaves the old name standing. For another server the native call does the renaming, and
 * the optional `renamed` callback passes the name to the keeper of its lists.
 */
import { html } from 'lit-html'
import { closeModal, openPage } from '../shell/frame/dialog'
import { commandButton } from '../shell/frame/parts'
import { activeServerProfile } from '../shell/host'
import { route } from '../shell/route'
import { store } from '../shell/store'
import { changeLists } from '../shell/sync/sessions'
import { api, nativeCall } from '../shell/transport'
import type { ProjectRecord, SessionState } from '../shell/types'

export type RenameKind = 'projects' | 'sessions'

export interface RenamingServer {
  id: string
  /** The lists of another server are not this room's: whoever keeps them writes the new name. */
  renamed?(kind: RenameKind, id: string, name: string): void
}

/** Asks for the new name of a project or a session. */
export function renameSidebarItem(
  kind: RenameKind,
  item: ProjectRecord | SessionState,
  server: RenamingServer = { id: activeServerProfile },
): void {
  const page = openPage('rename', kind === 'projects' ? '重命名项目' : '重命名会话')

  async function rename(name: string): Promise<void> {
    if (server.id !== activeServerProfile) {
      await nativeCall('renameRemote', server.id, kind, item.id, name)
      server.renamed?.(kind, item.id, name)
    } else if (kind === 'projects') await renameProject(item.id, name)
    else await renameSession(item.id, name)
  }

  function submit(event: Event): void {
    event.preventDefault()
    const name = page.part('rename-name').value.trim()
    // A name of mere spaces passes the field's `required`, but is empty after the trim and sends
    // nothing. The dialog closes on success; a failure keeps it open with the typed name.
    if (name) void page.change(event, () => rename(name), closeModal)
  }

  page.draw(html`<form @submit=${submit}>
    <label class="field">名称<input id="rename-name" maxlength="100" required autocomplete="off"
      .value=${'title' in item ? item.title : item.name}></label>
    <div class="dialog-actions">
      ${commandButton({ text: '取消', click: closeModal })}
      ${commandButton({ text: '保存名称', icon: 'check', primary: true })}
    </div>
  </form>`)
  // Focus and selection need the field that `draw` has just made. With the old name selected,
  // typing replaces it.
  page.part('rename-name').focus()
  page.part('rename-name').select()
}

async function renameProject(id: string, name: string): Promise<void> {
  await api(route`/projects/${id}/rename`, { name })
  changeLists({
    projects: store.projects.filter(project => project.id === id).map(project => ({ ...project, name })),
    // Sessions carry a copy of their project's name, so it is revised along with the project.
    // Without this, places that read the name from a session would keep the old one.
    revise: session => (session.project_id === id ? { ...session, project_name: name } : session),
  })
}

async function renameSession(sid: string, title: string): Promise<void> {
  await api(route`/sessions/${sid}/rename`, { title })
  changeLists({ revise: session => (session.id === sid ? { ...session, title } : session) })
}
