/*
 * Shows and changes the Git identity of the host's user and the host's SSH key for GitHub.
 * Everything is drawn from the last status read, with two things laid over it: the identity draft
 * and the chosen port, which stay in the workspace state until an action sends them. Each button
 * starts a remote run, and the views are drawn anew from what the state then holds. Until a status
 * has been read, only a report and a refresh button appear.
 */
import { html, nothing } from 'lit-html'
import type { GithubStatus } from '../../../shell/bridge'
import { clockTime } from '../../../shell/dates'
import { tabs, textField } from '../../../shell/frame/fields'
import { toast } from '../../../shell/frame/notices'
import { commandButton, iconButton } from '../../../shell/frame/parts'
import { openOutside } from '../../../shell/links'
import { copyText, dotted } from '../../../shell/text'
import { renderServerView } from '../../server-view'
import { draftFields, missingReport, refreshButton, section, submitted } from '../parts'
import { runRemoteSetup, saveDraft } from '../remote-setup'
import type { ServerWorkspace } from '../state'

/** Where a person gives GitHub a new public key. */
const newKeyPage = 'https://github.com/settings/ssh/new'

const ports = { '22': '标准 · 22', '443': '备用 · 443' }

/** Under which name the host's user commits, and the host's own key for GitHub. */
export function githubView(state: ServerWorkspace) {
  const { github, busy } = state
  const refresh = refreshButton('刷新 GitHub 配置', busy, () => readGithub(state))
  if (!github)
    return html`${section('GitHub', missingReport(busy, '正在读取配置…', '尚未读取配置'), refresh)}`
  // The port chosen on the page goes before the one the host reports, and anything other than 443
  // counts as 22. With 443 on the host and no choice made this gives 443; after a tap on the
  // standard tab it gives 22.
  const port = (state.githubPort ?? github.port) === 443 ? 443 : 22
  return html`${section('Git 身份', identityView(state, github), refresh)}
    ${section('GitHub SSH', sshView(state, github, port), keyButton(state, github, port))}`
}

export const readGithub = (state: ServerWorkspace) => runRemoteSetup(state, 'github-status', {})

function identityView(state: ServerWorkspace, github: GithubStatus) {
  // Builds the identity in layers: the newest status in the state, or the one this view was drawn
  // with, and over it only the fields that were edited. It looks at the state when called, so a
  // name typed here is joined to an email that another device set in the meantime.
  const identity = (entered: ServerWorkspace['githubDraft']) => {
    const { name = '', email = '' } = state.github ?? github
    return { name, email, ...entered }
  }
  const field = draftFields(state, 'githubDraft', identity(state.githubDraft))
  const limits = { required: true, maxLength: 320, disabled: state.busy }
  // Runs after saveDraft has read the status again, so the comparison is with the host's present
  // values. An identity that already matches needs no run, and true is returned as for one that
  // worked.
  async function send(entered: ServerWorkspace['githubDraft']): Promise<boolean> {
    const { github: now = github } = state
    const { name, email } = identity(entered)
    if (name !== now.name || email !== now.email)
      return runRemoteSetup(state, 'github-identity', { name, email })
    toast('配置未变更')
    return true
  }
  const save = () => saveDraft(state, 'githubDraft', 'github-status', send)
  return html`<form id="github-identity-form" class="workspace-form" @submit=${submitted(save)}>
    <p class="note">${github.gitInstalled ? '当前服务器用户 · 全局配置' : '服务器未安装 Git'}</p>
    ${textField({ id: 'github-name', label: '用户名', plain: true, ...limits, ...field('name') })}
    ${textField({ id: 'github-email', label: '邮箱', type: 'email', ...limits, ...field('email') })}
    ${commandButton({ text: '保存 Git 身份', icon: 'check', disabled: state.busy || !github.gitInstalled })}
  </form>`
}

const hasOpenSsh = ({ sshInstalled, keygenInstalled }: GithubStatus) => sshInstalled && keygenInstalled

function keyButton(state: ServerWorkspace, github: GithubStatus, port: number) {
  return iconButton({
    id: 'github-keygen',
    icon: 'key',
    name: github.publicKey ? undefined : 'offer',
    title: github.publicKey ? '读取已有专用密钥' : '生成 GitHub 专用密钥',
    disabled: state.busy || !hasOpenSsh(github),
    // One action stands behind both titles, so whether a key is read or made is settled on the
    // host and not by this button.
    click: () => runRemoteSetup(state, 'github-keygen', { port }),
  })
}

function sshView(state: ServerWorkspace, github: GithubStatus, port: number) {
  // Both actions need a key that exists, so they stay disabled until the status brings a public
  // one.
  const disabled = state.busy || !github.publicKey
  const run = (action: 'github-apply' | 'github-test') => runRemoteSetup(state, action, { port })
  function choosePort(chosen: string): void {
    // The tabs hand over their key as text, and the choice between the ports compares with the
    // number 443, so '443' has to be converted. Choosing changes only the page; the host learns
    // the port from the next action.
    state.githubPort = Number(chosen)
    renderServerView()
  }
  return html`<div class="workspace-form">
    <p class="note">${hasOpenSsh(github) ? 'Ed25519 · 无口令专用密钥，仅保存在服务器' : '缺少 OpenSSH（ssh / ssh-keygen）'}</p>
    ${github.publicKey ? keyView(github) : html`<p>尚无专用密钥</p>`}
    ${tabs(ports, `${port}` as keyof typeof ports, choosePort, state.busy, 'GitHub SSH 端口')}
    <p class="note">${github.configured ? `已应用 GitHub SSH 配置 · ${github.port} 端口` : '未应用 GitHub SSH 配置'}</p>
    ${github.connection ? testView(github.connection) : nothing}
    <div class="button-pairs">
      ${commandButton({ id: 'github-apply', text: '应用密钥', disabled, click: () => run('github-apply') })}
      ${commandButton({
        id: 'github-test',
        text: '检验连接',
        primary: true,
        disabled,
        click: () => run('github-test'),
      })}
    </div>
  </div>`
}

function keyView({ publicKey, fingerprint, keyPath }: GithubStatus) {
  return html`<label class="field">公钥
      <textarea id="github-public-key" class="source" rows="3" readonly spellcheck="false"
        .value=${publicKey}></textarea>
    </label>
    <div class="toolbar">
      <p class="note mono">${fingerprint}<br>${keyPath}</p>
      ${iconButton({ icon: 'copy', title: '复制 GitHub 公钥', click: () => copyText(publicKey) })}
      ${iconButton({
        icon: 'external-link',
        title: '打开 GitHub SSH 密钥设置',
        click: () => openOutside(newKeyPage),
      })}
    </div>`
}

/**
 * The port and time belong to the last test, so they can differ from the tab now chosen. The time
 * comes in seconds and is multiplied by 1,000 for the clock; the account is named only when the
 * test passed.
 */
function testView({ ok, account, port, checkedAt }: NonNullable<GithubStatus['connection']>) {
  const outcome = ok ? dotted('验证通过', account) : '验证未通过'
  return html`<p id="github-connection" class=${ok ? 'note' : 'form-error'}>
    ${outcome} · ${port} · ${clockTime(checkedAt * 1_000, '—')}
  </p>`
}
