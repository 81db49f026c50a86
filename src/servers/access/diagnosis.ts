/*
 * Checks from this device, stage by stage, whether a server can be reached, and shows the results
 * as they come in. `showServerDiagnostics` owns the page and a single list of checks; `runStages`
 * decides which stages run and adds the skipped ones, while `runStage` asks the device and appends
 * its answers. The summary, the rows and the report to copy are all derived from that list. Stages
 * run one after another, because later ones depend on what earlier ones have found.
 */
import './access.css'
import { html, nothing } from 'lit-html'
import { listOf } from '../../shell/border'
import type { DiagnosisCheck, DiagnosisStage, ServerProfile } from '../../shell/bridge'
import { dateAndTime } from '../../shell/dates'
import { openPage } from '../../shell/frame/dialog'
import { icon } from '../../shell/frame/icons'
import { commandButton, iconButton, note } from '../../shell/frame/parts'
import { copyText, dotted } from '../../shell/text'
import { nativeCall } from '../../shell/transport'
import { amount } from '../host-values'
import { defaultAgentPort, serverProfile } from '../profiles'
import { diagnosisFor } from './diagnosis-advice'

/**
 * Must be the very name that the device gives to its login check, since `passed` compares names. A
 * skipped login is listed under it as well.
 */
const loginCheck = 'SSH · 身份验证'

/** Follows the way of a connection from this device to a server, and says where it ends. */
export async function showServerDiagnostics(id: string, back: () => void): Promise<void> {
  const profile = serverProfile(id)
  if (!profile) return
  const page = openPage('server-diagnostics', '连接诊断', { back, top: true })
  // An app without this call gets no stages, only the request to update, and both buttons stay
  // disabled.
  const able = Boolean(globalThis.Native?.serverDiagnose)
  // Appended to in place and never replaced, so `draw`, `copy` and `runStages` all see the same
  // results.
  const checks: DiagnosisCheck[] = []
  const copy = () => copyText(reportOf(profile, checks))
  // Starts over with a new page call and an empty list, so old results do not mix with new ones.
  const retry = () => showServerDiagnostics(id, back)

  /** `running` names the stage that is under way. */
  const draw = (running = '') => {
    // While a stage runs, copying and retrying are disabled. This keeps a half-finished report
    // from being copied and a second run from starting beside the first.
    const ended = able && !running
    const summary = ended
      ? summaryOf(checks)
      : able
        ? '正在从本机检查连接…'
        : '请更新 Android App 后使用本机连接诊断。'
    page.draw(html`<div class="toolbar">
        <div class="facts">
          <b class="cut">${profile.name}</b><span class="mono cut">${profile.host}:${profile.port}</span>
        </div>
        ${iconButton({
          id: 'diagnostic-copy',
          icon: 'copy',
          title: '复制诊断报告',
          disabled: !ended || !checks.length,
          click: copy,
        })}
        ${iconButton({
          id: 'diagnostic-retry',
          icon: 'refresh-cw',
          title: '重新诊断',
          disabled: !ended,
          click: retry,
        })}
      </div>
      <p class="note">检测来源 · 当前设备网络</p>
      <p id="diagnostic-summary" role="status">${summary}</p>
      <ol id="server-diagnostic-checks" class="line" aria-label="连接检查结果">
        ${checks.map(checkView)}
        ${running ? html`<li>${icon('loader-circle', 'spin')}<span>${running}</span></li>` : nothing}
      </ol>
      ${commandButton({ id: 'diagnostic-back', text: '返回服务器菜单', icon: 'arrow-left', click: back })}`)
  }

  // Draws before asking, so the label spins during the wait. The answers appear with the next
  // draw, which is that of the following stage or the last one.
  async function runStage(stage: DiagnosisStage, label: string): Promise<void> {
    draw(label)
    // One stage may bring several checks.
    checks.push(...listOf((await page.reply(nativeCall('serverDiagnose', id, stage))).checks))
  }

  try {
    // An error in any stage ends the run. The checks gathered so far remain, and the failure is
    // added as one more, so the closing draw has something to show in either case.
    if (able) await runStages(profile, checks, runStage)
  } catch {
    checks.push({ name: '诊断请求', state: 'failed', code: 'connection', detail: '诊断未能完成，请重试' })
  }
  draw()
}

/** A stage whose way is barred by an earlier one is listed as not checked. */
async function runStages(
  { apiUrl = '', agentPort = defaultAgentPort }: ServerProfile,
  checks: DiagnosisCheck[],
  run: (stage: DiagnosisStage, label: string) => Promise<void>,
): Promise<void> {
  // A check that was never reported counts as not passed, so a missing answer bars the way just as
  // a failure does.
  const passed = (name: string) => checks.some(check => check.name === name && check.state === 'passed')
  const skip = (name: string, detail: string) =>
    checks.push({ name, state: 'skipped', code: 'dependency', detail })

  await run('ssh-address', '检查 SSH 地址与端口…')
  if (passed('SSH · TCP')) await run('ssh-auth', '验证 SSH 握手与身份…')
  else skip(loginCheck, 'SSH 地址或端口不可达')

  if (!apiUrl.startsWith('ssh://')) {
    if (apiUrl) await run('agent-address', '检查 Agent 地址与端口…')
    await run('agent', '检查 Agent 的 TLS、配对与状态接口…')
  } else if (passed(loginCheck)) await run('agent', `检查 SSH 隧道与远端 Agent 端口 ${agentPort}…`)
  else skip('Agent · 服务', 'SSH 加密转发依赖 SSH 登录成功')
}

function summaryOf(checks: DiagnosisCheck[]): string {
  const count = (wanted: DiagnosisCheck['state']) => checks.filter(({ state }) => state === wanted).length
  const skipped = count('skipped')
  return dotted(
    '检查完成',
    `${count('passed')} 通过`,
    `${count('failed')} 异常`,
    skipped > 0 && `${skipped} 未检查`,
  )
}

function checkView(check: DiagnosisCheck) {
  const { name, state, detail, elapsedMs } = check
  const failed = state === 'failed'
  // Whatever has neither passed nor failed gets the minus sign.
  const mark =
    state === 'passed' ? icon('circle-check', 'ok') : failed ? icon('circle-alert', 'bad') : icon('minus')
  const advice = html`<p class=${failed ? 'banner bad' : 'note'}>${dotted(...diagnosisFor(check))}</p>`
  return html`<li>
    ${mark}<b>${name}</b><span class="note mono">${amount(elapsedMs)} ms</span>
    ${note(detail)}
    ${state === 'passed' ? nothing : advice}
  </li>`
}

function reportOf({ name, host, port }: ServerProfile, checks: DiagnosisCheck[]): string {
  const blocks = checks.map(check => {
    const [title, advice] = diagnosisFor(check)
    // A check without a detail keeps an empty line in its place, so the advice stays on the third
    // line.
    const lines = [`${check.name} · ${title} · ${amount(check.elapsedMs)} ms`, check.detail ?? '']
    return (advice ? [...lines, advice] : lines).join('\n')
  })
  const source = '检测来源：当前设备网络（ping 不代表 SSH 或 Agent 可用）'
  // Blank lines part the blocks: four of heading, then one for each check.
  return [`连接诊断 · ${name}`, `${host}:${port}`, source, dateAndTime(Date.now()), ...blocks].join('\n\n')
}
