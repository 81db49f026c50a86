import { html } from 'lit-html'
import { icon } from '../../shell/frame/icons'

/** A folder of the host in a picker's list. A long press shows its whole path. */
export function folderRow({ name, path }: { name: string; path: string }, open: () => unknown) {
  return html`<button class="row" type="button" title=${name} data-full-path=${path} @click=${open}>
    ${icon('folder')}<span class="words"><b class="cut">${name}</b></span>${icon('chevron-right')}
  </button>`
}
