/*
 * Puts a `Native` object into the page that answers the app's calls with generated data, through
 * the global `nativeReply`. Probes are answered at once until `holdProbes` is called; from then on
 * their answers queue in `heldProbes`, and each `answerProbe` lets the oldest one go. Counters
 * shared by the calls make successive answers differ, so the page has something new to draw.
 */
import type { NativeBridge, ServerProfile, ServerSnapshot } from '../../src/shell/bridge'

// A native part with ten busy servers, whose answers wait for the bench's word.

const profiles = Array.from({ length: 10 }, (_, at) => ({
  ...{ id: `s${at}`, name: `服务器 ${at}`, host: `10.0.0.${at}`, port: 22, username: 'deploy', auth: 'key' },
  ...{ apiUrl: 'ssh://127.0.0.1:18866', paired: true },
})) as ServerProfile[]

const projects = Array.from({ length: 10 }, (_, at) => ({
  id: `p${at}`,
  name: `project-${at}`,
  path: `/srv/${at}`,
}))
/**
 * Shown in the titles at 0, 50, 100 and 150 alone: from one snapshot to the next, 4 of the 200
 * titles change and the others stay equal.
 */
let round = 0
const sessions = () =>
  Array.from({ length: 200 }, (_, at) => ({
    ...{ id: `c${at}`, project_id: `p${at % 10}`, agent: 'codex', status: 'completed' },
    ...{
      title: `会话 ${at}${at % 50 ? '' : ` · 第 ${round} 轮`}`,
      completion_seq: at % 7,
      updated: 1e9 - at,
    },
  }))

function snapshot(): ServerSnapshot {
  round++
  const status = { version: '1.4.2' }
  return {
    ssh: 'reachable',
    agent: 'online',
    status,
    checkedAt: Date.now(),
    projects,
    sessions: sessions(),
  } as never
}

/**
 * A line is 49 bytes in UTF-8, so 4,200 of them make about 206 KB.
 */
const output = 'Collecting uvicorn==0.30.1 … 已下载 62.4 kB\n'.repeat(4_200)
const heldProbes: (() => void)[] = []
let holdsProbes = false
let percent = 0

/**
 * The timer puts the answer into a later task, after the call that asked for it has returned.
 */
const reply = (id: string, answer: unknown) =>
  setTimeout(() =>
    (globalThis as unknown as { nativeReply(...args: unknown[]): void }).nativeReply(id, answer),
  )

globalThis.Native = {
  settings: () => JSON.stringify({ profileId: 's0', paired: true }),
  appInfo: () => JSON.stringify({ connectorVersion: '1.4.2' }),
  profiles: id => reply(id, { profiles, activeId: 's0' }),
  requestForProfile: (id, _profile, _method, path) =>
    reply(
      id,
      path.startsWith('/projects') ? projects : path.startsWith('/sessions') ? sessions() : { data: [] },
    ),
  // The snapshot is made when the probe is asked for, not when it is let go, so held answers keep
  // the rounds in which they were asked.
  serverProbe(id) {
    const found = snapshot()
    if (holdsProbes) heldProbes.push(() => reply(id, found))
    else reply(id, found)
  },
  // A deploy gets no reply and so stays under way, while each call for its progress finds a
  // percentage one higher.
  remoteSetup: (id, _profile, action) => action === 'deploy' || reply(id, { ok: true, logs: [{ output }] }),
  remoteSetupProgress: () => JSON.stringify({ percent: ++percent, label: '正在安装' }),
} satisfies NativeBridge

export const holdProbes = () => (holdsProbes = true)
export const answerProbe = () => heldProbes.shift()?.()
