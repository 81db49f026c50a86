import { html, nothing } from 'lit-html'
import { AsyncDirective, directive } from 'lit-html/async-directive.js'
import { dateWriter } from '../../shell/dates'
import { activeServerProfile, readText } from '../../shell/host'

/** For how many messages the reader's choice is remembered. */
const remembered = 500
/** Messages whose time the reader has shown or hidden by hand; the latest choice stands last. */
const choices = new Map<string, boolean>()
const names = new Set<TimedName>()
const sentAt = dateWriter({
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
})

/** A name that shows and hides the time at which its message was sent. */
export function timedName(name: string, time: number, scope: string, id: string) {
  return timed(name, time, `${activeServerProfile}:${scope}:${id}`)
}

/** Forgets the choices for single messages: the setting for all of them has changed. */
export function resetMessageTimes(): void {
  choices.clear()
  for (const name of names) name.refresh()
}

function isVisible(key: string): boolean {
  return choices.get(key) ?? readText('showMessageTime') === 'true'
}

function toggle(key: string): void {
  const visible = !isVisible(key)
  choices.delete(key)
  choices.set(key, visible)
  const [oldest] = choices.keys()
  if (choices.size > remembered && oldest) choices.delete(oldest)
  for (const name of names) name.refresh(key)
}

/** Draws itself again when its time is shown or hidden, so that the list needn't. */
class TimedName extends AsyncDirective {
  private shown: [name: string, time: number, key: string] = ['', 0, '']

  render(name: string, time: number, key: string) {
    this.shown = [name, time, key]
    if (this.isConnected) names.add(this)
    const visible = isVisible(key)
    const title = `${visible ? '隐藏' : '显示'}发送时间`
    return html`<button class="message-time-toggle" type="button" title=${title} aria-expanded=${String(visible)}
      data-time-key=${key} @click=${() => toggle(key)}>${name}</button>${
        visible
          ? html`<time class="message-sent-time" datetime=${new Date(time).toISOString()}>${sentAt(time)}</time>`
          : nothing
      }`
  }

  refresh(key = this.shown[2]): void {
    if (key === this.shown[2]) this.setValue(this.render(...this.shown))
  }

  override disconnected(): void {
    names.delete(this)
  }

  override reconnected(): void {
    this.refresh()
  }
}

const timed = directive(TimedName)
