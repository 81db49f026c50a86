/*
 * Sets up three groups: one full of history and work in progress, one paused with a single
 * message, and one that is outdated and has no members. Each crew member first gets a session with
 * a long past, and the groups then refer to these sessions by id. The busy group is filled in
 * order of time: finished rounds, conclusions, a live task for the tester, and last the goals and
 * assets, which build on the messages and members already there.
 */
import type { GroupMessage } from '../../../src/groups/types'
import { dispatch, rounds } from '../groups/dispatch'
import { type HostGroup, type HostMember, type HostTask, nowOf, post } from '../groups/records'
import { seedGroup } from '../groups/seeds'
import { addSession, sessionOf, update, type World } from '../world'
import { demoId } from './demo-id'
import { usualSettings } from './models'
import { type PastItem, writePast } from './past'

const minute = 60
const hour = 60 * minute
const day = 24 * hour

const topics = [
  '登录回调',
  '退出登录',
  '令牌刷新',
  '短信验证',
  '扫码登录',
  '会话过期',
  '多端互踢',
  '找回密码',
]

/**
 * The order counts: busy unpacks the members as architect, reviewer and tester, and the paused
 * group takes the second one. The id gives the session its id and also picks the wording of the
 * answers.
 */
const crew = [
  {
    id: 'architect',
    name: '架构师',
    project: 'acme-web',
    role: '拆分任务，给出方案，把握整体结构。',
    color: '#5285df',
  },
  {
    id: 'reviewer',
    name: '审查员',
    project: 'data-import',
    role: '审查实现，独立核对测试和边界条件。',
    color: '#bd70d5',
  },
  { id: 'tester', name: '测试员', project: 'acme-web', role: '补齐测试，在弱网下重放。', color: '#269b86' },
]

/** A busy group, a paused one, and an empty one on an older connector's terms. */
export function demonstrateGroups(world: World): void {
  for (const { id, name, project } of crew) {
    // The inner id is the project's and hides the member's. A project missing from the world would
    // make this throw.
    const { agent } = world.projects.find(({ id }) => id === project)!
    const session = addSession(world, {
      id: demoId(id),
      project_id: project,
      title: `登录改造组 · ${name}`,
      ...usualSettings(agent),
    })
    // Each round is a pair, so 48 rounds flatten to 96 items.
    const past = Array.from({ length: 48 }, (_, round): PastItem[] => [
      { type: 'userMessage', text: question(round) },
      { type: 'agentMessage', text: answer(id, round) },
    ])
    writePast(world, session, past.flat(), { ago: 40 * minute })
  }
  const members = crew.map(({ id, name, role, color }) => ({
    id,
    session_id: demoId(id),
    name,
    role,
    color,
    hasTools: id !== 'reviewer',
  }))
  busy(world, seedGroup(world, { id: 'a1'.repeat(16), name: '登录改造组', members }))

  const paused = seedGroup(world, {
    id: 'b2'.repeat(16),
    name: '文档整理组',
    paused: true,
    members: members.slice(1, 2),
  })
  // No sender is given, which is how a person's message is told from a member's here.
  const held = post(world, paused, undefined, {
    text: '把部署说明的目录理一遍。',
    created: nowOf(world) - day,
  })
  dispatch(world, paused, held, paused.members[0]!)

  seedGroup(world, { id: 'c3'.repeat(16), name: '旧版服务上的群', outdated: true }).created -= 9 * day
}

/**
 * The 8 topics repeat: round 8 starts again with the first one.
 */
const topic = (round: number) => topics[round % topics.length]
const question = (round: number) => `第 ${round + 1} 轮：检查${topic(round)}在弱网下的表现。`

function answer(member: string, round: number): string {
  if (member === 'reviewer') return `核对了${topic(round)}的改动，边界条件没有遗漏。`
  // The loss runs through 5, 10, 15 and 20 percent and starts over every four rounds.
  return `${topic(round)}在丢包 ${5 + (round % 4) * 5}% 时仍能完成，重试沿用同一个 \`state\`。`
}

function busy(world: World, group: HostGroup): void {
  const [architect, reviewer, tester] = group.members as [HostMember, HostMember, HostMember]
  // Not one of group.members: this copy of the tester appears as the author of one answer and in
  // the task for it, like someone who has left.
  const former: HostMember = { ...tester, id: 'former', session_id: '', name: '实习生' }
  // Each message moves this clock on by 5 minutes. The 80 rounds of 3 messages take 20 of the 21
  // hours, and the three that follow end 45 minutes ago. Three more rounds would bring those up to
  // the present, past the tester's message of two minutes ago.
  let created = nowOf(world) - 21 * hour
  const say = (from: HostMember | undefined, text: string, fields: Partial<GroupMessage> = {}) =>
    post(world, group, from, { text, created: (created += 5 * minute), ...fields })
  // Records a task as already delivered and answered, without dispatching it. The fields come
  // last, so the reviewer's failed delivery can clear work and replied.
  const ended = (message: GroupMessage, member: HostMember, fields: Partial<HostTask> = {}) =>
    group.tasks.push({
      message,
      member,
      root: message.id,
      depth: 0,
      status: 'sent',
      work: 'completed',
      replied: true,
      ...fields,
    })

  for (let round = 0; round < 80; round++) {
    const asked = say(undefined, question(round))
    for (const member of [round === 77 ? former : architect, reviewer]) {
      say(member, answer(member.id, round), { reply_to: asked.id })
      ended(asked, member)
    }
  }

  const picture = {
    kind: 'image' as const,
    name: '4f1c0a7be2d94c5f8a36b1e07d52c9aa.png',
    displayName: '失败率.png',
  }
  const last = say(undefined, '对照这张图，给出上线前的结论。', { attachments: [picture] })
  ended(last, architect)
  ended(last, reviewer, {
    status: 'failed',
    work: undefined,
    replied: false,
    error: '投递时连接中断，未收到成员的接收回执。',
  })
  const conclusion =
    '可以上线，条件有两个：\n\n1. 回调超时放宽到 **10 秒**；\n2. 先灰度 10%，成功率 $p \\ge 0.995$ 再放量。'
  for (const [member, text, reply_to] of [
    [reviewer, '第 1 轮留下的疑问已经核实，不影响上线。', group.messages[0]!.id],
    [architect, conclusion, last.id],
  ] as const) {
    // Read before the message is posted, so the link ties the message to the point its author's
    // session had reached by then.
    const event_seq = sessionOf(world, member.session_id).seq
    group.links.push({ seq: say(member, text, { reply_to }).seq, session_id: member.session_id, event_seq })
  }

  const testing = sessionOf(world, tester.session_id)
  update(testing, { completion_seq: 0 })
  // Matches the time of the message below, so the session and the group agree on when the work
  // began.
  testing.ago = 2 * minute
  dispatch(
    world,
    group,
    say(undefined, '@测试员 补上弱网的集成测试，需要审批就问我。', { created: nowOf(world) - 2 * minute }),
    tester,
  )

  setGoals(group)
  shareAssets(world, group)
}

function setGoals(group: HostGroup): void {
  // Goals and rounds are paired by position. There must be at least as many rounds as goals, six
  // here, or reading the id throws.
  const latest = rounds(group).slice(-6)
  const goals = [
    ['短信验证的重试策略', 'cancelled', '改由供应商处理。'],
    ['扫码登录不再重复授权', 'completed', '三种网络下都已核对。'],
    ['会话过期时保留草稿', 'paused', ''],
    ['找回密码在弱网下可用', 'active', ''],
    ['给出上线结论', 'active', ''],
    ['弱网集成测试全部通过', 'active', ''],
  ] as const
  group.goals = goals.map(([title, state, resolution], at) => ({
    id: `goal-${at + 1}`,
    root_id: latest[at]!.id,
    title,
    criteria: '丢包 20% 时成功率不低于 99.5%。\n改动有测试，并经另一位成员核对。',
    state,
    resolution,
    revision: 1,
  }))
}

function shareAssets(world: World, group: HostGroup): void {
  const files = [
    ['旧的备份', '/home/deploy/backup.bin', 70 * day],
    ['齿轮模型', 'models/齿轮.stl', 45 * day],
    ['季度回顾', 'docs/季度回顾.pptx', 20 * day],
    ['登录统计', 'docs/登录统计.xlsx', 4 * day],
    ['发布方案', 'docs/发布方案.docx', day],
    ['封面', 'public/cover.png', 2 * hour],
    ['登录超时报告', 'docs/登录超时报告.pdf', hour],
    ['项目说明', 'README.md', 20 * minute],
  ] as const
  group.assets = files.map(([title, path, age], at) => {
    // Members take turns as senders: with three of them, the files at 0, 3 and 6 come from the
    // first.
    const member = group.members[at % group.members.length]!
    const source = {
      source_name: member.name,
      source_agent: sessionOf(world, member.session_id).state.agent,
      source_kind: 'file',
    }
    // A relative path lies in the acme-web project and gets source fields. An absolute one, such
    // as the old backup, gets none, because spreading false adds nothing.
    const inProject = !path.startsWith('/')
    return {
      id: `asset-${at + 1}`,
      title,
      name: path.split('/').at(-1)!,
      created: nowOf(world) - age,
      sender: member.id,
      ...(inProject && { ...source, source_project: 'acme-web', source_path: path }),
      // The disk is read when the bytes are asked for, not when the group is set up.
      bytes: () => world.disk.read(inProject ? `/srv/apps/acme-web/${path}` : path),
    }
  })
}
