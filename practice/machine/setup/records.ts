import type {
  CodexDefaults,
  GithubStatus,
  ManagementJob,
  SetupCommandLog,
  TmuxOptions,
  ToolId,
} from '../../../src/shell/bridge'

/** All that remote setup can see and change on a made-up machine. */
export interface SetupRecords {
  /** The version of each tool that is installed. */
  tools: Partial<Record<ToolId, string>>
  /** Why a tool can't be installed. */
  failingInstalls: Partial<Record<ToolId, string>>
  codex: CodexDefaults
  tmux?: TmuxOptions
  /** `account` is whose key it is at GitHub. Empty: nobody has added it there. */
  github: Pick<GithubStatus, 'name' | 'email' | 'publicKey' | 'configured' | 'port' | 'connection'> & {
    account: string
  }
  dockerRuns: boolean
  containers: Container[]
  composeProjects: { name: string; path: string; content: string }[]
  /** Newest first. */
  jobs: ManagementJob[]
  /** Its connector updates itself in a job, unless the deploy asks for SSH. */
  updatesInBackground: boolean
}

export interface Container {
  name: string
  image: string
  running: boolean
  ports?: string
  /** Of Compose. */
  project?: string
  service?: string
}

/** What an action knows of its machine. */
export interface Run {
  records: SetupRecords
  windows: boolean
  /** Makes up a command that takes a while, and logs it. */
  command(command: string, output?: string, ms?: number): Promise<void>
  progress(percent: number, label: string): void
}

/** The machine says no. The text is the reply's error. */
export class SetupRefusal extends Error {}

export function check(condition: unknown, refusal: string): asserts condition {
  if (!condition) throw new SetupRefusal(refusal)
}

export const latestTools: Record<ToolId, string> = {
  python: '3.12.3',
  tmux: '3.4',
  docker: '27.3.1',
  codex: '0.58.0',
  claude: '2.1.303',
  'cc-switch': '5.11.2',
  node: '22.11.0',
  npm: '10.9.0',
}

/** A machine that is ready for agents, and has nothing else. */
export function plainRecords(): SetupRecords {
  const { python, tmux, codex, claude, node, npm } = latestTools
  return {
    tools: { python, tmux, codex, claude, node, npm },
    failingInstalls: {},
    codex: {},
    github: { name: '', email: '', publicKey: '', configured: false, port: 22, account: 'practice' },
    dockerRuns: true,
    containers: [],
    composeProjects: [],
    jobs: [],
    updatesInBackground: false,
  }
}

export function practiceLog(command: string, output = '', durationMs = 0): SetupCommandLog {
  return { command, output: `${output}\n（练习：这条命令并未真正执行）`.trim(), exitCode: 0, durationMs }
}

export const unixTime = () => Math.floor(Date.now() / 1_000)
