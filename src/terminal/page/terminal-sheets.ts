/*
 * Opens the terminal's dialogs: scroll mode, connection options, a link's address and paste. Those
 * that act on a terminal hold on to the one they were opened for, even if another becomes active
 * meanwhile. Choices are written to that shared item, where the page's next draw finds them.
 * Picking a mode, following a link or pasting closes the dialog, while the connection options stay
 * open and redraw as their native call goes on.
 */
import '../dialogs.css'
import { html, nothing } from 'lit-html'
import { errorText } from '../../shell/errors'
import { closeForGood, openPage } from '../../shell/frame/dialog'
import { switchField } from '../../shell/frame/fields'
import { icon } from '../../shell/frame/icons'
import { toast } from '../../shell/frame/notices'
import { commandButton } from '../../shell/frame/parts'
import { hooks } from '../../shell/hooks'
import { openOutside } from '../../shell/links'
import { nativeCall } from '../../shell/transport'
import {
  activeEmulator,
  activeItem,
  isConnected,
  type ScrollMode,
  type TerminalItem,
  terminals,
} from '../terminals'
import { focusTerminalInput, pasteText } from './input'

/**
 * The order of the keys is the order of the choices on the sheet.
 */
export const scrollModeNames: Record<ScrollMode, string> = {
  auto: '自动',
  history: '终端历史',
  application: '应用窗口',
}

export function showTerminalScrollModes(): void {
  const item = activeItem()
  if (!item) return
  const choose = (mode: ScrollMode) => {
    // A scroll under way began under the old mode, so it ends before the mode changes.
    item.cancelScroll?.()
    item.scrollMode = mode
    closeForGood()
    // The key bar's title names the mode and has to be drawn again.
    hooks.renderTerminalTabs?.()
  }
  const option = (mode: ScrollMode) =>
    html`<button class="option-choice" type="button" aria-pressed=${mode === item.scrollMode}
      @click=${() => choose(mode)}>
      <span>${scrollModeNames[mode]}</span>${mode === item.scrollMode ? icon('check') : nothing}
    </button>`
  const modes = Object.keys(scrollModeNames) as ScrollMode[]
  openPage('terminal-scroll-modes', '滚动方式').draw(
    html`<div class="sheet terminal-sheet">${modes.map(option)}</div>`,
  )
}

export function terminalConnectionOptions(item: TerminalItem): void {
  const page = openPage('terminal-connection', '终端连接')
  /** What the native part is being asked for. */
  let asked: boolean | undefined

  async function keep(wanted: boolean): Promise<void> {
    // While set, the switch shows the wanted value and is disabled, so a second request can't
    // cross the first.
    asked = wanted
    draw()
    try {
      await nativeCall('sshKeepConnection', item.id, wanted)
      item.keepConnection = wanted
    } catch (error) {
      toast(errorText(error))
    }
    // After a failure `keepConnection` is unchanged, so clearing this puts the switch back.
    asked = undefined
    draw()
  }

  function draw(): void {
    // `??` rather than `||`: a request to turn it off is `false` and must win over a stored
    // `true`.
    const value = asked ?? item.keepConnection === true
    page.draw(html`<div class="terminal-keep">
      ${switchField({ id: 'terminal-keep', label: '保持连接', value, disabled: asked !== undefined, change: keep })}
      <p class="field-note">后台保持连接会增加耗电，系统强制停止应用后会结束。断线后自动重连；tmux 保留远端进程，普通 SSH 将打开新 shell。</p>
      <p class="mono terminal-fact">${item.tmuxTarget ? `tmux · ${item.tmuxTarget}` : 'SSH'}</p>
    </div>`)
  }

  draw()
}

/** A program can give a link any words: where it leads is for the user to see. */
export function showTerminalLink(address: string): void {
  const follow = () => {
    closeForGood()
    openOutside(address)
  }
  openPage('terminal-link', '打开链接').draw(html`
    <p class="mono terminal-fact">${address}</p>
    <div class="dialog-actions">
      ${commandButton({ text: '在浏览器打开', icon: 'external-link', primary: true, click: follow })}
    </div>`)
}

/** Characters. */
const longestPaste = 65_536

export function showTerminalPaste(): void {
  const item = activeEmulator()
  if (!item) return
  const page = openPage('terminal-paste', '粘贴到终端')
  const noteLength = () => {
    // The field stops at the limit, so a full one may have been cut; exactly 65,536 characters
    // show the note as well.
    page.part('terminal-paste-note').hidden = page.part('terminal-paste-text').value.length < longestPaste
  }

  let { line } = item
  const paste = () => {
    const text = page.part('terminal-paste-text').value
    // If the terminal was closed in the meantime, the text is dropped and the sheet just closes; a
    // disconnected one keeps both.
    const open = terminals.has(item.id)
    if (open && !isConnected(item)) return page.fail('终端未连接，内容仍保留在这里')
    if (open && item.line !== line) {
      // Remembers the new line, so the next press goes through unless `line` changes again.
      line = item.line
      return page.fail('终端刚刚重新连接，正在运行的可能是另一个程序。请确认后再点一次“粘贴”')
    }
    closeForGood()
    if (!open) return
    pasteText(item, text)
    focusTerminalInput(item)
  }

  page.draw(html`
    <label class="field">内容
      <textarea id="terminal-paste-text" class="mono" rows="5" maxlength=${longestPaste} spellcheck="false"
        autocapitalize="off" .value=${clipboardText().slice(0, longestPaste)} @input=${noteLength}></textarea>
    </label>
    <p id="terminal-paste-note" class="field-note" role="status" hidden>
      一次最多粘贴 65,536 个字符，后面的内容已截去，请核对末尾后再发送。
    </p>
    <div class="dialog-actions">
      ${commandButton({ text: '粘贴', icon: 'clipboard-paste', primary: true, click: paste })}
    </div>`)
  // Setting `.value` from the template fires no `input` event, so the prefilled text is checked
  // here.
  noteLength()
  // Without the phone's clipboard the person pastes into the field.
  if (!globalThis.Native?.clipboardText) page.part('terminal-paste-text').focus()
}

function clipboardText(): string {
  try {
    return globalThis.Native?.clipboardText?.() ?? ''
  } catch {
    return '' // the system may refuse it
  }
}
