/*
 * Turns handlers for single operations into POST routes under a session, and holds the checks that
 * they share. claudeAnswers finds the session and its project before it calls the handler; the
 * checks throw a Refusal, so a handler should run them before it changes state.
 */
import { type Answers, type Call, type HostSession, Refusal, sessionOf, type World } from '../world'
import { type ClaudeProject, claudeProject } from '../worlds/claude/project'

/** A call about the configuration that a session of Claude Code runs with. */
export interface ClaudeCall {
  world: World
  session: HostSession
  project: ClaudeProject
  body: Call['body']
}

/** Answers by operation: 'native-diff' is POST /sessions/:sid/native-diff. */
export function claudeAnswers(operations: Record<string, (call: ClaudeCall) => object>): Answers {
  const answers: Answers = {}
  for (const [operation, answer] of Object.entries(operations)) {
    answers[`POST /sessions/:sid/${operation}`] = (world, { params, body }) => {
      const session = sessionOf(world, params.sid)
      const reply = answer({ world, session, project: claudeProjectOf(world, session), body })
      // A flag only replaces a field that the reply already has: catalogConfirmed set to false in
      // replyFlags changes the answer of hook-edit, but is not added to that of hook-read.
      const turned = Object.entries(world.replyFlags).filter(([flag]) => flag in reply)
      return { ...reply, ...Object.fromEntries(turned) }
    }
  }
  return answers
}

export function claudeProjectOf(world: World, { state }: HostSession): ClaudeProject {
  const record = world.projects.find(({ id }) => id === state.project_id)
  if (state.agent !== 'claude' || !record) throw new Refusal(400, '这不是 Claude Code 的会话')
  // The project's state is made on first use and kept in the map, so edits last from one call to
  // the next.
  if (!world.claudeProjects.has(record.id)) world.claudeProjects.set(record.id, claudeProject(record))
  return world.claudeProjects.get(record.id)!
}

/** A write must name the state that it was made for. */
export function checkRevision(current: number, echoed: unknown, what: string, way = '请刷新后重试'): void {
  // The comparison is with a string: for revision 3, '3' passes and the number 3 is refused.
  if (String(current) !== echoed) throw new Refusal(409, `${what}已在别处改动，${way}`)
}

export function jsonObject(value: unknown, what: string): Record<string, unknown> {
  if (typeof value === 'object' && value && !Array.isArray(value)) return value as Record<string, unknown>
  throw new Refusal(400, `${what}必须是 JSON 对象`)
}
