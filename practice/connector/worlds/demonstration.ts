/*
 * Fills an empty world with projects, an uploaded picture, sessions in many states, side chats and
 * groups. A finished session is created, given its past items and then stamped with times and
 * status; a busy one gets its messages through the queue instead. Sessions are found again by
 * demoId of their short name, so later adjustments have to follow the call that creates them. The
 * projects come before all sessions, as the group chats look them up in the world.
 */
import type { ProjectRecord, SessionState } from '../../../src/shell/types'
import { scripts } from '../agents/scripts'
import { report } from '../agents/writing'
import { emit } from '../events'
import { failureChart } from '../files'
import { supplierId } from '../gateway/suppliers'
import { demonstrateOfficePush } from '../office-push'
import { take } from '../queue'
import { demonstrateShares } from '../sharing/shares'
import { addSession, type HostSession, sessionOf, update, type World } from '../world'
import { agentThreads } from './agent-threads'
import { demoId } from './demo-id'
import { demonstrateGroups } from './group-chats'
import { longConversation } from './long-conversation'
import { usualSettings } from './models'
import { type PastItem, writePast } from './past'

/**
 * The agent decides which settings a session starts with. The names data-import and handbook also
 * matter elsewhere: claudeProject compares them to choose a rich or a poor setup, so renaming
 * either turns it into a plain one.
 */
const projects: ProjectRecord[] = [
  { id: 'acme-web', name: 'acme-web', path: '/srv/apps/acme-web', agent: 'codex' },
  { id: 'billing', name: 'billing', path: '/srv/apps/billing', agent: 'codex' },
  { id: 'data-import', name: 'data-import', path: '/srv/apps/tools/data-import', agent: 'claude' },
  { id: 'handbook', name: 'handbook', path: '/home/deploy/handbook', agent: 'claude' },
  { id: 'ops-scripts', name: 'ops-scripts', path: '/home/deploy/ops-scripts', agent: 'codex' },
  { id: 'old-site', name: 'old-site', path: '/srv/apps/old-site', agent: 'codex', archived: true },
]

/** Their last answer is news to whoever comes here for the first time. */
const unread = new Set(['search-tests', 'reconcile'])

/**
 * All spans here are in seconds, as are the bare numbers passed as ago, such as 134.
 */
const minute = 60
const hour = 60 * minute
const day = 24 * hour

/** A world to look around in: every kind of session, and an agent in each that answers. */
export function demonstration(world: World): void {
  demonstrateOfficePush(world)
  // This is the module's own array and not a copy, so a change made through the world also shows
  // in the lookup that session does.
  world.projects = projects
  // The bytes are SVG text although the name ends in .png, so the type has to say so. The
  // error-codes conversation and the busy group refer to the picture by this exact name.
  world.uploads.set('4f1c0a7be2d94c5f8a36b1e07d52c9aa.png', {
    name: '4f1c0a7be2d94c5f8a36b1e07d52c9aa.png',
    type: 'image/svg+xml',
    bytes: new TextEncoder().encode(failureChart),
  })

  past('guide', 'acme-web', '从这里开始', 5, guide)
  working('login', 'acme-web', '修复弱网下的登录回调超时', 134, [
    '可以，按这个改，并补上弱网的集成测试。需要审批就问我。',
    '完成后把改动写进更新说明。',
    '再检查一遍退出登录的流程。',
  ])
  working('migration', 'billing', '把结算服务迁到新队列', 4 * minute, [
    '把旧队列的消息迁到新队列，大约需要十分钟。',
    '迁移完成后，写一份报告给财务同事。',
    '顺便看看有没有超过 30 天的死信。',
  ])
  working('nightly', 'ops-scripts', '夜间任务为什么会重复执行', 9 * minute, [
    '夜间任务有时会执行两次，找到原因。有不清楚的先提问。',
  ])
  working('release', 'ops-scripts', '发布 2.8.0', 12 * minute, ['准备发布 2.8.0，需要的信息用表单问我。'])
  past('error-codes', 'data-import', '整理导入脚本的错误码', 25 * minute, everyCard)
  demonstrateShares(world, demoId('error-codes'))
  past(
    'search-tests',
    'acme-web',
    '为搜索页补端到端测试',
    2 * hour,
    short('为搜索页补端到端测试', '补了 5 条，全部通过。'),
  )
  // This one is for length: 12 topics with 50 entries each give 600 items.
  past('overhaul', 'acme-web', '全站体验整理', 3 * hour, longConversation())
  past(
    'lockfile',
    'acme-web',
    '升级运行时并重建锁文件',
    5 * hour,
    short('升级到 Node 22，重建锁文件', '已升级，构建快了 11%。'),
    {
      status: 'idle',
    },
  )
  past(
    'side',
    'acme-web',
    '核对 state 的用法',
    3 * minute,
    short('state 能用两次吗？', '同一次授权里可以，授权码不行。'),
    {
      ...sideChat(21 * hour),
    },
  )
  // A negative span puts the end in the past. Updated 25 hours ago and expired for one, this chat
  // ended 24 hours after its last update; side-lost has the same 24 hours as 8 gone and 16 left.
  past(
    'side-retry',
    'acme-web',
    '重试几次合适',
    25 * hour,
    short('重试几次合适？', '两次。'),
    sideChat(-hour),
  )
  past('side-lost', 'acme-web', '令牌多久过期', 8 * hour, short('令牌多久过期？', '十分钟。'), {
    ...sideChat(16 * hour),
    tmux_alive: false,
  })
  working('side-running', 'acme-web', '试迁一批旧会话', minute, ['试迁一批旧会话，大约需要十分钟。'])
  // working takes no state of its own, so the marks of a side chat are added once the session
  // exists.
  update(sessionOf(world, demoId('side-running')), sideChat(day))
  past(
    'desktop',
    'billing',
    '桌面端发起的发票改版',
    4 * hour,
    short('改版发票模板', '新模板已放进 templates/。'),
    {
      management_mode: 'shared',
      daemon_socket: '/run/user/1000/codex/app-server.sock',
    },
  )
  past('paused', 'billing', '核对退款流水', 6 * hour, short('核对十一月的退款', '已核对到 11 月 18 日。'), {
    manually_stopped: true,
    connection_alive: false,
  })
  sessionOf(world, demoId('paused')).quirks.modelPending = true
  past(
    'history-orders',
    'data-import',
    '核对历史订单的编码',
    7 * hour,
    short('找出编码不是 UTF-8 的订单', '正在读取 2019 年的归档…'),
    {
      status: 'disconnected',
      connection_alive: false,
    },
  )
  // The answer breaks off in the middle of a sentence to match the interrupted status.
  past(
    'deploy-guide',
    'handbook',
    '重写部署说明',
    9 * hour,
    short('按新流程重写部署说明', '第一节已写好，第二节'),
    {
      status: 'interrupted',
    },
  )
  past(
    'reconcile',
    'billing',
    '对账脚本内存不足',
    day,
    short('对账脚本跑到一半就停了', '读取全部流水时超出内存。'),
    { status: 'failed' },
  )
  past(
    'dashboards',
    'ops-scripts',
    '迁移监控面板',
    2 * day,
    short('把面板迁到新版本', '无法登录监控服务。'),
    { status: 'error' },
  )
  // With no items the writing of a past is skipped, which leaves a session that is starting and
  // has no conversation yet.
  past('logs', 'ops-scripts', '清理旧日志', 2 * day, [], { status: 'starting' })
  past('backup', 'ops-scripts', '旧的备份脚本', 3 * day, short('停用旧的备份脚本', '已停用。'), {
    status: 'deleting',
  })
  past('fonts', 'handbook', '挑选正文字体', 6 * day, short('比较三种正文字体', '建议使用思源宋体。'), {
    tmux_alive: false,
  })
  past('release-2024', 'ops-scripts', '2024 年的发布脚本', 90 * day, short('整理发布脚本', '已整理。'), {
    status: 'archived',
  })
  past('editor', 'handbook', '试用新的编辑器', 120 * day, short('试用新的编辑器', '已写下优缺点。'), {
    status: 'archived',
  })
  sessionOf(world, demoId('lockfile')).quirks.refusesStop = '进程正在写入锁文件，请稍后再试'
  // Its model has left the gateway's catalogue.
  update(Object.assign(sessionOf(world, demoId('search-tests')), { gateway: true }), {
    model: `${supplierId(99)}/polaris-2`,
  })
  agentThreads(world)
  // Needs world.projects from the top of this function: each member's project is looked up there
  // without a fallback.
  demonstrateGroups(world)

  /** The marks of a side chat that has so many seconds left. */
  function sideChat(left: number): Partial<SessionState> {
    // world.now() counts milliseconds and the state wants seconds, hence the division. The span is
    // added after rounding down, so it must be a whole number of seconds.
    const side_expires_at = Math.floor(world.now() / 1_000) + left
    // Every side chat hangs from the login session, whichever title it has.
    return { side_chat: true, side_ephemeral: true, parent_id: demoId('login'), side_expires_at }
  }

  function session(id: string, project_id: string, title: string): HostSession {
    const settings = usualSettings(projects.find(project => project.id === project_id)?.agent)
    // demoId turns each ASCII letter into two hex digits and pads to 32, so a name may have 16
    // letters at most. The longest here, history-orders, has 14 and fills 28 digits.
    return addSession(world, { id: demoId(id), project_id, title, ...settings })
  }

  /** A session whose agent has nothing to do. */
  function past(
    id: string,
    project: string,
    title: string,
    ago: number,
    items: PastItem[],
    state: Partial<SessionState> = {},
  ) {
    const created = session(id, project, title)
    if (items.length) writePast(world, created, items, { ago })
    // ago counts back from now to the last update, and creation lies a day before that: reconcile,
    // last updated a day ago, was created two days ago.
    const updated = Math.floor(world.now() / 1_000) - ago
    // Sessions named in unread keep the completion_seq they have by now; the rest are set to 0.
    const read = unread.has(id) ? {} : { completion_seq: 0 }
    // Comes after the past is written, so these times and this status have the last word. The
    // caller's state is spread last and can replace any of them, status above all.
    update(created, { status: 'completed', created: updated - day, updated, ...read, ...state })
  }

  /** A session whose agent has been at work on the first message for `ago` seconds. The others wait. */
  function working(id: string, project: string, title: string, ago: number, messages: string[]): void {
    const created = session(id, project, title)
    if (id === 'login') {
      // The earlier talk ends a minute before the current work began, 134 + 60 = 194 seconds ago.
      // It closes with a proposed fix, which the first queued message accepts, so the two texts
      // belong together.
      writePast(world, created, login, { ago: ago + minute })
      const goal = { objective: '弱网下登录成功率回到 99.5%', status: 'active', timeUsedSeconds: 2_530 }
      emit(world, created, 'thread/goal/updated', { goal })
    }
    update(created, { completion_seq: 0 })
    // Set before any message is handed over, so that the first one already finds how long the work
    // has been going on.
    created.ago = ago
    // The same at each start: a page that has seen them would send unknown ones again.
    for (const [at, text] of messages.entries())
      take(world, created, `${id}-message-${at}`, { text, images: [] })
  }
}

/**
 * These constants stand below the function that uses them. That works as long as demonstration is
 * called after the module has loaded; a call during loading would hit them uninitialised.
 */
const short = (question: string, answer: string): PastItem[] => [
  { type: 'userMessage', text: question },
  { type: 'agentMessage', text: answer },
]

/**
 * The list of trigger words is built from scripts when the module loads, so a new script shows up
 * by itself. The remarks on data-import, handbook and the groups are fixed text and have to be
 * kept in step by hand.
 */
const guide: PastItem[] = [
  { type: 'userMessage', text: '这里可以做什么？' },
  {
    type: 'agentMessage',
    text: `这是一台练习服务器：项目、会话和 Agent 都是虚构的，不会执行任何命令，可以放心尝试。

在任何会话里发送带有下面词语的消息，Agent 就会照着做：

${scripts.map(({ word, about }) => `- **${word}**：${about}`).join('\n')}

在「对话设置」里可以换模型和权限，任务进行中保存的设置要等这一轮结束；名称里带 **broken** 的模型会应用失败。Claude Code 的两个项目不一样：**data-import** 有很多插件、Hook、记忆和 MCP 服务，**handbook** 没有 Git，还受管理策略限制。

侧边栏底部的「群聊」里，几个 Agent 一起工作：发到群里的消息也按上面的词语执行，「登录改造组」有待处理的审批、可恢复的投递、目标和公共资产。

先点「目标」再发送，Agent 会一直朝这个目标工作。其他消息会得到一句简短的回答。想看看弱网和断网时的样子，可以在启动练习服务器的终端里按回车，关闭或恢复连接服务。`,
  },
]

const login: PastItem[] = [
  { type: 'userMessage', text: '登录回调在弱网下偶尔超时。先找原因，再给修复方案，不要动数据库结构。' },
  { type: 'reasoning', summary: ['只在弱网下出现，先看回调等多久，再看重试带的是哪个 state。'] },
  {
    type: 'commandExecution',
    command: 'rg -n "timeout" src/auth',
    aggregatedOutput: 'src/auth/callback.ts:21:  const token = await exchange(code, { timeout: 3_000 })\n',
    exitCode: 0,
    status: 'completed',
  },
  {
    type: 'agentMessage',
    text: `原因找到了：回调请求只等 \`3s\`，而令牌交换在弱网下要走两次往返。超时后前端重试，旧的 \`state\` 已经作废，于是整次登录失败。

| 网络 | 交换耗时 | 失败率 |
|---|---|---|
| Wi-Fi | 0.4 s | 0.1% |
| 4G 良好 | 1.2 s | 0.6% |
| 4G 弱信号 | 4.7 s | 18.3% |

修复分两步，都不碰数据库：

1. 超时放宽到 10 秒，只重试网络错误；
2. 重试沿用同一个 \`state\`。

\`\`\`ts
const token = await retry(
  () => exchange(code, { state }),
  { times: 2, timeout: 10_000 },
)
\`\`\``,
  },
]

/** One card of each kind, for whoever wants to see them side by side. */
const everyCard: PastItem[] = [
  {
    type: 'userMessage',
    text: '导入脚本的错误码很乱，整理成一张表。截图里是上周的统计。',
    content: [
      { type: 'localImage', path: '4f1c0a7be2d94c5f8a36b1e07d52c9aa.png' },
      { type: 'mention', path: 'docs/errors.csv', name: 'errors.csv' },
      { type: 'nativeAttachment', kind: 'image', blockIndex: 0, digest: 'd0' },
      { type: 'nativeAttachment', kind: 'text', blockIndex: 1, digest: 'd1' },
      { type: 'nativeAttachment', kind: 'pdf', blockIndex: 2, digest: 'd2' },
    ],
  },
  {
    type: 'hookExecution',
    hookEvent: 'UserPromptSubmit',
    hookName: 'check-secrets',
    output: '没有发现密钥',
    exitCode: 0,
    status: 'completed',
  },
  { type: 'reasoning', summary: ['先收集所有错误码，再按来源分组。'] },
  {
    type: 'commandExecution',
    command: 'rg -o "E[0-9]{3}" import | sort | uniq -c',
    aggregatedOutput: '  14 E101\n   9 E204\n   3 E310\n',
    exitCode: 0,
    status: 'completed',
  },
  {
    type: 'commandExecution',
    command: 'python import.py --check',
    aggregatedOutput: "ModuleNotFoundError: No module named 'pandas'\n",
    exitCode: 1,
    status: 'failed',
  },
  {
    type: 'commandExecution',
    command: 'cat /etc/shadow',
    status: 'failed',
    permissionDenial: { reasonCode: 'outside_reads_blocked', message: '只能读取项目目录' },
  },
  {
    type: 'dynamicToolCall',
    tool: 'read_table',
    arguments: { path: 'docs/errors.csv' },
    status: 'completed',
  },
  {
    type: 'mcpToolCall',
    server: 'wiki',
    tool: 'search',
    arguments: { query: '错误码' },
    result: { pages: 3 },
    status: 'completed',
  },
  { type: 'webSearch', query: 'error code naming conventions', action: { type: 'search' } },
  { type: 'contextCompaction' },
  {
    type: 'fileChange',
    status: 'completed',
    changes: [
      { path: 'docs/errors.md', diff: '@@ -0,0 +1,3 @@\n+| 错误码 | 含义 |\n+|---|---|\n+| E101 | 缺少列 |' },
    ],
  },
  {
    type: 'agentMessage',
    text: '错误码已整理到 `docs/errors.md`，一共 26 个，分成三组：**读取**（E1xx）、**校验**（E2xx）、**写入**（E3xx）。',
  },
  { type: 'userMessage', text: '写一份登录超时的报告，我要发给整个团队。' },
  { type: 'agentMessage', text: report },
]
