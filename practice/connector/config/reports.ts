/*
 * Answers the read-only reports of a session: diagnostics, the project's diff and a plain-text
 * export of the conversation. The diff and two of the diagnostic sections are stored with the
 * project, while the status section and the export are put together from the session at the time
 * of the call.
 */
import type { NativeDiagnostics, NativeExport } from '../../../src/agent-config/reports/records'
import type { TimelineItem } from '../../../src/shell/types'
import { Refusal } from '../world'
import { type ClaudeCall, claudeAnswers } from './claude-calls'

export const reportAnswers = claudeAnswers({
  'native-diagnostics': call => ({ truncated: false, ...diagnostics(call) }),

  'native-diff': ({ project }) => ({ truncated: false, ...project.reports.diff }),

  'native-export': ({ world, session, project }): NativeExport => {
    // The stored transcript comes first, then the items in the order in which the map received
    // them. Kinds that transcribe does not know add nothing.
    const text = project.reports.earlierTranscript + [...session.items.values()].map(transcribe).join('')
    // The first ten characters of the ISO form are the day in UTC, which can differ from the
    // user's local day.
    const day = new Date(world.now()).toISOString().slice(0, 10)
    return {
      filename: `${day}-${session.state.title}.txt`,
      size: new TextEncoder().encode(text).length,
      text,
    }
  },
})

function diagnostics({ session: { state }, project, body }: ClaudeCall): NativeDiagnostics {
  if (body.section === 'permissions') return project.reports.permissions
  if (body.section === 'sandbox') return project.reports.sandbox
  if (body.section !== 'status') throw new Refusal(400, '没有这一类诊断')
  // A row whose value is undefined keeps its label, as the organisation does below, so the reader
  // can show it as not set.
  const section = (title: string, rows: Record<string, string | undefined>) => ({
    title,
    rows: Object.entries(rows).map(([label, value]) => ({ label, value })),
  })
  return {
    sections: [
      section('会话', { 版本: '2.4.0（练习）', 会话编号: state.thread_id, 工作目录: project.path }),
      section('模型', { 模型: state.model || 'default', 权限模式: state.claude_permission_mode }),
      section('账户', { 登录方式: '练习账户', 组织: undefined }),
    ],
  }
}

function transcribe({ type, text, content, command }: TimelineItem): string {
  // Only the first part of a user's message is taken; if that part has no text, an empty quote
  // line remains.
  if (type === 'userMessage') return `> ${content?.[0]?.text ?? ''}\n\n`
  if (type === 'commandExecution') return `  $ ${command}\n\n`
  return type === 'agentMessage' ? `● ${text}\n\n` : ''
}
