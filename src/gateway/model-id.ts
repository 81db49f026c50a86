import { html } from 'lit-html'

/** An id whole. Where it needs two lines it breaks after the supplier's digits, not inside the model's name. */
export function modelIdView(id: string) {
  const cut = id.indexOf('/') + 1
  return html`<span class="mono model-id"><span>${id.slice(0, cut)}</span><span>${id.slice(cut)}</span></span>`
}
