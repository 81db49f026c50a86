import { html, nothing } from 'lit-html'
import { dateAndTime } from '../../shell/dates'
import { disclosure } from '../../shell/frame/disclosure'
import { icon } from '../../shell/frame/icons'
import { pageLoad } from '../../shell/frame/loads'
import { actionRow, commandButton, loadingState } from '../../shell/frame/parts'
import { keyed } from '../../shell/frame/repeat'
import { store } from '../../shell/store'
import { labelOf } from '../../shell/text'
import { heading, type Visit } from '../section'
import { robotEditor } from './robot-editor'
import { type OfficePush, type OfficePushDestination, platforms, readOfficePush } from './robots'

const deliveryStates: Record<string, string> = {
  pending: '待投递',
  sending: '投递中',
  sent: '已发送',
  failed: '失败',
  expired: '已过期',
  cancelled: '已取消',
}

/** A button, and after its tap the server's robots and what they have delivered. */
export function officePush({ signal, draw }: Visit) {
  const push = pageLoad(signal, readOfficePush, draw)
  let opened = false
  let editor: ReturnType<typeof robotEditor> | undefined

  function open(): void {
    opened = true
    void push.reload()
  }

  function edit(robot?: OfficePushDestination): void {
    const own = robotEditor({
      robot,
      signal,
      draw,
      isOpen: () => editor === own && !signal.aborted && store.appView === 'settings',
      close(changed) {
        if (editor === own) editor = undefined
        if (changed) void push.reload()
        else draw()
      },
    })
    editor = own
    draw()
  }

  function robotRow(robot: OfficePushDestination) {
    const platform = labelOf(platforms, robot.platform)
    const state = robot.enabled ? '已启用' : '已停用'
    // An editor that began with an outdated record would save it over the new one.
    const outdated = push.loading || Boolean(push.error)
    return html`<button class="row robot" type="button" aria-label="${robot.name} · ${platform} · ${state}"
      ?disabled=${outdated} @click=${() => edit(robot)}>
      ${icon('webhook')}
      <span class="words"><b class="cut">${robot.name}</b><small>${platform}</small></span>
      <span class="badge ${robot.enabled ? 'own' : ''}">${state}</span>
    </button>`
  }

  function contentView(loaded: OfficePush) {
    const refresh = { text: '刷新', icon: 'refresh-cw', small: true, click: push.reload } as const
    return html`
      <p class="note">当前服务器 · 按项目订阅。仅推送会话名称与状态，关闭 App 后仍生效。独立于本机勿扰设置。</p>
      <div class="sheet">
        ${loaded.destinations.map(robotRow)}
        ${actionRow({ icon: 'plus', text: '添加机器人', click: () => edit() })}
      </div>
      ${editor ? keyed(editor, editor(loaded.projects)) : nothing}
      ${disclosure({
        id: 'push-deliveries',
        summary: '最近投递',
        content: () =>
          html`${commandButton({ ...refresh, spinning: push.loading })}${deliveriesView(loaded)}`,
      })}`
  }

  return () =>
    opened
      ? html`<div id="office-push">
          ${heading('webhook', '办公软件推送')}
          ${push.view(contentView, loadingState('正在加载推送配置…', 1))}
        </div>`
      : html`<div class="sheet"><button id="open-office-push" class="row" type="button" @click=${open}>
          ${icon('webhook')}<span>办公软件推送</span>${icon('chevron-down')}
        </button></div>`
}

function deliveriesView({ history, destinations }: OfficePush) {
  if (!history.length) return html`<p class="note">暂无投递记录</p>`
  const lines = history.map(({ destination, state, created, error }) => {
    const name = destinations.find(robot => robot.id === destination)?.name ?? '已移除'
    const time = dateAndTime(Number(created) * 1_000)
    return html`<li>
      ${name} · <span class=${state === 'failed' ? 'bad' : nothing}>${labelOf(deliveryStates, state)}</span>
      · <time class="mono">${time}</time>${error ? ` · ${error}` : nothing}
    </li>`
  })
  return html`<ul class="push-deliveries">${lines}</ul>`
}
