/*
 * Builds the row of buttons above the composer from the store and hands it to toolsView as a list
 * of tools and groups. In the terminal view a set of keys takes the place of the main tools; the
 * button for pending questions and the one that switches views stand in both. The row keeps no
 * state of its own apart from a cached queue count: clicks change the store, call the host or go
 * through hooks, and the next renderQuickTools reads what has come of it.
 */
import { render } from 'lit-html'
import { isBusy } from '../conversation/messages/conversation-rows'
import { queuedRows } from '../conversation/queue/queue-panel'
import { openRequests } from '../conversation/requests/request-markup'
import { showSideChats } from '../navigation/pages'
import { nativeWindowsSession, sideChatParentId, sideChatsOf } from '../navigation/session-status'
import { errorText } from '../shell/errors'
import { $ } from '../shell/frame/elements'
import { hideKeyboard } from '../shell/frame/focus/leave-field'
import { toast } from '../shell/frame/notices'
import { hooks, provide } from '../shell/hooks'
import { openSession } from '../shell/open-session'
import { route } from '../shell/route'
import { isClaude, store } from '../shell/store'
import { orderedRecords } from '../shell/sync/records'
import { api } from '../shell/transport'
import { type CollaborationMode, requestMode } from './collaboration-mode'
import { toggleComposerPanel } from './composer-popover'
import { tell } from './news'
import { contextTool, mcpTool, planTool, tasksTool } from './panel-tools'
import { renderGoalBar } from './plan/goal-bar'
import { type Tool, type ToolGroup, toolsView } from './quick-tool'
import { refreshTasksWhenDue } from './tasks/task-tracker'
import { setWebSearchMode, webSearchMode, webSearchTool } from './web-search'

export function initQuickTools(): void {
  // One function serves two hooks, because the button for the work view is itself part of the row.
  provide({
    renderQuickTools,
    renderWorkViewButton: renderQuickTools,
    webSearchMode,
    setWebSearchMode,
    flashQueueButton,
  })
  // The listener never prevents the default, so the browser may scroll without waiting for it.
  $('quick-tools').addEventListener('wheel', scrollSideways, { passive: true })
}

/** The row has no scroll bar, and a mouse has no other way to the tools at its end. */
function scrollSideways({ deltaX, deltaY, ctrlKey }: WheelEvent): void {
  // A wheel that moves sideways scrolls the row by itself, and with Ctrl held the browser zooms.
  // Only a purely vertical turn is carried over: a deltaY of 100 moves the row 100 pixels.
  if (!deltaX && !ctrlKey) $('quick-tools').scrollLeft += deltaY
}

/** The row above the composer, and all else that follows the agent's state: the goal and the open page. */
export function renderQuickTools(): void {
  render(toolsView(tools()), $('quick-tools'))
  renderGoalBar()
  tell('header')
  // Not awaited, so the row is drawn whether or not tasks are being fetched.
  void refreshTasksWhenDue()
}

/**
 * The order here is the order on the screen. A tool with `hidden` set is filtered out by
 * toolsView, so its element isn't in the page at all.
 */
function tools(): (Tool | ToolGroup)[] {
  const { current, goalInput, composerPanel } = store
  const claude = isClaude()
  // This comes from a class of the body, not from the store: the row must be drawn again after the
  // class changes.
  const inTerminal = document.body.classList.contains('session-terminal-view')
  const requests = openRequests().length
  const mode = current?.collaboration_mode ?? 'default'
  // Locks the goal and web search buttons without a session and while a message of this session is
  // being sent.
  const closed = !current || store.sending.has(current.id)
  const main: (Tool | ToolGroup)[] = [
    {
      id: 'quick-queue',
      title: '消息队列',
      icon: 'list-end',
      count: { id: 'queue-count', value: queueCount() },
      expanded: composerPanel === 'queue',
      click: () => {
        hideKeyboard()
        toggleComposerPanel('queue')
      },
    },
    {
      id: 'quick-goal',
      title: '将本次输入作为持续目标发送',
      icon: 'target',
      label: goalInput ? '目标模式' : '目标',
      hidden: !goalInput && claude && !store.claudeGoalSupport.get(current?.id ?? ''),
      disabled: closed,
      pressed: goalInput,
      click: toggleGoalInput,
    },
    { ...webSearchTool(current), disabled: closed },
    {
      id: 'quick-model',
      title: '对话设置',
      icon: 'sliders-horizontal',
      label: '模型',
      disabled: !current,
      // Hooks are called with `?.`, so a click does nothing as long as no module has provided the
      // hook.
      click: () => hooks.sessionSettings?.(),
    },
    {
      id: 'chat-prompts',
      title: '快捷指令',
      icon: 'book-text',
      click: () => hooks.promptLibrary?.(),
    },
    contextTool(),
    {
      id: 'quick-commands',
      title: 'Claude Code 技能与命令',
      icon: 'sparkles',
      label: '技能与命令',
      hidden: !claude,
      click: () => hooks.claudeCommandLibrary?.(),
    },
    mcpTool(),
    {
      id: 'mode-switch',
      title: '协作模式',
      tools: [
        {
          id: 'mode-default',
          title: '下一条消息使用执行模式',
          label: '执行',
          disabled: !current,
          pressed: !goalInput && mode === 'default',
          // While goal input is on, neither mode button is shown as pressed, whatever the mode.
          // Choosing a mode turns goal input off.
          click: () => setCollaborationMode('default'),
        },
        {
          id: 'mode-plan',
          title: '下一条消息使用计划模式',
          label: '计划',
          disabled: !current,
          pressed: !goalInput && mode === 'plan',
          click: () => setCollaborationMode('plan'),
        },
      ],
    },
    planTool(),
    {
      id: 'quick-compact',
      title: '整理上下文',
      icon: 'archive',
      disabled: !current || isBusy(current.status),
      click: compact,
    },
  ]
  // Open requests lead the row in both views, so they can be reached from the terminal too. With
  // none, the button is gone.
  return [
    {
      id: 'quick-questions',
      title: '待回答与审批',
      icon: 'message-circle-question',
      count: { id: 'question-count', value: requests },
      hidden: !requests,
      expanded: composerPanel === 'questions',
      click: () => toggleComposerPanel('questions'),
    },
    ...(inTerminal ? workViewKeys() : main),
    workViewTool(inTerminal),
    ...(inTerminal ? [] : [tasksTool(), sideChatsTool()]),
    {
      id: 'quick-return',
      title: '返回主会话',
      icon: 'undo-2',
      label: '主会话',
      hidden: !store.sideChatParent || inTerminal,
      click: () => openSession(store.sideChatParent),
    },
  ]
}

/**
 * The count is repeated in the spoken name, because an aria-label replaces the button's content
 * for screen readers, the number included.
 */
function sideChatsTool(): Tool {
  const count = sideChatsOf(sideChatParentId()).length
  return {
    id: 'quick-side-chats',
    title: `侧边对话 · ${count}`,
    icon: 'panel-right',
    label: '侧边对话',
    spoken: `侧边对话 · ${count}`,
    count: { id: 'side-chat-count', value: count },
    hidden: !count,
    // Wrapped so that the click event isn't passed on as an argument.
    click: () => showSideChats(),
  }
}

/** Counted anew only when a message has changed: the row is drawn far more often. */
let counted: { queue: unknown; records: unknown; count: number } | null = null

/**
 * Both sources are compared by identity. The cache is right only if a change replaces the queue or
 * the records; one made in place would leave the old number standing. The first call finds nothing
 * cached and counts.
 */
function queueCount(): number {
  const queue = store.messageQueue
  const records = orderedRecords()
  if (counted?.queue !== queue || counted.records !== records) {
    counted = { queue, records, count: queuedRows().length }
  }
  return counted.count
}

/** A message has gone into the queue instead of the conversation: shows where to find it. */
function flashQueueButton(): void {
  // Whoever has asked for less motion gets no flash.
  if (document.documentElement.dataset.reduceMotion === 'true') return
  const button = $('quick-tools').querySelector('#quick-queue')
  // The empty frames stand for the button's own style, so its background fades to the colour and
  // back within 650 ms.
  button?.animate([{}, { backgroundColor: 'var(--user)' }, {}], 650)
}

function toggleGoalInput(): void {
  store.goalInput = !store.goalInput
  hooks.renderHeader?.()
}

/**
 * Goal input ends only once the mode has been accepted. If requestMode gives a falsy result or
 * fails, it stays as it was; a failure is shown as a toast.
 */
async function setCollaborationMode(mode: CollaborationMode): Promise<void> {
  const sid = store.current?.id
  if (!sid) return
  try {
    if (!(await requestMode(sid, mode))) return
    store.goalInput = false
    hooks.renderHeader?.()
  } catch (error) {
    toast(errorText(error))
  }
}

/**
 * Checks only that there is a session. That it isn't busy is left to the button, which is disabled
 * then.
 */
async function compact(): Promise<void> {
  if (!store.current) return
  try {
    await api(route`/sessions/${store.current.id}/compact`, {})
    toast('已开始整理上下文')
  } catch (error) {
    toast(errorText(error))
  }
}

/** What an agent's command line needs and a phone's keyboard lacks. */
function workViewKeys(): Tool[] {
  // The third entry is what a terminal receives when the key is pressed: Enter is a carriage
  // return, not a line feed, and an arrow is the escape character followed by a bracket and a
  // letter.
  const keys: [id: string, title: string, bytes: string, face: Pick<Tool, 'icon' | 'label'>][] = [
    ['escape', 'Esc', '\x1b', { label: 'Esc' }],
    ['enter', '回车', '\r', { icon: 'corner-down-left' }],
    ['slash', '斜杠', '/', { icon: 'slash' }],
    ['hyphen', '连字符', '-', { label: '-' }],
    ['up', '向上', '\x1b[A', { icon: 'arrow-up' }],
    ['down', '向下', '\x1b[B', { icon: 'arrow-down' }],
    ['left', '向左', '\x1b[D', { icon: 'arrow-left' }],
    ['right', '向右', '\x1b[C', { icon: 'arrow-right' }],
  ]
  // The title is also the spoken name, as a face like "-" or a bare icon says too little. Keeping
  // the focus leaves it where the user is typing.
  return keys.map(([id, title, bytes, face]) => ({
    ...face,
    id: `work-key-${id}`,
    name: 'work-key',
    title,
    spoken: title,
    keepsFocus: true,
    click: () => hooks.sendWorkViewKey?.(bytes),
  }))
}

/** Shows what the session is seen through; a click changes to the other. */
function workViewTool(inTerminal: boolean): Tool {
  // The label names the view on show and the title both. Outside the terminal, in a session for
  // which nativeWindowsSession is false, the label is "渲染视图" and the title offers "tmux 终端".
  const terminal = nativeWindowsSession() ? 'Codex CLI' : 'tmux 终端'
  const [shown, other] = inTerminal ? [terminal, '渲染视图'] : ['渲染视图', terminal]
  return {
    id: 'quick-work-view',
    title: `当前：${shown}，点击切换到${other}`,
    icon: inTerminal ? 'terminal' : 'panels-top-left',
    label: shown,
    hidden: isClaude() || store.current?.side_ephemeral,
    pressed: inTerminal,
    click: () => hooks.toggleSessionTerminal?.(),
  }
}
