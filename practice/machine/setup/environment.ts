import type { EnvironmentReport, SetupBody, SetupReply, ToolId, ToolState } from '../../../src/shell/bridge'
import { check, latestTools, type Run, unixTime } from './records'

const gib = 2 ** 30
const onlyInWsl: ToolId[] = ['tmux', 'cc-switch']

export async function detect(run: Run, service: EnvironmentReport['service']): Promise<EnvironmentReport> {
  const { records, windows } = run
  const [name, arch] = windows ? ['Windows', 'AMD64'] : ['Linux', 'x86_64']
  await run.command(windows ? 'ver' : 'uname -sm', `${name} ${arch}`, 400)
  for (const [tool, version] of Object.entries(records.tools))
    await run.command(`${tool} --version`, version, 40)
  const tools = Object.keys(latestTools).map(tool => [tool, toolState(run, tool as ToolId)])
  return {
    ok: true,
    system: { name, arch, user: 'deploy', python: records.tools.python ?? '未安装' },
    tools: Object.fromEntries(tools),
    service,
    codex: records.codex,
    tmux: records.tmux,
  }
}

export function toolState({ records, windows }: Run, tool: ToolId): ToolState {
  if (windows && onlyInWsl.includes(tool)) return { installed: false, version: '', supported: false }
  const version = records.tools[tool] ?? ''
  if (tool !== 'docker') return { installed: !!version, version }
  const daemon = !!version && records.dockerRuns
  return { installed: !!version, version, daemon, access: daemon ? 'direct' : 'unavailable' }
}

export async function install(run: Run, tool: ToolId): Promise<SetupReply<'install'>> {
  const { tools, failingInstalls } = run.records
  const elsewhere = '此组件请在 WSL2 安装；Windows 原生不使用 tmux，CC Switch 可手动安装后检测'
  check(!run.windows || !onlyInWsl.includes(tool), elsewhere)
  if (tools[tool]) return { ok: true }

  const npmPackage = { codex: '@openai/codex', claude: '@anthropic-ai/claude-code' }[tool as string]
  if (npmPackage) for (const needed of ['node', 'npm'] as const) await install(run, needed)
  const manager = run.windows ? 'winget install' : 'apt-get install -y'
  const command = npmPackage ? `npm install --global ${npmPackage}` : `${manager} ${tool}`
  const failure = failingInstalls[tool]
  await run.command(command, failure ?? `Setting up ${tool} (${latestTools[tool]}) ...`, 900)
  check(!failure, `命令执行失败：${failure}`)
  tools[tool] = latestTools[tool]
  return { ok: true }
}

/** Each sample differs a little, as a real one does. */
export async function performance(run: Run): Promise<SetupReply<'performance'>> {
  const { windows } = run
  await run.command(
    windows ? 'Get-CimInstance Win32_OperatingSystem' : 'cat /proc/stat /proc/meminfo',
    '',
    600,
  )
  const about = (value: number) => value * (0.85 + 0.3 * Math.random())
  const usage = (used: number, total: number) => ({
    usedBytes: Math.round(used * gib),
    totalBytes: total * gib,
  })
  const traffic = {
    name: 'eth0',
    receiveBytesPerSecond: Math.round(about(184_000)),
    sendBytesPerSecond: Math.round(about(42_000)),
    receivedBytes: 96 * gib,
    sentBytes: 21 * gib,
  }
  const disks = [
    { path: windows ? 'C:' : '/', ...usage(298.6, 480) },
    { path: windows ? 'D:' : '/data', ...usage(1_710, 1_863) },
  ]
  return {
    ok: true,
    performance: {
      sampledAt: unixTime(),
      cores: 8,
      cpuPercent: Number(about(23).toFixed(1)),
      loadAverage: windows ? [] : [about(1.4), 1.12, 0.96],
      uptimeSeconds: 12 * 86_400 + 5 * 3_600,
      memory: usage(about(9.4), 32),
      swap: windows ? usage(0, 0) : usage(0.2, 4),
      disks,
      network: windows ? [] : [traffic],
    },
  }
}

export async function configureCodex(
  run: Run,
  { model, effort, permission }: SetupBody<'configure-codex'>,
): Promise<SetupReply<'configure-codex'>> {
  await run.command('tee ~/.codex/config.toml')
  run.records.codex = { model: model.trim(), model_reasoning_effort: effort, sandbox_mode: permission }
  return { ok: true, codex: run.records.codex }
}

export async function configureTmux(
  run: Run,
  { history, mouse, status, prefix }: SetupBody<'configure-tmux'>,
): Promise<SetupReply<'configure-tmux'>> {
  check(history >= 1_000 && history <= 200_000, '历史行数应在 1000 到 200000 之间')
  await run.command('tee ~/.tmux.conf')
  run.records.tmux = { history, mouse, status, prefix }
  return { ok: true }
}
