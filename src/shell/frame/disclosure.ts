import { html, nothing } from 'lit-html'
import { AsyncDirective, directive } from 'lit-html/async-directive.js'
import { live } from 'lit-html/directives/live.js'
import { icon } from './icons'

interface Disclosure {
  summary: unknown
  /** Called only while it is open: a closed one holds nothing in the page. */
  content(): unknown
  /** How it begins. A later change of this value opens or closes it. */
  open?: boolean
  toggled?(open: boolean): void
  id?: string
  /** A class by which styles and tests find it. */
  name?: string
}

class DisclosureDirective extends AsyncDirective {
  private open = false
  private given: boolean | undefined

  render(options: Disclosure): unknown {
    if (options.open !== this.given) this.open = (this.given = options.open) ?? false
    const show = (open: boolean) => {
      if (open === this.open || !this.isConnected) return
      this.open = open
      this.setValue(this.render(options))
      options.toggled?.(open)
    }
    // The browser tells of its own toggling a moment later, and a redraw in between would undo the tap.
    const press = (event: Event) => {
      if ((event.target as Element).closest('button, a, input, label')) return
      event.preventDefault()
      show(!this.open)
    }
    const toggle = (event: Event) => show((event.target as HTMLDetailsElement).open)
    return html`<details id=${options.id ?? nothing} class="disclosure ${options.name ?? ''}"
      .open=${live(this.open)} @toggle=${toggle}>
      <summary @click=${press}>${icon('chevron-down')}<span>${options.summary}</span></summary>
      ${this.open ? html`<div>${options.content()}</div>` : nothing}
    </details>`
  }
}

/** A section that unfolds. It stays as the person left it through redraws; `keyed` begins it anew. */
export const disclosure = directive(DisclosureDirective)
