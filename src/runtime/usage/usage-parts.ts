import './usage.css'
import { html, nothing } from 'lit-html'
import { iconButton } from '../../shell/frame/parts'
import { count, isNumber } from './usage-formats'

// What the pages on context, usage and settings are made of.

/** Whether the context's tokens are counted exactly, on whatever page they stand. */
export const precision = { exact: false }

export function tokens(value: number | undefined): string {
  return count(value, precision.exact, '暂无数据')
}

export function section(title: string, content: unknown, action: unknown = nothing) {
  return html`<section class="section figures"><header><h2>${title}</h2>${action}</header>${content}</section>`
}

/** A name on the left, its value on the right. Without a value there is no row. */
export function figure(name: string, value: unknown, tone: '' | 'wait' | 'bad' = '') {
  if (value === undefined || value === false) return nothing
  return html`<div class="figure"><span>${name}</span><span class="mono ${tone}">${value}</span></div>`
}

export function meter(label: string, percent: number | undefined) {
  if (!isNumber(percent)) return nothing
  return html`<progress max="100" value=${percent} aria-label=${label}></progress>`
}

export function backToContext(id: string, click: () => void) {
  return iconButton({ id, icon: 'arrow-left', title: '返回上下文', name: 'toolbar-back', click })
}
