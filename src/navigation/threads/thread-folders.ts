/*
 * Sorts threads into one folder per native project, for any list that brings its own row view. The
 * groups are collected in a map by project id, ordered by position and drawn as tree folders,
 * which remember their own state under the given prefix.
 */
import { html } from 'lit-html'
import { icon } from '../../shell/frame/icons'
import { repeat } from '../../shell/frame/repeat'
import type { NativeThread } from '../../shell/types'
import { treeFolder } from '../tree/tree-folder'

type NativeProject = NonNullable<NativeThread['nativeProject']>

/**
 * Stands in for a missing project. Its high position puts it behind projects with lower ones.
 */
const unassigned: NativeProject = { id: 'unassigned', name: '未分类', position: 100_001 }

/**
 * Threads in a folder for each of the agent's own projects. `keyPrefix` tells one list's folds from another's;
 * `search` is what they were found by.
 */
export function nativeProjectGroups(
  threads: NativeThread[],
  rowView: (thread: NativeThread) => unknown,
  keyPrefix: string,
  search: string,
  redraw?: () => void,
) {
  const groups = new Map<string, { project: NativeProject; rows: NativeThread[] }>()
  for (const thread of threads) {
    const project = thread.nativeProject ?? unassigned
    // The first thread of a project supplies the name and position for the whole folder.
    if (!groups.has(project.id)) groups.set(project.id, { project, rows: [] })
    groups.get(project.id)!.rows.push(thread)
  }
  // A project without a position counts as 0. Equal positions keep the order in which their first
  // threads came, because the sort is stable.
  return repeat(
    [...groups.values()].sort((one, other) => (one.project.position ?? 0) - (other.project.position ?? 0)),
    ({ project }) => project.id,
    ({ project, rows }) =>
      treeFolder({
        key: `${keyPrefix}:${project.id}`,
        search,
        name: 'native-project-group',
        headingName: 'project-title',
        heading: open => html`${icon(open ? 'folder-open' : 'folder')}<span class="cut">${project.name}</span>
          <small class="thread-count">${rows.length}</small>`,
        // Rows keep the order of the incoming list within their folder.
        body: () => repeat(rows, thread => thread.id, rowView),
        redraw,
      }),
  )
}

export const threadTitle = ({ title }: NativeThread) => title || '未命名会话'
