/*
 * Opens the page for a Claude Code sub-agent's conversation and turns its messages into rows. Each
 * load sends the held cursor and source to `readPage` and passes the checked reply to
 * `withClaudePage`, whose result replaces `held`. Events about the task ask for the newest page
 * again.
 */
import './tasks.css'
import { html } from 'lit-html'
import { conversationMessageHtml } from '../../conversation/messages/message-markup'
import { listOf } from '../../shell/border'
import { disclosure } from '../../shell/frame/disclosure'
import { route } from '../../shell/route'
import { unlessDead } from '../../shell/sync/dead-request'
import { api } from '../../shell/transport'
import type { AgentTask, TimelineItem } from '../../shell/types'
import { afterBurst, listen } from '../news'
import {
  noClaudeMessages,
  type TaskMessage,
  type TaskMessageBlock,
  type TaskMessagePage,
  withClaudePage,
} from './child-messages'
import { openChildPage } from './child-page'

/** The conversation of one of Claude Code's sub-agents: a task itself, or `child` of a task that is a workflow. */
export function showClaudeTaskMessages(sid: string, task: AgentTask, child?: string): void {
  let held = noClaudeMessages
  const { signal, loadNewest } = openChildPage('claude-task-messages', sid, task, {
    async load(kind, atEnd) {
      // A `before` of 0 stands for the newest page; only a load upwards uses the cursor.
      const page = await readPage(sid, task, child, kind === 'older' ? held.before : 0, held.source)
      // `atEnd` is asked after the reply has come, as the reader may have scrolled meanwhile.
      held = withClaudePage(held, page, kind, atEnd())
    },
    held: () => ({ ...held, hasOlder: held.hasMore }),
    row: (message: TaskMessage) => messageView(message, `${sid}:child:${task.id}`),
  })
  const loadSoon = afterBurst(loadNewest)
  // A child's page, too, listens under the id of the workflow task it belongs to.
  listen('taskMessages', signal, id => id === task.id && loadSoon())
}

async function readPage(
  sid: string,
  { id, workflowRunId: run = '' }: AgentTask,
  child: string | undefined,
  before: number,
  source: string,
): Promise<TaskMessagePage> {
  // A child can be read only within a known run, so a missing or malformed run id fails before any
  // request is made.
  if (child && !/^wf_[\w-]{1,128}$/.test(run))
    throw new Error('缺少工作流运行编号，请返回任务列表重新打开子代理。')
  const task = route`/sessions/${sid}/tasks/${id}` + (child ? route`/children/${child}` : '')
  const query = route`/messages?limit=20&before=${before}&source=${source}&workflow_run=${child && run}`
  const page = await unlessDead(api<TaskMessagePage>(task + query))
  // Messages of another run must not be mixed into the held ones.
  if (child && page.workflowRunId !== run) throw new Error('工作流运行已变化，请返回任务列表重新打开子代理。')
  // `withClaudePage` walks through both lists, so they have to be lists whatever the reply holds.
  return { ...page, items: listOf(page.items), withdrawnIds: listOf(page.withdrawnIds) }
}

/**
 * Text blocks are joined into one body with a blank line between them, and the other blocks follow
 * as `extra`. Any role but `assistant`, even a missing one, is shown as the user's.
 */
function messageView(message: TaskMessage, scope: string) {
  const blocks = listOf(message.blocks)
  const text = blocks
    .filter(({ type }) => type === 'text')
    .map(block => block.text)
    .join('\n\n')
  const item: TimelineItem = {
    ...message,
    type: message.role === 'assistant' ? 'agentMessage' : 'userMessage',
    text,
  }
  const extra = blocks.filter(({ type }) => type !== 'text').map(blockView)
  return conversationMessageHtml(item, { readOnly: true, name: 'Claude Code', scope, extra })
}

/**
 * What is neither thinking nor a tool call counts as a tool result, and only there does `error`
 * change the summary.
 */
function blockView({ type, name, error, text }: TaskMessageBlock) {
  const result = error ? html`<span class="bad">工具执行失败</span>` : '工具结果'
  return disclosure({
    name: 'task-block',
    summary: type === 'thinking' ? '思考' : type === 'tool_use' ? name : result,
    content: () => html`<pre>${text}</pre>`,
  })
}
