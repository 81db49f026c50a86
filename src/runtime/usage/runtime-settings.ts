/*
 * Offers the runtime settings of a Claude session as forms and buttons. The command catalog
 * decides which of the three parts appear, and the session's state decides whether they can be
 * used. A choice ends in `queueCommand`, which puts a slash command into the session's outbox,
 * closes the page and starts sending. The switch shows what the agent last reported, so a queued
 * change isn't visible there until the agent reports again.
 */
import { html, nothing } from 'lit-html'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { choiceField, optionsOf, switchField } from '../../shell/frame/fields'
import { pageLoad } from '../../shell/frame/loads'
import { toast } from '../../shell/frame/notices'
import { commandButton, errorLine, loadingState, note } from '../../shell/frame/parts'
import { store } from '../../shell/store'
import { drawDelivery, localMessage, outbox, persistOutbox } from '../../shell/sync/sending/outbox'
import { flushOutbox } from '../../shell/sync/sending/submit'
import { messageId } from '../../shell/text'
import { type CommandCatalog, readCatalog } from '../commands/command-catalog'
import { listen } from '../news'
import { backToContext, section } from './usage-parts'

/**
 * Both limits are inclusive and serve twice: as hints on the input and as the check in
 * `submitWindow`.
 */
const smallestWindow = 100_000
const largestWindow = 1_000_000

/** The page changes nothing by itself: each choice becomes a command, which the agent runs in its turn. */
export function showClaudeRuntimeSettings(sid: string, back: () => void): void {
  const page = openPage('native-runtime-settings', '运行时设置', { session: sid })
  const catalog = pageLoad(page.signal, () => readCatalog(sid), draw)
  // `custom` and `error` live as long as the page, and each change of them needs a `draw` to be
  // seen.
  let custom = false
  let error = ''

  function submitWindow(event: Event): void {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault()
    const size = Number(page.part('runtime-window').value)
    // The form is `novalidate`, so this is the check that counts. An empty field becomes 0 and
    // fails, as does 99_999; 150_500 passes, although the input steps by 1000.
    const isValid = Number.isInteger(size) && size >= smallestWindow && size <= largestWindow
    // In automatic mode the hidden field is ignored, whatever it holds, and the command ends in
    // "auto".
    error = custom && !isValid ? `请输入 ${smallestWindow} 至 ${largestWindow} 的整数 Token` : ''
    // Only an error needs a draw, since queueing the command closes the page.
    if (error) draw()
    else void queueCommand(sid, `/autocompact ${custom ? size : 'auto'}`)
  }

  // Clears the message too, as it spoke of a number that the new mode may not use.
  function chooseWindow(mode: string): void {
    custom = mode === 'custom'
    error = ''
    draw()
  }

  const windowView = (disabled: boolean) =>
    section(
      '自动压缩窗口',
      html`<form novalidate @submit=${submitWindow}>
        ${choiceField({
          id: 'runtime-window-mode',
          label: '窗口策略',
          value: custom ? 'custom' : 'auto',
          options: optionsOf({ auto: '自动', custom: '自定义' }),
          disabled,
          change: chooseWindow,
        })}
        <label class="field" ?hidden=${!custom}>窗口 Token
          <input id="runtime-window" class="mono" type="number" inputmode="numeric" min=${smallestWindow}
            max=${largestWindow} step="1000" aria-invalid=${error !== ''} ?disabled=${disabled}>
        </label>
        ${errorLine(error, 'runtime-setting-error')}
        <p class="field-note">原生设置会保存到用户配置，可能影响同模型的其他会话。</p>
        ${commandButton({
          id: 'runtime-window-submit',
          icon: 'check',
          text: '加入消息队列',
          label: '提交自动压缩窗口',
          disabled,
        })}
      </form>`,
    )

  function settingsView({ commands }: CommandCatalog) {
    // The result follows the order of the names, which the destructuring relies on. A command of
    // the same name that isn't marked as built in doesn't count, so its part stays away.
    const [policy, window, fast] = ['config', 'autocompact', 'fast'].map(wanted =>
      commands.some(({ name, builtin }) => name === wanted && builtin === true),
    )
    // Worked out at each draw. The header listener below redraws the page, so the controls follow
    // a session that is stopped or archived while the page is open.
    const disabled = !takesCommands()
    return [
      policy ? policyView(sid, disabled) : nothing,
      window ? windowView(disabled) : nothing,
      fast ? fastModeView(sid, disabled) : nothing,
      note(!policy && !window && !fast && '当前原生版本未提供运行时设置命令'),
    ]
  }

  function draw(): void {
    page.draw(html`
      <div class="toolbar">${backToContext('runtime-back', back)}</div>
      ${catalog.view(settingsView, loadingState('正在读取原生命令…'))}`)
  }

  listen('header', page.signal, draw)
  // The parts depend on the catalog, so it is read as soon as the page opens; until then the
  // loading text stands in their place.
  void catalog.reload()
}

function policyView(sid: string, disabled: boolean) {
  const enabled = store.usage?.autoCompact?.enabled
  // Off and unknown differ: with no boolean reported the switch would look off, so it is locked
  // and the text sends the reader back to refresh the context.
  const known = typeof enabled === 'boolean'
  const text = known
    ? '保存到原生用户配置；环境变量和管理策略仍可能覆盖此设置。'
    : '尚未读取到原生开关状态，请返回上下文刷新后重试。'
  return html`<div>
    ${switchField({
      id: 'runtime-policy',
      label: '自动压缩',
      value: enabled === true,
      disabled: disabled || !known,
      change: on => queueCommand(sid, `/config autoCompact=${on}`),
    })}
    <p class="field-note">${text}</p>
  </div>`
}

function fastModeView(sid: string, disabled: boolean) {
  // Any reported reason blocks turning fast mode on. Turning it off stays possible, as that button
  // looks only at `disabled`.
  const refused = Boolean(store.usage?.fastMode?.reason)
  return section(
    '快速模式',
    html`<div class="field-pair">
        ${commandButton({
          id: 'runtime-fast-on',
          text: '开启',
          title: refused ? '当前原生会话暂不支持开启快速模式' : '开启快速模式',
          disabled: disabled || refused,
          click: () => queueCommand(sid, '/fast on'),
        })}
        ${commandButton({
          id: 'runtime-fast-off',
          text: '关闭',
          title: '关闭快速模式',
          disabled,
          click: () => queueCommand(sid, '/fast off'),
        })}
      </div>
      <p class="field-note">快速模式的费用以原生账户规则为准。</p>`,
  )
}

function takesCommands(): boolean {
  // The empty object keeps the destructuring from throwing when no session is open.
  const { manually_stopped, status } = store.current ?? {}
  return !manually_stopped && status !== 'archived' && status !== 'deleting'
}

/** The command waits in the queue like a typed message, and is as safe from a bad connection. */
async function queueCommand(sid: string, text: string): Promise<void> {
  const entry = { ...localMessage(messageId(), { text, images: [] }), queueOnly: true }
  // Must come before `persistOutbox`, so that the entry is in the outbox when saving begins.
  outbox(sid).set(entry.messageId, entry)
  const stored = persistOutbox(sid)
  // The page closes while saving still runs, so the reader doesn't wait for it.
  closeModal()
  drawDelivery()
  // Sending starts only once the entry is stored. `flushOutbox` isn't awaited and its failure is
  // swallowed, so the notice speaks of queueing, not of delivery.
  await stored
  flushOutbox(sid).catch(() => {})
  toast('设置命令已加入队列')
}
