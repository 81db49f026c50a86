/*
 * Fills world.threads with made-up threads whose title, id and age follow from how many threads
 * are there already. The world's sessions must exist before, because those of one project get
 * threads under their own thread ids. Named special cases come first, then Codex threads up to a
 * fixed total, then those of Claude Code.
 */
import type { HostThread } from '../threads/threads'
import type { World } from '../world'

const ownProjects = ['acme-web', 'billing', 'mobile-app', 'design-system'].map((name, position) => ({
  id: `native-${name}`,
  name,
  position,
}))

const subjects = [
  '购物车',
  '搜索页',
  '支付回调',
  '权限校验',
  '消息推送',
  '图片上传',
  '订单导出',
  '夜间构建',
  '缓存层',
]
const tasks = [
  '排查%的偶发失败',
  '给%补上测试',
  '重构%',
  '审查%的改动',
  '整理%的文档',
  '分析%的耗时',
  '升级%的依赖',
]

/** What the agents have done on this host without the app: 250 threads of Codex and 30 of Claude Code. */
export function agentThreads(world: World): void {
  const add = (agent: HostThread['agent'], cwd: string, fields: Partial<HostThread> = {}) => {
    // Seven tasks and nine subjects share no divisor, so a title comes back only after 63 numbers.
    // Number 10 takes task 3 and subject 1: 审查搜索页的改动.
    const number = world.threads.length
    const title =
      fields.title ?? tasks[number % tasks.length]!.replace('%', subjects[number % subjects.length]!)
    // Each thread is 9,000 seconds older than the one before, starting at 20 minutes ago. The
    // fields come last and can replace any of these values.
    world.threads.push({
      id: `0198${number.toString(16).padStart(4, '0')}-7c1e-7a52-9d3b-5f0a8e6c41d7`,
      agent,
      title,
      cwd,
      updatedAt: Math.floor(world.now() / 1_000) - 1_200 - number * 9_000,
      messages: exchange(title),
      ...fields,
    })
  }
  const inProject = (index: number, fields: Partial<HostThread> = {}) => {
    const nativeProject = ownProjects[index % ownProjects.length]!
    // In the loop below, index 4 gives acme-web a worktree folder, so one native project has two
    // roots.
    const folder = index % 8 === 4 ? '/home/deploy/worktrees' : '/srv/apps'
    add('codex', `${folder}/${nativeProject.name}`, { nativeProject, ...fields })
  }

  inProject(0, { title: '逐个迁移旧页面', messages: longHistory() })
  inProject(1, { title: '桌面端：核对十二月的账单', heldUntil: 'closed' })
  add('codex', '/mnt/archive/legacy-crm', { title: '读懂旧的客户系统', outside: true })
  for (const { state } of [...world.sessions.values()].filter(
    ({ state }) => state.project_id === 'acme-web',
  )) {
    if (!state.side_chat) inProject(0, { id: state.thread_id, title: state.title })
  }
  // The limit counts the threads added above, so more sessions mean fewer fillers.
  for (let index = 0; world.threads.length < 250; index++) {
    // Index 11, 23 and so on also leave 2 when divided by 3, so the archived fillers all land in
    // experiments.
    const archived = index % 12 === 11
    if (index % 3 === 2 || index > 230) {
      add('codex', `/home/deploy/experiments/try-${String(index).padStart(3, '0')}`, { archived })
    } else inProject(index, { archived })
  }
  add('claude', '/srv/apps/tools/data-import', { id: 'thread-error-codes', title: '整理导入脚本的错误码' })
  // Odd numbers share one folder; even ones get a folder each.
  for (let index = 1; index < 30; index++) {
    add('claude', index % 2 ? '/home/deploy/handbook' : `/home/deploy/notes/week-${index}`)
  }
}

const exchange = (title: string) => [
  `${title}。先看代码，不要急着改。`,
  '看完了。有两处值得动手：\n\n1. 重试没有上限，失败时会一直占着连接；\n2. `retry()` 的错误被吞掉了，日志里看不到原因。',
  '两处都改，并跑一遍测试。',
  '已经改好：\n\n```ts\nawait retry(send, { times: 3, onError: report })\n```\n\n42 条测试全部通过。',
]

/** 300 messages. Between them lie stretches of tool calls, of which the history shows nothing. */
function longHistory(): (string | null)[] {
  // Pages 50, 100 and 150 are each followed by two nulls. The last pair is the newest part, so
  // reading the history begins with two empty pages.
  return Array.from({ length: 150 }, (_, index) => [
    `迁移第 ${index + 1} 个页面。`,
    `第 ${index + 1} 个页面已经迁到新的组件库，截图对比没有差异。`,
    ...(index % 50 === 49 ? [null, null] : []),
  ]).flat()
}
