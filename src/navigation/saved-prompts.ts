/*
 * Keeps a list of reusable texts in the device's preferences and puts a chosen one where the user
 * is writing. The library page lists them, and the editor page adds, changes or deletes one and
 * returns to the library after a successful write. The list is read from storage again for each
 * page and each change, because nothing here holds it in memory. Until a list has been stored,
 * three built-in prompts stand in.
 */
import './dialogs.css'
import { html, nothing } from 'lit-html'
import { errorText } from '../shell/errors'
import { closeModal, openPage } from '../shell/frame/dialog'
import { icon } from '../shell/frame/icons'
import { mergeById } from '../shell/frame/loads'
import { toast } from '../shell/frame/notices'
import { commandButton, emptyState, iconButton } from '../shell/frame/parts'
import { showSidebar } from '../shell/frame/views'
import { hooks } from '../shell/hooks'
import { readPreference, writePreference } from '../shell/host'
import { store } from '../shell/store'
import { messageId } from '../shell/text'
import { insertPrompt } from './insert-prompt'

interface SavedPrompt {
  id: string
  title: string
  text: string
}

/**
 * The first change writes these to storage along with it, after which they are ordinary entries:
 * deleting one stores the other two.
 */
const defaults: SavedPrompt[] = [
  {
    id: 'review',
    title: '代码审查',
    text: '审查当前项目的改动，优先检查缺陷、回归风险和缺失的测试，并给出文件位置。',
  },
  { id: 'debug', title: '排查问题', text: '先复现问题、分析根因，再实施修复并验证结果。问题描述：\n' },
  {
    id: 'plan',
    title: '实现计划',
    text: '先检查当前项目，给出实现步骤、影响范围和验证方法，暂不修改代码。需求：\n',
  },
]

/** The texts that the user keeps at hand, for all servers. */
export function promptLibrary(): void {
  showSidebar(false)
  const prompts = savedPrompts()
  openPage('prompt-library', '快捷指令').draw(html`
    <div class="toolbar">
      <span class="note">${prompts.length} 条指令</span>
      ${iconButton({ id: 'prompt-new', icon: 'plus', title: '新增指令', click: () => editPrompt() })}
    </div>
    ${
      prompts.length
        ? html`<div class="sheet">${prompts.map(promptRow)}</div>`
        : emptyState('book-text', '暂无快捷指令', '把常用的话存在这里，点一下就能放进输入框。')
    }`)
}

function promptRow(prompt: SavedPrompt) {
  return html`<div class="row saved-prompt">
    <button class="row-button" type="button" @click=${() => usePrompt(prompt.text)}>
      ${icon('book-text')}<span class="words"><b class="cut">${prompt.title}</b><small>${prompt.text}</small></span>
    </button>
    ${iconButton({ icon: 'pencil', title: '编辑指令', click: () => editPrompt(prompt) })}
  </div>`
}

/**
 * The order decides who gets the text. An open group may take it, which a truthy answer reports;
 * without a current session it goes into the making of a new one; otherwise it joins the composer.
 */
function usePrompt(text: string): void {
  // The library closes first, as the new-session hook may open a dialog of its own.
  closeModal()
  if (hooks.insertGroupPrompt?.(text)) return
  if (!store.current) {
    hooks.newSession?.(undefined, text)
    return
  }
  // The composer is there at once: the text doesn't wait for a history that may be slow to come.
  hooks.continueSession?.().catch(error => toast(errorText(error)))
  insertPrompt(text)
}

function editPrompt(prompt?: SavedPrompt): void {
  const page = openPage('prompt-editor', prompt ? '编辑指令' : '新增指令', {
    back: promptLibrary,
    top: true,
    asks: true,
  })

  // After a failed write the editor stays open, so the typed text isn't lost.
  function keep(prompts: SavedPrompt[]): void {
    if (writePreference('prompts', prompts)) promptLibrary()
    else page.fail('未能保存，请检查本机存储空间')
  }

  function save(event: Event): void {
    event.preventDefault()
    const title = page.part('prompt-title').value.trim()
    const text = page.part('prompt-text').value.trim()
    if (!title || !text) {
      page.fail('请填写名称和内容')
      return
    }
    const prompts = savedPrompts()
    // A field left as it was when the editor opened takes the value now in storage, and an edited
    // field wins over it. Opened with title A and text T, retitled B here while another tab wrote
    // text U, the prompt is saved as B with U. If the prompt is gone from storage, both typed
    // values are saved under its old id.
    const now = prompts.find(({ id }) => id === prompt?.id) // another tab may have changed the other field
    const edited = {
      id: prompt?.id ?? messageId(),
      title: now && title === prompt?.title ? now.title : title,
      text: now && text === prompt?.text.trim() ? now.text : text,
    }
    keep(mergeById(prompts, [edited]))
  }

  // Filters the list as stored now, so prompts added by another tab survive. Unsaved edits in the
  // fields are dropped.
  const remove = () => keep(savedPrompts().filter(({ id }) => id !== prompt?.id))

  page.draw(html`<form @submit=${save}>
    <label class="field">名称<input id="prompt-title" maxlength="80" autocomplete="off"
      .value=${prompt?.title ?? ''}></label>
    <label class="field">内容<textarea id="prompt-text" rows="6" maxlength="12000"
      .value=${prompt?.text ?? ''}></textarea></label>
    <div class="dialog-actions">
      ${
        prompt
          ? commandButton({
              id: 'prompt-delete',
              text: '删除指令',
              icon: 'trash-2',
              danger: true,
              click: remove,
            })
          : nothing
      }
      ${commandButton({ id: 'prompt-save', text: '保存指令', icon: 'check', primary: true })}
    </div>
  </form>`)
}

/** Read anew each time: another tab may have changed them. */
function savedPrompts(): SavedPrompt[] {
  const stored = readPreference<unknown>('prompts', undefined)
  // An empty array counts as a stored list: a user who deleted the last prompt doesn't get the
  // built-in ones back.
  if (!Array.isArray(stored)) return defaults
  const isText = (value: unknown) => typeof value === 'string' && value !== ''
  // `?.` lets `null` entries fail the test instead of throwing. Entries without a non-empty id,
  // title and text are left out, and the next save writes the list without them.
  return stored.filter(prompt => [prompt?.id, prompt?.title, prompt?.text].every(isText))
}
