import { html, nothing } from 'lit-html'
import { type IconName, icon } from '../shell/frame/icons'
import { repeat } from '../shell/frame/repeat'

/** A button of the row above the composer. */
export interface Tool {
  id: string
  title: string
  icon?: IconName
  label?: string
  /** Its accessible name, where the label doesn't say enough. */
  spoken?: string
  /** A number beside the icon, or the word that stands there until there is one. */
  count?: { id: string; value: number | string; isWord?: boolean; hidden?: boolean }
  /** A class by which styles and tests find it. */
  name?: string
  hidden?: boolean
  disabled?: boolean
  pressed?: boolean
  expanded?: boolean
  /** A key: pressing it leaves the focus where it is. */
  keepsFocus?: boolean
  click(event: Event): unknown
}

/** Tools of which one is chosen. */
export interface ToolGroup {
  id: string
  title: string
  tools: Tool[]
}

export function toolsView(tools: (Tool | ToolGroup)[]): unknown {
  return repeat(
    tools.filter(tool => 'tools' in tool || !tool.hidden),
    tool => tool.id,
    tool =>
      'tools' in tool
        ? html`<div id=${tool.id} role="group" aria-label=${tool.title}>${toolsView(tool.tools)}</div>`
        : toolView(tool),
  )
}

function toolView(tool: Tool) {
  const { id, title, label, count } = tool
  const number =
    count &&
    html`<span id=${count.id} class=${count.isWord ? '' : 'count'} ?hidden=${count.hidden}>${count.value}</span>`
  return html`<button id=${id} class=${tool.name ?? nothing} type="button" title=${title}
    aria-label=${tool.spoken ?? label ?? title} aria-pressed=${tool.pressed ?? nothing}
    aria-describedby=${count && !count.hidden ? count.id : nothing}
    aria-expanded=${tool.expanded ?? nothing} ?disabled=${tool.disabled}
    @pointerdown=${(event: Event) => tool.keepsFocus && event.preventDefault()}
    @click=${tool.click}>${tool.icon ? icon(tool.icon) : nothing}${label}${number}</button>`
}
