/*
 * Draws a text file into a panel and takes it through reading, editing and saving. The closure
 * holds the current document, its cached source view and the state, and `draw` builds the panel
 * anew from them. `edit` fills the textarea once; `save` restores the file's mark and line ends,
 * awaits the host, merges the reply and returns to reading. Leaving while an edit is unsaved goes
 * through `holdsBack`, which the back button and the panel's guard share.
 */
import './text.css'
import { html, nothing } from 'lit-html'
import { classMap } from 'lit-html/directives/class-map.js'
import { asMarkdown } from '../../conversation/markdown/markdown-text'
import { errorText, isAbort } from '../../shell/errors'
import { $ } from '../../shell/frame/elements'
import { hideKeyboard } from '../../shell/frame/focus/leave-field'
import { toast } from '../../shell/frame/notices'
import { iconButton } from '../../shell/frame/parts'
import { hooks, provide } from '../../shell/hooks'
import { dotted } from '../../shell/text'
import type { DocumentPayload, ReaderOptions } from '../../shell/types'
import { fileSize } from '../file-size'
import { openPanel, readerHead } from '../readers/panel'
import { documentPath, headingOf, linkFromDocument } from './document-links'
import { changeReaderPreferences, type ReaderPreferences, readerPreferences } from './reader-preferences'
import { holdTopOfView, readFrom, shareRead, startEditingAt, stayAboveKeyboard } from './reading-place'
import { languageOf, mostLines, shownSource } from './source-lines'
import { sourceView } from './source-view'
import { askBeforeLeaving, showFileProperties, showReaderSettings } from './text-dialogs'
import {
  afterSave,
  isEditable,
  isGarbled,
  type SaveText,
  savedNotice,
  textToSave,
  withLf,
  withoutMark,
} from './text-save'

export interface TextOptions extends ReaderOptions {
  /** Without it the text can only be read. */
  save?: SaveText
}

/**
 * Passes no options, so `save` is missing and the edit button stays disabled.
 */
export function openReadOnlyDocument(data: DocumentPayload): void {
  openTextDocument(data)
}

/** Shows a text as source or as Markdown, and lets the user edit it where the host allows that. */
export function openTextDocument(data: DocumentPayload, options: TextOptions = {}): void {
  const panel = openPanel('document-reader', options)
  // These are functions because the first `draw`, at the end of the setup, creates the elements.
  const content = () => panel.part('reader-content')
  const editor = () => panel.part<HTMLTextAreaElement>('reader-editor')
  const isMarkdown = /\.(md|markdown)$/i.test(data.name)
  let file = data
  // `file.content` keeps its byte order mark, because `textToSave` looks there to decide whether
  // to put it back.
  const text = () => withoutMark(file.content ?? '')
  // A cache of what `file` holds: whoever replaces `file` must renew this before the next draw.
  let source = shownSource(text())
  let rendered = isMarkdown
  let state: 'reading' | 'editing' | 'saving' = 'reading'

  // The editor's text is bound to nothing: no redraw can write into it.
  function draw(): void {
    const { numbers, highlight, wrap, size } = readerPreferences()
    const language = highlight ? languageOf(file.name ?? '', source.text) : ''
    const font = `font-size: ${size}px`
    // Both areas stay in the template and only `hidden` changes, so an edit outlives a redraw. The
    // notice about cut lines belongs to the source view alone, since rendered Markdown and the
    // editor get the whole `text()`.
    panel.draw(html`${readerHead('reader', file.name ?? '', back, buttonsView())}
      ${metaView(file, source.cut && !rendered && state === 'reading')}
      <textarea id="reader-editor" class="reader-area" aria-label="文件内容" style=${font}
        wrap=${wrap ? 'soft' : 'off'} spellcheck="false" autocapitalize="off" autocomplete="off"
        autocorrect="off"
        ?hidden=${state === 'reading'} ?readonly=${state === 'saving'} @keydown=${saveByKey}></textarea>
      <div id="reader-content" class=${classMap({ 'reader-area': true, wrap, numbers: numbers && !rendered })}
        tabindex="0" style=${font} ?hidden=${state !== 'reading'} @click=${followLink}>${
          rendered
            ? html`<div class="bubble" ${asMarkdown(text())}></div>`
            : sourceView(source.text, language, draw)
        }</div>`)
  }

  function buttonsView() {
    const mode = {
      id: 'reader-mode',
      title: rendered ? '切换到源码视图' : '切换到渲染视图',
      label: '切换 Markdown 渲染和源码',
    }
    const locked = !options.save || !isEditable(file)
    const properties = () => showFileProperties(file)
    const settings = () => showReaderSettings(changePreferences)
    return html`${
      isMarkdown && state === 'reading'
        ? iconButton({ ...mode, icon: 'book-open', pressed: rendered, click: switchMode })
        : nothing
    }${
      state === 'reading'
        ? iconButton({ id: 'reader-edit', icon: 'pencil', title: '编辑文件', disabled: locked, click: edit })
        : iconButton({
            id: 'reader-save',
            icon: 'save',
            title: '保存文件',
            name: 'offer',
            spinning: state === 'saving',
            click: saveAndStay,
          })
    }
      ${iconButton({ id: 'reader-properties', icon: 'info', title: '文件属性', click: properties })}
      ${iconButton({ id: 'reader-settings', icon: 'sliders-horizontal', title: '阅读设置', click: settings })}`
  }

  function enter(next: typeof state): void {
    state = next
    draw()
  }

  function switchMode(): void {
    rendered = !rendered
    draw()
    // An offset in one view doesn't fit the other, whose height differs, so the new view starts at
    // the top.
    content().scrollTo(0, 0)
  }

  function changePreferences(changes: Partial<ReaderPreferences>): void {
    // The settings dialog and the provided font size setter hold this function and may call it
    // after the panel has closed.
    if (panel.signal.aborted) return
    // The place has to be taken before the redraw changes the layout, and is restored after it.
    const keepPlace = holdTopOfView(content())
    changeReaderPreferences(changes)
    draw()
    keepPlace()
  }

  function followLink(event: Event): void {
    // `closest` also finds the link when the click lands on an element inside it. `getAttribute`
    // gives the address as written, where the `href` property would resolve it against the app's
    // own page.
    const href = (event.target as Element).closest('a[href]')?.getAttribute('href')
    if (!href) return
    if (href.startsWith('#')) {
      const heading = headingOf(content(), href)
      if (heading) readFrom(heading, content())
      return
    }
    event.preventDefault()
    event.stopPropagation() // the conversation would open it again, and knows no folder
    hooks.showConversationLink?.(linkFromDocument(href, documentPath(file)))
  }

  function edit(): void {
    // Measured first, because the redraw hides the content.
    const share = shareRead(content())
    enter('editing')
    startEditingAt(editor(), text(), share)
  }

  async function save(): Promise<void> {
    // This runs before the state changes: a text over 256 KB throws here, and the editor simply
    // stays open.
    const edited = textToSave(editor().value, file.content ?? '')
    enter('saving')
    try {
      // `save` exists here, because editing begins with a button that is disabled without it. The
      // revision sent is the one the edit started from.
      const reply = await panel.reply(options.save!(edited, file.revision ?? ''))
      // Read while the editor is still shown; it is applied below to the height of the new
      // content, so a share of 0.5 in 2,000 pixels scrolls to 1,000.
      const share = shareRead(editor())
      file = afterSave(file, edited, reply)
      source = shownSource(text())
      hideKeyboard()
      enter('reading')
      content().scrollTop = share * content().scrollHeight
      toast(savedNotice(reply))
    } finally {
      // After a success the state is already `reading`. A failure reopens the editor with its text
      // untouched, and the error goes on to the caller.
      if (state === 'saving') enter('editing')
    }
  }

  function saveAndStay(): void {
    // A second click or key press during a save does nothing, because the state is then `saving`.
    if (state === 'editing') save().catch(error => isAbort(error) || toast(errorText(error)))
  }

  function saveByKey(event: KeyboardEvent): void {
    if (!(event.ctrlKey || event.metaKey) || event.key.toLowerCase() !== 's') return
    // Keeps the browser's own save dialog away, even while a save is running.
    event.preventDefault()
    saveAndStay()
  }

  function back(): void {
    if (state === 'reading') panel.close()
    else if (!holdsBack(panel.close)) enter('reading')
  }

  // A textarea reports its line ends as LF, so a CRLF file would count as changed at once without
  // `withLf`.
  const isUnsaved = () => state === 'saving' || (state === 'editing' && editor().value !== withLf(text()))

  // True means that the user has to stay. During a save there is no question: leaving is refused
  // until the reply has come.
  function holdsBack(leave: () => void): boolean {
    if (!isUnsaved()) return false
    if (state === 'editing') askBeforeLeaving(file, save, leave)
    return true
  }

  panel.guard(holdsBack)
  addEventListener('beforeunload', event => isUnsaved() && event.preventDefault(), { signal: panel.signal })
  provide({
    readerFontSize: () => readerPreferences().size,
    setReaderFontSize: size => size !== readerPreferences().size && changePreferences({ size }),
  })
  stayAboveKeyboard($('document-reader'), panel.signal)
  draw()
  panel.part('reader-back').focus()
}

/** A long path gives way to what follows it. */
function metaView(file: DocumentPayload, cut: boolean) {
  const { path, size, truncated } = file
  // Only one doubt is shown, and truncation comes before garbling.
  const doubt = truncated ? '仅预览前 256 KB' : isGarbled(file) && '含乱码，不能编辑'
  const facts = dotted(fileSize(size), doubt, cut && `仅显示前 ${mostLines} 行`)
  return html`<p id="reader-meta"><span class="cut" data-full-path=${path ?? nothing}>${path}</span><span>${
    path ? ' · ' : ''
  }${facts}</span></p>`
}
