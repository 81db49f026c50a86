/*
 * Searches the files that the agent offers for the open session and puts the chosen reference into
 * the composer. A change of the query goes through ask, which raises revision and sets a timer for
 * load; load lets one request run at a time, and read fetches and stores the answer. An answer
 * counts only if revision hasn't moved on since it was asked for, and rows can be chosen only
 * while shownRevision equals revision. The page is drawn from these variables, so a change to them
 * shows only after a draw.
 */
import { html, nothing } from 'lit-html'
import { isAbort } from '../../shell/errors'
import { whileBusy } from '../../shell/frame/busy'
import { isComposing } from '../../shell/frame/composing'
import { closeModal, openPage } from '../../shell/frame/dialog'
import { $, fromEnd } from '../../shell/frame/elements'
import { icon } from '../../shell/frame/icons'
import { iconButton } from '../../shell/frame/parts'
import { route } from '../../shell/route'
import { isClaude, store } from '../../shell/store'
import { onReachChange } from '../../shell/sync/reach'
import { api } from '../../shell/transport'
import { writeText } from '../composer/composer'

/** A file or folder that the agent itself offers for a message. */
interface NativeFileSuggestion {
  /** What the agent understands in a message. */
  reference?: string
  /**
   * Shown in the row, and used as the next query when a folder is browsed.
   */
  path: string
  absolutePath?: string
  reason?: string
  directory?: boolean
}

interface SuggestionPage {
  suggestions: NativeFileSuggestion[]
  cwd?: string
  /** The host has left out the rest. */
  truncated?: boolean
}

/**
 * Milliseconds without typing before a query is sent. Enter and the refresh button don't wait for
 * it.
 */
const typingPause = 250
/**
 * Milliseconds before the one repeated question that follows an empty first answer.
 */
const warmUp = 400
const rowsAtOnce = 30
/**
 * Limits the field. A value set by code isn't held to maxlength, so row also disables browsing for
 * a longer path.
 */
const longestQuery = 1024

/** Finds a file of the project and puts its reference into the message. */
export function claudeFilePicker(): void {
  const sid = store.current?.id
  if (!sid || !isClaude()) return
  const page = openPage('native-files', '项目文件', { session: sid })
  const { part } = page

  /** +1 for each query: rows of an older one can't be chosen any more. */
  let revision = 0
  // Differs from each value that revision can take, so nothing counts as current before the first
  // answer.
  let shownRevision = -1
  let result: SuggestionPage = { suggestions: [] }
  let rowCount = 0
  let state = ''
  let loading = false
  let wanted = false
  let warmedUp = false
  let timer: ReturnType<typeof setTimeout> | undefined
  page.signal.addEventListener('abort', () => clearTimeout(timer))

  const ask = (delay = 0) => {
    // Raised before the draw below, which then disables the rows shown, and an answer still on its
    // way becomes outdated. Clearing the timer makes one request out of quick typing.
    revision++
    clearTimeout(timer)
    timer = setTimeout(load, delay)
    draw()
  }

  /** One request at a time: what is asked for meanwhile becomes one more. */
  const load = async () => {
    // Set both ways: a call during a request notes true and leaves, a call that begins one resets
    // it. Three calls during one request thus lead to a single further one, which reads the query
    // as it stands by then.
    wanted = loading
    if (loading) return
    loading = true
    state = '正在读取原生候选…'
    page.clearError()
    draw()
    await whileBusy(part('native-file-refresh'), read)
    // read deals with its own errors, so this is reached after a failed request as well; otherwise
    // no later load could begin.
    loading = false
    if (wanted && !page.signal.aborted) void load()
  }

  const read = async () => {
    // Taken together with the query text, before the request, so that the answer can be matched to
    // its question.
    const asked = revision
    const query = part('native-file-query').value
    try {
      const path = route`/sessions/${sid}/native-files`
      const reply = await page.reply(api<SuggestionPage>(path, { query }))
      // An outdated answer is dropped without a message: ask has already arranged for the newer
      // request.
      if (asked !== revision) return
      if (!Array.isArray(reply.suggestions)) throw new Error('未收到文件候选列表')
      result = reply
      shownRevision = asked
      rowCount = rowsAtOnce
      const { length } = reply.suggestions
      state = length ? `${length}${reply.truncated ? '+' : ''} 个候选` : '暂无候选'
      draw()
      // Comes after the draw, when the list holds the new rows: a new answer starts at its top.
      part('native-file-list').scrollTop = 0
      // The agent's program builds its list on the first question.
      if (!length && !query && !warmedUp) {
        // Set once for the life of the page, so a project without files isn't asked without end.
        // The timer calls load and not ask, as the question is still the same revision.
        warmedUp = true
        timer = setTimeout(load, warmUp)
      }
    } catch (error) {
      if (asked !== revision || isAbort(error)) return
      state = ''
      draw()
      page.fail(error)
    }
  }

  const search = (event: KeyboardEvent) => {
    // During text composition Enter confirms the characters and must not start a search.
    if (event.key !== 'Enter' || isComposing(event)) return
    event.preventDefault()
    ask()
  }
  const browse = (path: string) => {
    // The template doesn't bind the field's value, so later draws leave this text in place.
    part('native-file-query').value = path
    ask()
  }
  const showMore = () => {
    // With 75 suggestions the count goes 30, 60, 90; slice then ends at 75, and as 90 is past the
    // length, scrolling adds nothing more.
    if (rowCount >= result.suggestions.length || fromEnd(part('native-file-list')) >= 100) return
    rowCount += rowsAtOnce
    draw()
  }

  const draw = () => {
    const { suggestions, cwd = '' } = result
    page.draw(html`<div class="field-with-button">
        <label class="field">文件或目录<input id="native-file-query" type="search" maxlength=${longestQuery}
          autocomplete="off" spellcheck="false" @input=${() => ask(typingPause)} @keydown=${search}></label>
        ${iconButton({ id: 'native-file-refresh', icon: 'refresh-cw', title: '刷新文件候选', click: () => ask() })}
      </div>
      <p id="native-file-base" class="mono cut" data-full-path=${cwd} ?hidden=${!cwd}>${cwd}</p>
      <div id="native-file-list" class="sheet dialog-list" @scroll=${showMore}>${suggestions
        .slice(0, rowCount)
        .map(row)}</div>
      <p id="native-file-state" class="note" role="status">${state}</p>`)
  }

  const row = (suggestion: NativeFileSuggestion) => {
    const { reference, path, absolutePath, reason, directory } = suggestion
    // A row without a reference can't be inserted either, but a folder among them can still be
    // browsed.
    const outdated = shownRevision !== revision
    return html`<div class="native-file-row">
      <button class="row skill-option native-file-insert" type="button" title=${reason || absolutePath || path}
        data-full-path=${absolutePath ?? nothing} ?disabled=${outdated || !reference}
        @click=${() => insert(reference!)}>${icon(directory ? 'folder' : 'file')}<span class="words"><b
          class="cut">${path}</b>${reason ? html`<small>${reason}</small>` : nothing}</span>${icon('plus')}</button>${
            directory
              ? iconButton({
                  icon: 'chevron-right',
                  title: '搜索此目录',
                  name: 'native-file-browse',
                  disabled: outdated || path.length > longestQuery,
                  click: () => browse(path),
                })
              : nothing
          }</div>`
  }

  // When the host can be reached again, the question is repeated only if the current one has no
  // answer yet.
  onReachChange(reached => reached && shownRevision !== revision && ask(), page.signal)
  ask()
}

/** Adds a word to what stands in the composer. */
function insert(reference: string): void {
  const { value } = $<HTMLTextAreaElement>('input')
  // One space separates the reference from earlier text, unless that already ends in white space
  // or there is none.
  const gap = !value || /\s$/.test(value) ? '' : ' '
  closeModal()
  writeText(`${value}${gap}${reference} `)
}
