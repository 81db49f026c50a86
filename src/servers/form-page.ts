import './servers.css'
import { html, nothing } from 'lit-html'
import { openPage, type Page } from '../shell/frame/dialog'
import { errorLine } from '../shell/frame/parts'

interface Form {
  view: string
  title: string
  id?: string
  errorId: string
  back?(): void
  /** `submit` judges the fields itself, in place of the browser. */
  ownChecks?: boolean
  /** Whoever leaves with something typed is asked first. */
  asks?: boolean
  fields(): unknown
  buttons(): unknown
  submit(event: Event): unknown
}

export interface FormPage {
  page: Page
  draw(): void
  /** What a field needs to show one of the form's values and to change it. */
  bind<T extends object, K extends keyof T>(values: T, name: K): { value: T[K]; change(value: T[K]): void }
}

export const portRange = { min: 1, max: 65_535 }

/**
 * A form in the dialog.
 * Its failure stands above its buttons, and stays in view with them. The caller draws it.
 */
export function openForm(form: Form): FormPage {
  let error = ''
  const page = openPage(form.view, form.title, {
    back: form.back,
    asks: form.asks,
    showError(text) {
      error = text
      draw()
    },
  })

  function submit(event: Event): void {
    event.preventDefault()
    form.submit(event)
  }

  function draw(): void {
    page.draw(html`<form id=${form.id ?? nothing} class="server-form" ?novalidate=${form.ownChecks}
      @submit=${submit}>
      ${form.fields()}
      <div class="dialog-actions">${errorLine(error, form.errorId)}<div>${form.buttons()}</div></div>
    </form>`)
  }

  const bind: FormPage['bind'] = (values, name) => ({
    value: values[name],
    change(value) {
      values[name] = value
      draw()
    },
  })
  return { page, draw, bind }
}
