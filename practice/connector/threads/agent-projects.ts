/*
 * Lists the projects that an agent knows by itself, and registers one of their folders as a
 * project of the host. Both calls build the list afresh from the threads and the registered
 * projects, so nothing about it is stored. Connecting looks the root up in that same list, then
 * leaves it to projectIn to find or register the project.
 */
import type { AgentProject } from '../../../src/navigation/projects/agent-projects'
import type { AgentKind } from '../../../src/shell/types'
import { type Answers, Refusal, type World } from '../world'
import { folderName, pageOf, projectIn, threadsOf } from './threads'

// The projects that an agent knows by itself: its own, and the folders that its threads ran in.

export const agentProjectAnswers: Answers = {
  'GET /agent-projects': (world, { query }) => ({
    ...pageOf(agentProjects(world, query.get('agent') as AgentKind), 60, query.get('cursor')),
    truncated: false,
  }),

  'POST /agent-projects/connect': (world, { body }) => {
    const { agent, project_id, root, confirmed_cwd } = body
    const entry = agentProjects(world, agent).find(({ id }) => id === project_id)
    if (!entry?.roots?.includes(root)) throw new Refusal(404, '远端项目不存在')
    // Checked before projectIn, so that a refused call registers nothing. A root where an outside
    // thread ran must be repeated in confirmed_cwd.
    if (confirmed_cwd !== root && world.threads.some(({ cwd, outside }) => outside && cwd === root)) {
      throw new Refusal(403, '项目目录不在允许的项目根目录内')
    }
    return { ...projectIn(world, root, agent), nativeProjectId: entry.nativeId }
  },
}

function agentProjects(world: World, agent: AgentKind): AgentProject[] {
  const entries = new Map<string, Required<Pick<AgentProject, 'roots' | 'threads'>> & AgentProject>()
  const entryOf = (cwd: string, own?: { id: string; name: string }) => {
    const id = own?.id ?? `cwd:${cwd}`
    const name = own?.name ?? folderName(cwd)
    const source = own ? 'native' : 'cwd'
    const entry = entries.get(id) ?? { id, name, source, nativeId: own?.id, roots: [], threads: [] }
    // A native project gathers every different folder that its threads ran in; a "cwd:" entry has
    // just one.
    if (!entry.roots.includes(cwd)) entry.roots.push(cwd)
    entries.set(id, entry)
    return entry
  }
  for (const { id, cwd, nativeProject } of threadsOf(world, agent))
    entryOf(cwd, nativeProject).threads.push({ id })

  const registered = world.projects.filter(
    project => (project.agent ?? 'codex') === agent && !project.archived,
  )
  const roots = new Set([...entries.values()].flatMap(entry => entry.roots))
  const fresh = registered.filter(({ path }) => !roots.has(path)).map(({ path }) => entryOf(path))
  // entryOf has put the fresh entries into the map too. The Set drops these repeats, and folders
  // without threads stay in front.
  return [...new Set([...fresh, ...entries.values()])].map(entry => ({
    ...entry,
    projectIds: registered.filter(({ path }) => entry.roots.includes(path)).map(({ id }) => id),
  }))
}
