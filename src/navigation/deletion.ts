/*
 * Asks before a project or session is deleted, has the host delete it, and then removes its traces
 * from the device. Both questions share `confirmDelete`, which runs the `remove` it was given and
 * afterwards what should follow on screen. `askToDelete` finds out which sessions have gone, even
 * if an earlier reply was lost, and `removeFromDevice` works from those ids. The device is touched
 * only after the host has confirmed, or its lists no longer show the record.
 */
import './dialogs.css'
import { html, nothing } from 'lit-html'
import { closeModal, openPage } from '../shell/frame/dialog'
import { icon } from '../shell/frame/icons'
import { toast } from '../shell/frame/notices'
import { commandButton } from '../shell/frame/parts'
import { isSessionInView } from '../shell/frame/views'
import { hooks } from '../shell/hooks'
import { activeServerProfile, writePreference } from '../shell/host'
import { openSession } from '../shell/open-session'
import { route } from '../shell/route'
import { store } from '../shell/store'
import { forgetSessions } from '../shell/sync/forget'
import { changeLists, closeSession, codexSideChat, refreshSessions } from '../shell/sync/sessions'
import { api, failureStatus } from '../shell/transport'
import type { ProjectRecord, SessionState } from '../shell/types'
import { dropFavorites } from './favorites'

interface Question {
  title: string
  name: string
  path?: string
  goes: string
  stays: string
  /**
   * If this rejects, for instance because the host reports a project in use, the question stays
   * open with the error and can be confirmed again.
   */
  remove(): Promise<void>
}

/** `back` opens the page that the question came from. */
export function confirmDeleteProject(project: ProjectRecord, back: () => void): void {
  // Noted while the lists still have the project's sessions. After a lost reply the refreshed
  // lists no longer name them, and `askToDelete` needs these ids to tell what has gone.
  const members = store.sessions.filter(session => session.project_id === project.id).map(({ id }) => id)
  confirmDelete(
    {
      title: '删除项目',
      name: project.name,
      path: project.path,
      goes: '将删除此项目的全部会话记录、附件和排队消息，并停止对应任务与 tmux。',
      stays: '服务器上的项目文件会保留。',
      remove: () => deleteProject(project.id, members),
    },
    back,
  )
}

/** `after` is what follows the deletion on screen. */
export function confirmDeleteSession(session: SessionState, back: () => void, after?: () => void): void {
  const words = codexSideChat(session)
    ? {
        title: '删除侧边对话',
        goes: '将停止此临时对话并清空对话数据、附件和排队消息。',
        stays: '主会话和项目文件会保留。',
      }
    : {
        title: '删除会话',
        goes: '将删除会话记录、附件和排队消息，并停止对应任务与 tmux。',
        stays: '独立分支和项目文件会保留。',
      }
  confirmDelete({ ...words, name: session.title, remove: () => deleteSession(session) }, back, after)
}

/**
 * An `after` passed on as undefined also falls back to closing the dialog.
 */
function confirmDelete(question: Question, back: () => void, after = closeModal): void {
  const { title, name, path, goes, stays, remove } = question
  const page = openPage('confirm-delete', title)
  const confirm = (event: Event) => page.change(event, remove, () => after())
  page.draw(html`
    <div class="facts"><b>${name}</b>${path ? html`<span class="mono">${path}</span>` : nothing}</div>
    <ul class="outcome">
      <li class="bad">${icon('minus')}${goes}</li>
      <li>${icon('check')}${stays}</li>
    </ul>
    <div class="dialog-actions">
      ${commandButton({ text: '取消', click: () => back() })}
      ${commandButton({ text: '确认删除', icon: 'trash-2', danger: true, primary: true, click: confirm })}
    </div>`)
}

async function deleteProject(id: string, members: string[]): Promise<void> {
  const gone = await askToDelete('projects', id, members)
  removeFromDevice(gone ?? [], [id])
  // Runs after the lists have changed, so the selection moves to the first remaining project, or
  // to none if the list is empty.
  if (store.selectedProject === id) {
    store.selectedProject = store.projects[0]?.id ?? ''
    writePreference('project', store.selectedProject)
  }
  toast('项目已删除，项目文件已保留')
}

async function deleteSession(session: SessionState): Promise<void> {
  // If the host names no sessions, the one that was asked for has gone all the same.
  const gone = (await askToDelete('sessions', session.id, [session.id])) ?? [session.id]
  // Has to be read before `removeFromDevice`, which closes the current session.
  const wasInView = store.current?.id === session.id && isSessionInView()
  removeFromDevice(gone)
  // Looked up after the removal, so that a parent deleted along with its side chat is not opened.
  const parent = store.sessions.find(({ id }) => id === session.parent_id)
  if (wasInView && codexSideChat(session) && parent) void openSession(parent.id)
  toast('会话已删除')
}

/** Gives the ids of all sessions that have gone, if the host names them. `known` are those that the device has. */
async function askToDelete(kind: 'projects' | 'sessions', id: string, known: string[]) {
  try {
    const reply = await api<{ deletedSessions?: string[] } | undefined>(route`/${kind}/${id}`, {}, 'DELETE')
    // Undefined means that the host did not say, whereas an empty list says that no session went.
    // The callers' `??` replaces only the former.
    return Array.isArray(reply?.deletedSessions) ? reply.deletedSessions : undefined
  } catch (error) {
    // Other failures tell nothing about whether the record is gone, so the user gets to see them.
    if (failureStatus(error) !== 404) throw error
    // An earlier try may have worked and lost its reply. Or the connector is too old: the lists tell which.
    await refreshSessions()
    // Still listed after a refresh, the record was not deleted, and the first error stands.
    if (store[kind].some(record => record.id === id)) throw error
    // If `a` and `b` were known and the refreshed lists have only `b`, this gives `a`.
    return known.filter(sid => !store.sessions.some(session => session.id === sid))
  }
}

function removeFromDevice(removedSessions: string[], removedProjects: string[] = []): void {
  // The open conversation is closed before its data is forgotten, so that the page does not go on
  // showing a session that is being cleared.
  if (store.current && removedSessions.includes(store.current.id)) closeSession()
  forgetSessions(removedSessions)
  dropFavorites(removedSessions)
  // The phone takes back its notifications of a conversation that has been read to its end.
  for (const sid of removedSessions) {
    // Without the native app there is no `Native`, and the call is skipped.
    globalThis.Native?.conversationRead?.(activeServerProfile, sid, Number.MAX_SAFE_INTEGER)
  }
  hooks.removeDeletedSessionTerminals?.(removedSessions)
  changeLists({ removedSessions, removedProjects })
}
