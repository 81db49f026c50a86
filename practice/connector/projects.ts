/*
 * Answers requests about projects and keeps their sessions in step with them. Changes go through
 * one helper that refuses an unknown id with 404 and puts a changed copy into a new world.projects
 * array. Renaming and deleting reach on into the sessions whose state carries the project's id.
 */
import type { ProjectRecord } from '../../src/shell/types'
import { removeSessions } from './lifecycle/lifecycle'
import { type Answers, Refusal, update, type World } from './world'

export const projectAnswers: Answers = {
  'GET /projects': (world, { query }) =>
    world.projects.filter(({ archived }) => !archived || query.get('include_archived') === 'true'),

  'POST /projects/:id/rename': (world, { params, body }) => {
    // A missing name and one made of blanks both end as an empty string, and are refused before
    // anything has changed.
    const name = String(body.name ?? '').trim()
    if (!name) throw new Refusal(400, '名称不能为空')
    changeProject(world, params.id, { name })
    // Sessions carry their own copy of the project's name, which would stay old without this.
    for (const session of sessionsIn(world, params.id)) update(session, { project_name: name })
    return {}
  },

  'POST /projects/:id/archive': (world, { params }) => changeProject(world, params.id, { archived: 1 }),

  'POST /projects/:id/restore': (world, { params }) => changeProject(world, params.id, { archived: 0 }),

  'DELETE /projects/:id': (world, { params }) => {
    // The lookup comes first, so an unknown id is refused before any session is removed.
    const project = projectOf(world, params.id)
    world.projects = world.projects.filter(other => other !== project)
    return { deletedSessions: removeSessions(world, sessionsIn(world, project.id)) }
  },

  'GET /projects/:id/claude-agents': (world, { params }) => {
    projectOf(world, params.id)
    return { agents: [{ name: 'code-reviewer' }, { name: 'test-writer' }, { name: 'release-manager' }] }
  },

  'GET /agents': () => [
    { id: 'codex', name: 'Codex', installed: true },
    { id: 'claude', name: 'Claude Code', installed: true },
  ],
}

function projectOf(world: World, id?: string): ProjectRecord {
  const project = world.projects.find(project => project.id === id)
  if (!project) throw new Refusal(404, '项目不存在')
  return project
}

function changeProject(world: World, id: string | undefined, fields: Partial<ProjectRecord>): ProjectRecord {
  // The record is replaced, not altered: a reference taken before the call still shows the old
  // fields.
  const changed = { ...projectOf(world, id), ...fields }
  world.projects = world.projects.map(project => (project.id === id ? changed : project))
  return changed
}

function sessionsIn(world: World, projectId?: string) {
  return [...world.sessions.values()].filter(({ state }) => state.project_id === projectId)
}
