/*
 * Runs `workspaceGroups` over a table of small cases, each with one project and a few sessions,
 * and compares the groups as short lines of text. Together they fix which group a session falls
 * into, that an empty project still has a place, and the order of the groups.
 */
import { assert, test } from 'vitest'
import type { AgentKind, ProjectRecord, SessionState } from '../../shell/types'
import { workspaceGroups } from './workspace-groups'

test('projects stand under the agents that work in them, and what has ended stands apart', () => {
  // In the expected tree "codex: p(s0)" is a group of kind codex with project p and its session
  // s0. "p()" is a project without sessions there.
  const cases: [
    about: string,
    agent: AgentKind | undefined,
    sessions: Partial<SessionState>[],
    tree: string[],
  ][] = [
    ['an empty project stands under its agent', 'claude', [], ['claude: p()']],
    ['or under Codex, if it names none', undefined, [], ['codex: p()']],
    ['a project shows under both', 'claude', [{ agent: 'codex' }], ['codex: p(s0)', 'claude: p()']],
    ['stopped sessions only', undefined, [{ tmux_alive: false }], ['history: p(s0)']],
    [
      'of all agents together',
      'codex',
      [{ status: 'archived' }, { agent: 'claude', status: 'deleting' }],
      ['codex: p()', 'history: p(s0 s1)'],
    ],
    ['side chats of Codex stand nowhere', 'codex', [{ side_chat: true }], ['codex: p()']],
    ['those of Claude Code do', 'claude', [{ side_chat: true, agent: 'claude' }], ['claude: p(s0)']],
    [
      'a session of an unknown project',
      'codex',
      [{ project_id: 'gone', agent: 'claude' }],
      ['codex: p()', 'claude: '],
    ],
  ]
  for (const [about, agent, sessions, tree] of cases) {
    // The agent is the project's own, and may differ from that of its sessions: a claude project
    // with a codex session appears in both groups.
    const project: ProjectRecord = { id: 'p', name: 'p', path: '/p', agent }
    // The case's fields are spread last, so they override the defaults: `project_id: 'gone'`
    // replaces "p" and leaves the session without a known project.
    const groups = workspaceGroups(
      [project],
      sessions.map((session, index) => ({
        id: `s${index}`,
        title: '',
        project_id: 'p',
        status: 'idle',
        ...session,
      })),
    )
    const drawn = groups.map(({ kind, folders }) => {
      const names = folders.map(
        folder => `${folder.project.id}(${folder.sessions.map(({ id }) => id).join(' ')})`,
      )
      // A group without folders leaves the space after its colon, which is why the last case
      // expects "claude: ".
      return `${kind}: ${names.join(' ')}`
    })
    // Compares the order of groups too, with Codex before Claude and the history at the end.
    // `about` names the case that fails.
    assert.deepEqual(drawn, tree, about)
  }
})
