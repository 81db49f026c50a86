import { html, nothing } from 'lit-html'
import type { PortForwardRule } from '../../shell/bridge'
import { switchField } from '../../shell/frame/fields'
import { type IconName, icon } from '../../shell/frame/icons'
import { errorLine, iconButton, inlineConfirm } from '../../shell/frame/parts'
import { openOutside } from '../../shell/links'
import { copyText } from '../../shell/text'

export type RuleAction = 'start' | 'stop' | 'test' | 'promote' | 'delete'

/** The page that a card stands on. */
export interface ForwardList {
  /** What the user has asked for. Nothing else can be pressed until it has ended. */
  running?: { action: RuleAction | 'list'; id: string }
  /** The rule whose deletion waits for a yes. */
  asking?: string
  act(action: RuleAction, id: string): unknown
  ask(id?: string): void
  edit(rule?: PortForwardRule): void
}

const states: Record<PortForwardRule['state'], [label: string, symbol: IconName, tone?: string]> = {
  stopped: ['已停止', 'circle'],
  connecting: ['正在连接', 'loader-circle'],
  reconnecting: ['正在重连', 'loader-circle'],
  listening: ['转发已开启', 'circle-check', 'ok'],
  paused: ['后台已暂停', 'circle'],
  failed: ['需处理', 'circle-alert', 'bad'],
  expired: ['已到期', 'circle'],
}

export function forwardCard(rule: PortForwardRule, list: ForwardList) {
  const { id, name, state, remoteHost = '', remotePort, expiresAt } = rule
  const [label, symbol, tone] = states[state] ?? ['未连接', 'circle']
  const asked = list.running?.id === id ? list.running.action : undefined
  const host = remoteHost.includes(':') ? `[${remoteHost}]` : remoteHost
  return html`<article class="sheet card forward" data-id=${id}>
    ${switchField({
      label: `启用 ${name}`,
      words: html`<b class="cut">${name}</b>`,
      value: asked === 'start' || (rule.enabled && asked !== 'stop'),
      disabled: Boolean(list.running) || state === 'expired',
      change: on => list.act(on ? 'start' : 'stop', id),
    })}
    <p class="forward-route">127.0.0.1:${localPortOf(rule) || '自动'} → ${host}:${remotePort}</p>
    <p class="forward-state">
      <span class=${tone ?? nothing}>${icon(symbol, symbol === 'loader-circle' ? 'spin' : '')}${label}</span>
      <span>${rule.background ? '后台保持' : '仅前台'}</span>
      ${expiresAt ? html`<span class="badge">临时 · ${lifeLeft(rule)}</span>` : nothing}
    </p>
    ${errorLine(rule.error)}
    ${list.asking === id ? deleteQuestion(id, list) : buttonsView(rule, list)}
  </article>`
}

const localPortOf = ({ boundPort, localPort }: PortForwardRule) => boundPort || localPort

function lifeLeft({ state, expiresAt = 0 }: PortForwardRule): string {
  const minutes = Math.ceil((expiresAt - Date.now()) / 60_000)
  return minutes > 0 && state !== 'expired' ? `剩余 ${minutes} 分钟` : '已到期'
}

function buttonsView(rule: PortForwardRule, list: ForwardList) {
  const { id, state, url } = rule
  const listening = state === 'listening'
  const button = (symbol: IconName, title: string, click: () => unknown, usable = true) =>
    iconButton({
      icon: symbol,
      title,
      click,
      disabled: !usable || Boolean(list.running),
      danger: symbol === 'trash-2',
    })
  return html`<footer>
    ${rule.expiresAt ? button('pin', '转为长期转发', () => list.act('promote', id)) : nothing}
    ${button('pencil', '编辑转发', () => list.edit(rule))}
    ${button('trash-2', '删除转发', () => list.ask(id))}
    ${state === 'failed' ? button('rotate-cw', '重试转发', () => list.act('start', id)) : nothing}
    ${button('radar', '检测目标服务', () => list.act('test', id), listening)}
    ${button('copy', '复制本机地址', () => copyText(url), Boolean(localPortOf(rule)))}
    ${button('external-link', '在浏览器打开', () => openOutside(url), listening)}
  </footer>`
}

function deleteQuestion(id: string, list: ForwardList) {
  const disabled = Boolean(list.running)
  return inlineConfirm(
    '停止并删除此转发？',
    { title: '取消删除', disabled, click: () => list.ask() },
    { title: '确认删除', disabled, click: () => list.act('delete', id) },
  )
}
