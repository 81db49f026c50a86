/*
 * Runs the menu beside the message field and the two small pages it opens, for a link and for a
 * skill. Once initAttachMenu has bound the listeners, a press on the button shows or hides the
 * menu, and each entry closes it before doing its work. Files and images are handed to the upload
 * code, while links and skills end as attachments of the session that was open when their page was
 * opened. Whether the menu is open is kept only in the element's hidden property.
 */
import { html, nothing } from 'lit-html'
import { listOf } from '../../shell/border'
import { errorText } from '../../shell/errors'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { $ } from '../../shell/frame/elements'
import { icon } from '../../shell/frame/icons'
import { lateDoor } from '../../shell/frame/late'
import { pageLoad } from '../../shell/frame/loads'
import { toast } from '../../shell/frame/notices'
import { commandButton, emptyState } from '../../shell/frame/parts'
import { closeAttachMenu } from '../../shell/frame/views'
import { hooks } from '../../shell/hooks'
import { parsedAddress } from '../../shell/links'
import { route } from '../../shell/route'
import { isClaude, store } from '../../shell/store'
import { api } from '../../shell/transport'
import { addAttachment } from './draft-attachments'
import { chooseUpload } from './uploads'

/** The menu of what can go with a message. */
export function initAttachMenu(): void {
  // Binds one entry. The await inside the try matters: it brings a rejected promise to the toast
  // as well as an error thrown at once.
  const on = (id: string, act: () => unknown) =>
    $(id).addEventListener('click', async () => {
      closeAttachMenu()
      try {
        await act()
      } catch (error) {
        toast(errorText(error))
      }
    })
  on('add-image', () => chooseUpload('image'))
  on('add-file', () => chooseUpload('file'))
  on(
    'add-native-file',
    lateDoor(() => import('./native-file-picker'), 'claudeFilePicker'),
  )
  on('add-link', addLinkAttachment)
  on('add-skill', addSkillAttachment)

  $('attach').addEventListener('click', toggleMenu)
  // These two stay on the document for good, and do nothing while the menu is hidden.
  document.addEventListener('keydown', moveInMenu)
  // Capturing lets it see a press even if an element further down stops the event.
  document.addEventListener('pointerdown', closeOnOutsidePress, { capture: true, passive: true })
}

/**
 * The click's detail counts presses and is 0 for a click made with Enter or Space, which is how
 * the two ways of opening are told apart.
 */
function toggleMenu({ detail }: MouseEvent): void {
  const menu = $('attach-menu')
  // Read before the menu is closed below, or a second press would open it again.
  const opens = menu.hidden
  closeAttachMenu()
  hooks.setComposerPanel?.(null)
  if (!opens) return
  menu.hidden = false
  $('attach').ariaExpanded = 'true'
  // A press leaves the phone its keyboard; whoever came by the keyboard goes on in the menu.
  if (detail === 0) menuEntries()[0]?.focus()
}

/** A guest's page hides some by its style. */
function menuEntries(): HTMLElement[] {
  // A hidden button cannot take the focus, so the arrow keys would get stuck on it.
  return [...$('attach-menu').querySelectorAll<HTMLElement>('button')].filter(entry =>
    entry.checkVisibility(),
  )
}

function moveInMenu(event: KeyboardEvent): void {
  if ($('attach-menu').hidden) return
  const entries = menuEntries()
  // This is -1 while the focus is outside the menu. Down then goes to entry 0 and up to the last.
  // With four entries, down from 3 gives 4 % 4 = 0, and up from 0 gives at(-1), the last.
  const at = entries.indexOf(document.activeElement as HTMLElement)
  if (event.key === 'Escape') {
    closeAttachMenu()
    // The focus goes back to the button only if it was in the menu; otherwise it stays where the
    // user is typing.
    if (at >= 0) $('attach').focus()
  } else if (event.key === 'ArrowDown') entries[(at + 1) % entries.length]?.focus()
  else if (event.key === 'ArrowUp') entries.at(at < 0 ? -1 : at - 1)?.focus()
  else return
  // Reached only by the three keys handled above, so that an arrow does not also scroll the page
  // or move the caret. Other keys have returned.
  event.preventDefault()
}

function closeOnOutsidePress({ target }: Event): void {
  // The button counts as inside. If its press closed the menu here, the click that follows would
  // find it hidden and open it again.
  const inside = target instanceof Node && ($('attach-menu').contains(target) || $('attach').contains(target))
  if (!inside && !$('attach-menu').hidden) closeAttachMenu()
}

function addLinkAttachment(): void {
  const sid = store.current?.id
  if (!sid) return
  const page = openPage('add-link', '添加链接', { session: sid })
  const field = () => page.part('link-url')
  const add = (event: Event) => {
    // Without this the browser would submit the form and leave the app.
    event.preventDefault()
    const url = parsedAddress(field().value.trim())
    if (!url || !/^https?:$/.test(url.protocol)) {
      draw('请输入 HTTP 或 HTTPS 链接')
      return
    }
    addAttachment(sid, { kind: 'link', name: url.href, displayName: url.hostname })
    closeModal()
  }
  // Drawing again with an error leaves the typed text alone, as the template sets no value on the
  // input.
  const draw = (error = '') => {
    const wrong = error ? 'true' : 'false'
    page.draw(html`<form novalidate @submit=${add}>
      <label class="field">链接<input id="link-url" type="url" placeholder="https://" autocomplete="off" aria-invalid=${wrong}></label>
      ${error ? html`<p class="form-error" role="alert">${icon('circle-alert')}${error}</p>` : nothing}
      <div class="dialog-actions">
        ${commandButton({ id: 'save-link', text: '添加链接', icon: 'check', primary: true })}
      </div>
    </form>`)
  }
  draw()
  // The field exists only after the first draw.
  field().focus()
}

interface Skill {
  name: string
  path: string
  description?: string
  shortDescription?: string
  enabled?: boolean
}

function addSkillAttachment(): void {
  const sid = store.current?.id
  if (!sid) return
  // A Claude session has its own library of commands, so no skills are read for it here.
  if (isClaude()) {
    hooks.claudeCommandLibrary?.('custom')
    return
  }
  const page = openPage('skills', '技能', { session: sid })
  const skillRow = ({ name, path, shortDescription, description }: Skill) => {
    const add = () => {
      addAttachment(sid, { kind: 'skill', name, path, displayName: name })
      closeModal()
    }
    const note = shortDescription || description
    return html`<button class="row skill-option" type="button" @click=${add}>${icon('sparkles')}<span
      class="words"><b>${name}</b>${note ? html`<small>${note}</small>` : nothing}</span>${icon('plus')}</button>`
  }
  const listView = (rows: Skill[]) =>
    rows.length ? html`<div>${rows.map(skillRow)}</div>` : emptyState('sparkles', '暂无可用技能')
  const skills = pageLoad(page.signal, () => readSkills(sid), draw)
  function draw(): void {
    page.draw(skills.view(listView))
  }
  void skills.reload()
}

async function readSkills(sid: string): Promise<Skill[]> {
  // The empty object is the request's body; the call goes out as a POST.
  const { data } = await api<{ data?: { skills?: Skill[] }[] }>(route`/sessions/${sid}/skills`, {})
  // Skills come in groups, which become one list. Only an explicit false hides a skill: one
  // without the flag is shown.
  return listOf(data)
    .flatMap(group => listOf(group.skills))
    .filter(skill => skill.enabled !== false)
}
