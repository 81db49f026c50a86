/*
 * Opens the menu of a project, which archives or restores it, or leads on to the confirmation of
 * its deletion. Archiving waits for the host and then changes the local lists, so a refused
 * request leaves them as they were.
 */
import { html } from 'lit-html'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { toast } from '../../shell/frame/notices'
import { readText } from '../../shell/host'
import { route } from '../../shell/route'
import { store } from '../../shell/store'
import { changeLists } from '../../shell/sync/sessions'
import { api } from '../../shell/transport'
import type { ProjectRecord } from '../../shell/types'
import { confirmDeleteProject } from '../deletion'
import { drawMenu, type MenuEntry } from '../menu'

export function projectMenu(project: ProjectRecord): void {
  const page = openPage('project-menu', project.name)
  const archives = !project.archived
  const entries: MenuEntry[] = [
    {
      id: 'project-archive',
      icon: 'archive',
      text: archives ? '归档项目' : '恢复项目',
      busyText: archives ? '归档中…' : '恢复中…',
      async choose() {
        await setArchived(project.id, archives)
        // If the page went away during the request, another dialog may be open by now and must not
        // be closed.
        if (!page.signal.aborted) closeModal()
        toast(archives ? '项目已归档' : '项目已恢复')
      },
    },
    {
      id: 'project-delete',
      icon: 'trash-2',
      text: '删除项目',
      danger: true,
      choose: () => confirmDeleteProject(project, () => projectMenu(project)),
    },
  ]
  drawMenu(page, entries, html`<div class="menu-notes"><p class="note mono">${project.path}</p></div>`)
}

async function setArchived(id: string, archived: boolean): Promise<void> {
  await api(route`/projects/${id}/${archived ? 'archive' : 'restore'}`, {})
  const project = store.projects.find(project => project.id === id)
  // An archived project stays listed only while the setting shows archived ones. A project that
  // the store no longer holds has no record to revise, so its id is removed instead.
  if (!project || (archived && readText('showArchived') !== 'true')) changeLists({ removedProjects: [id] })
  else changeLists({ projects: [{ ...project, archived: archived ? 1 : 0 }] })
}
