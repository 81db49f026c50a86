import { createHash } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { strFromU8, unzipSync } from 'fflate'
import type { SetupAction, SetupCommandLog } from '../../src/shell/bridge'
import { within } from '../core/connectors'
import type { MachineReply } from '../core/platform'

/**
 * Runs a fixed command line on the server, with `input` on its standard input, and resolves when it has
 * ended. Rejects when the connection is lost, and after a minute in which neither the end has come nor a `mark`.
 */
export type Exec = (
  command: string,
  input: string,
  onOutput?: (text: string) => void,
) => Promise<{ code: number; stdout: string; stderr: string }>

export interface SetupHost {
  exec: Exec
  /** Native Windows. Behind WSL there is a Linux. */
  windows: boolean
  connector?: ConnectorPackage
  /** Where only the login shell finds Python: its command, once it is known. */
  python?: string
}

export interface ConnectorPackage {
  version: string
  sha256: string
  /** In Base64. */
  zip: string
}

/** A marked line of the script's output. Whatever else a login prints is passed over. */
interface Message {
  started?: boolean
  progress?: { percent: number; label: string }
  reply?: MachineReply
}

/** Begins a line of the script's own. A login may say anything before, or show a menu and run no script at all. */
export const mark = '@@vantle '
const logLimit = 64 * 1024
/** What is kept of a command's output, in characters. */
export const longestOutput = 16 * 2 ** 20
const pythonLimit = 15 * 60_000
const scriptFolder = join(import.meta.dirname, 'host_setup')
const provisioning = join(import.meta.dirname, '../../src/servers/provisioning')

/** An old Python needs a locale to know any letter outside ASCII, and a command over SSH often has none. */
const python3 = 'env LC_CTYPE=C.UTF-8 python3'

/** In the words of Linux, of Node, of Python and of a Chinese system. */
const fullDisk =
  /No space left on device|ENOSPC|Disk quota exceeded|No usable temporary directory|设备上没有空间|超出磁盘限额/

type Progress = (percent: number, label: string) => void

/**
 * Has the server carry out one action. A refusal or a failure there is a reply without `ok`; only a lost
 * line rejects, and then nobody knows how far the action has come.
 */
export async function runHostSetup(
  host: SetupHost,
  action: SetupAction,
  body: object,
  progress: Progress,
): Promise<MachineReply> {
  const reply = await carryOut(host, action, body, progress)
  const lacksSpace = !reply.ok && reply.logs?.some(({ output }) => fullDisk.test(output ?? ''))
  return lacksSpace ? { ...reply, error: '服务器的磁盘已满，请先清理出空间再试' } : reply
}

async function carryOut(
  host: SetupHost,
  action: SetupAction,
  body: object,
  progress: Progress,
): Promise<MachineReply> {
  if (action === 'install' && 'tool' in body && body.tool === 'python' && !host.windows) {
    return installPython(host.exec)
  }
  const _bundle = action === 'deploy' && host.windows ? host.connector : undefined
  const heard: Message = {}
  const listen = messageReader(message => {
    Object.assign(heard, message)
    if (message.progress) progress(message.progress.percent, message.progress.label)
  })
  const script = program(host.windows, { ...body, action, _bundle })
  // Without -I, a `json.py` in the home folder would run in place of the library's.
  const run = (python: string) => logged(host.exec, `${python} -I -`, script, listen)
  let log = await run(host.windows ? 'python' : (host.python ?? python3))
  if (!host.windows && log.exitCode === 127) {
    host.python = await loginPython(host.exec)
    if (host.python) log = await run(host.python)
  }
  if (heard.reply) return heard.reply
  if (heard.started) return { ok: false, error: '远端脚本中途结束，结果未知；请重新检测', logs: [log] }
  // Windows has no one status for a missing program: cmd, PowerShell and the Store's stand-in all differ.
  if (host.windows || (log.exitCode === 127 && !host.python)) return withoutPython(host, action, log)
  const words = lastWords(log.output) || '登录后没有运行命令，请检查登录 Shell 和 .bashrc 等启动文件'
  return { ok: false, error: `无法在服务器上运行 Python：${words}`, logs: [log] }
}

/** Reads the ZIP of a connector: `server/`, `requirements.lock` and `VERSION`. */
export function readConnectorPackage(path: string): ConnectorPackage {
  const names: string[] = []
  try {
    const bytes = readFileSync(path)
    const { VERSION } = unzipSync(bytes, { filter: ({ name }) => names.push(name) > 0 && name === 'VERSION' })
    const version = VERSION ? strFromU8(VERSION).trim() : ''
    const whole = names.includes('requirements.lock') && names.some(name => name.startsWith('server/'))
    if (!whole || !/^\d+\.\d+\.\d+$/.test(version)) throw new Error('incomplete')
    const sha256 = createHash('sha256').update(bytes).digest('hex')
    return { version, sha256, zip: bytes.toString('base64') }
  } catch (cause) {
    const wanted = '含 server/、requirements.lock 和 VERSION（如 1.2.3）的 ZIP 文件'
    throw new Error(`${path} 不是连接服务安装包：VANTLE_CONNECTOR 应指向${wanted}`, { cause })
  }
}

/** The script and its call as one text. The body is data to it, whatever it holds. */
function program(windows: boolean, body: object): string {
  const module = windows ? ['remote_windows.py', 'remote_windows_deploy.py'] : []
  const script = readdirSync(scriptFolder).filter(name => name.endsWith('.py'))
  const files = [
    ...module.map(name => join(provisioning, name)),
    ...script.sort().map(name => join(scriptFolder, name)),
  ]
  const call = `main('${Buffer.from(JSON.stringify(body)).toString('base64')}')\n`
  // A start file may put another shell in the place of Python's. That would run it line by line, and ends here.
  return ["'exit'", ...files.map(file => readFileSync(file, 'utf8')), call].join('\n')
}

/** Takes output in pieces as they come, and tells of each whole marked line. */
function messageReader(hear: (message: Message) => void): (text: string) => void {
  let line = ''
  return text => {
    const [end = '', ...begun] = text.split('\n')
    // Joined to it piece by piece, so that an endless line costs no more than a short one.
    if (line.length < longestOutput) line += end
    for (const next of begun) {
      const message = line.startsWith(mark) ? parsed<Message>(line.slice(mark.length)) : undefined
      if (message) hear(message)
      line = next
    }
  }
}

/** The command of a Python that the user's login shell finds, and a bare command doesn't. */
async function loginPython(exec: Exec): Promise<string | undefined> {
  const { stdout } = await exec('sh -s', `"$SHELL" -ilc 'command -v python3' </dev/null\n`)
  const path = lastLine(stdout)
  return /^\/[^']+$/.test(path) ? python3.replace('python3', `'${path}'`) : undefined
}

async function installPython(exec: Exec): Promise<MachineReply> {
  const script = readFileSync(join(provisioning, 'remote_python.sh'), 'utf8')
  let output = ''
  // A package manager may wait for a lock for ever, and a shell script can set it no limit.
  const log = await within(pythonLimit, () =>
    logged(exec, 'sh -s', `echo '${mark}'\n${script}`, text => (output = (output + text).slice(-logLimit))),
  )
  const verdict = parsed<MachineReply>(lastLine(output))
  if (log.exitCode === 0 && verdict?.ok) return { ...verdict, logs: [log] }
  return { ok: false, error: `Python 安装失败：${lastLine(log.output) || '请查看执行日志'}`, logs: [log] }
}

async function withoutPython(
  host: SetupHost,
  action: SetupAction,
  log: SetupCommandLog,
): Promise<MachineReply> {
  const advice = host.windows
    ? '远端没有 Python，请先在 Windows 上安装 Python 3.10+ 并加入 PATH'
    : '远端没有 Python 3，请先安装“Python 3 / venv”'
  if (action === 'docker') return { ok: true, needsPython: true, message: advice, logs: [log] }
  if (action !== 'detect') return { ok: false, error: advice, logs: [log] }

  const command = host.windows ? 'cmd /c echo Windows %PROCESSOR_ARCHITECTURE% %USERNAME%' : 'sh -s'
  const { stdout } = await host.exec(command, 'echo; echo $(uname -s) $(uname -m) $(id -un)\n')
  const [name = '', arch = '', ...user] = lastLine(stdout).split(' ')
  return {
    ok: true,
    message: `${advice}；其他工具尚未检测`,
    system: { name, arch, user: user.join(' '), python: '未安装' },
    tools: { python: { installed: false, version: '' } },
    service: {},
    logs: [log],
  }
}

async function logged(
  exec: Exec,
  command: string,
  input: string,
  onOutput: (text: string) => void,
): Promise<SetupCommandLog> {
  const began = Date.now()
  const { code, stdout, stderr } = await exec(command, input, onOutput)
  // Half a reply may hold a token. The zeros are wsl.exe's, which speaks UTF-16 when it speaks for itself.
  const said = stdout.split('\n').filter(line => !line.startsWith(mark))
  const text = Buffer.from([...said, stderr].join('\n').replaceAll('\0', '').trim())
  const output = text.subarray(-logLimit).toString()
  return { command, output, exitCode: code, durationMs: Date.now() - began }
}

function parsed<T>(text: string): T | undefined {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** fish, which a start file may put in the place of a command, reads what was meant for that, and ends with an arrow. */
export const lastWords = (text: string) => (/\p{L}/u.test(lastLine(text)) ? lastLine(text) : '')

export function lastLine(text: string): string {
  return text.trim().split('\n').at(-1)?.trim() ?? ''
}
