import { html, nothing } from 'lit-html'

// How a host's numbers read. One that is missing never reads "NaN".

const units = ['B', 'KiB', 'MiB', 'GiB', 'TiB']

/** What is no number, or below 0, counts as 0. */
export function amount(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : 0
}

/** "1023 B" or "1.5 KiB". */
export function binarySize(value: unknown): string {
  const bytes = amount(value)
  const unit = Math.min(units.length - 1, Math.floor(Math.log2(Math.max(1, bytes)) / 10))
  return `${(bytes / 1_024 ** unit).toFixed(unit ? 1 : 0)} ${units[unit]}`
}

/** A name and its value. A `wide` one has the line to itself. */
export type Fact = [name: string, value: unknown, width?: 'wide']

export function factsView(facts: (Fact | false | '' | undefined)[]) {
  const factView = ([name, value, width]: Fact) =>
    html`<div class=${width ?? nothing}><dt>${name}</dt><dd>${value ?? '—'}</dd></div>`
  return html`<dl class="server-facts">${facts.map(fact => (fact ? factView(fact) : nothing))}</dl>`
}
