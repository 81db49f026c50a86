/*
 * Runs the page on which side questions are asked and answered. Loaded pages, pushed events and
 * the user's own sends all go through `merge`, which rebuilds `entries` and clears the draft once
 * the host is known to have the question. The list state lives as long as the open page, while the
 * draft is written to the preferences and so outlasts a reload. A send stores its id before the
 * request leaves, and a load puts an unconfirmed draft back into the list.
 */
import { isComposing } from '../../shell/frame/composing'
import './side-questions.css'
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { keepReadersPlace } from '../../conversation/view-position'
import { listOf } from '../../shell/border'
import { errorText } from '../../shell/errors'
import { openPage } from '../../shell/frame/dialog'
import { typed } from '../../shell/frame/fields'
import { icon } from '../../shell/frame/icons'
import { repeatLoad } from '../../shell/frame/loads'
import { emptyState, errorLine, failureBanner, iconButton } from '../../shell/frame/parts'
import { repeat } from '../../shell/frame/repeat'
import { profileKey, readPreference, writePreference } from '../../shell/host'
import { route } from '../../shell/route'
import { hostNow, store } from '../../shell/store'
import { unlessDead } from '../../shell/sync/dead-request'
import { copyText, elapsedDuration, messageId } from '../../shell/text'
import { api } from '../../shell/transport'
import type { SideQuestion } from '../../shell/types'
import { listen } from '../news'
import { type PageKind, pagedLoads } from '../paged-loads'
import { localEntry, mergeSideQuestions, type SideDraft, sideDraft } from './side-question-list'

interface SideQuestionPage {
  items?: SideQuestion[]
  hasMore?: boolean
  before?: number
}

/**
 * A status that is not listed here is shown as it came.
 */
const labels: Record<string, string> = {
  submitting: '正在提交',
  running: '正在回答',
  completed: '已回答',
  unanswered: '未获得答复',
  failed: '失败',
  unknown: '结果未确认',
}
/**
 * Session statuses in which no question can be sent.
 */
const outOfReach = ['starting', 'disconnected', 'error', 'archived']

/** Questions to Claude Code beside the conversation, and their answers. */
export function showClaudeSideQuestions(sid: string): void {
  // `maySend` judges by the status of the open session, so the page makes sense for that one only.
  if (store.current?.id !== sid) return
  const page = openPage('claude-side', '侧边提问', { session: sid })
  const draftKey = profileKey(`claude-side-draft:${sid}`)
  // Read anew on each call, because another tab may have written it since.
  const storedDraft = () => sideDraft(readPreference<unknown>(draftKey, null))
  let draft = storedDraft()
  let entries: SideQuestion[] = []
  /** What has come since the running load began: a list that begins anew may not have it yet. */
  let arrived: SideQuestion[] = []
  // Where the next older page starts, and whether there is one.
  let older: { before?: number; hasMore?: boolean } = {}
  // Decides which end `mergeSideQuestions` cuts once there are more than 100 entries.
  let readingOlder = false
  let posting = false
  let sendError = ''
  const loads = pagedLoads(page.signal, { load, draw: drawList })

  // An empty question is stored as null, which `sideDraft` reads back as an empty draft.
  function keepDraft(next: SideDraft): void {
    draft = next
    writePreference(draftKey, next.question ? next : null)
  }

  function merge(news: SideQuestion[]): void {
    entries = mergeSideQuestions(entries, news, readingOlder)
    // Both id and text must match: after an edit the draft has no id, so the answer to the earlier
    // question leaves the new text alone.
    if (!news.some(({ id, question, local }) => !local && id === draft.id && question === draft.question))
      return
    const stored = storedDraft()
    if (stored.id === draft.id) keepDraft({ question: '' })
    else draft = stored // another tab has begun the next one
    sendError = ''
  }

  // Also notes the entry in `arrived`, so that a reset under way can lay it over its reply.
  function hear(entry: SideQuestion): void {
    arrived.push(entry)
    merge([entry])
    drawList()
  }

  // `arrived` is emptied before the request, not after it, or entries heard in between would be
  // lost.
  async function load(kind: PageKind): Promise<void> {
    arrived = []
    const before = kind === 'older' ? older.before : undefined
    try {
      const reply = await page.reply(
        unlessDead(api<SideQuestionPage>(route`/sessions/${sid}/side-questions?limit=20&before=${before}`)),
      )
      // Only now that a reply is there: a failed reset leaves the old list standing.
      if (kind === 'reset') entries = []
      if (kind !== 'newest') readingOlder = kind === 'older'
      merge([...listOf(reply.items), ...arrived])
      // A newest page taken in while older ones are read must not move the cursor, or the next
      // load upwards would start from the wrong end.
      if (kind !== 'newest' || !readingOlder) older = reply
      sendError = ''
    } finally {
      // A question that may never have arrived shows all the more when the host can't be asked.
      const isListed = entries.some(({ id }) => id === draft.id)
      // A local entry never counts as the host's confirmation, so this merge leaves the draft as
      // it is.
      if (draft.id && !isListed) merge([localEntry(draft, posting ? 'submitting' : 'unknown')])
    }
  }

  // Marks the question as submitting at once and then lets the host's entry, or an unknown
  // outcome, replace that. The draft stays until `merge` sees the host's entry.
  async function send(event: Event): Promise<void> {
    event.preventDefault()
    if (!maySend()) return
    // A draft that was tried before keeps its id and time. Times are in seconds here, while
    // `hostNow` gives milliseconds.
    const { id = messageId(), createdAt = hostNow() / 1_000 } = draft
    const asked = { id, createdAt, question: draft.question.trim() }
    keepDraft(asked) // before it travels: after a restart it is sent under the same id, which the host takes once
    posting = true
    // Must come before `hear`: a local entry sorts last, and a full list cut for reading upwards
    // would drop it.
    readingOlder = false
    sendError = ''
    hear(localEntry(asked, 'submitting'))
    drawList(true)
    try {
      const body = { id, question: asked.question }
      const path = route`/sessions/${sid}/side-question`
      const { item } = await unlessDead(api<{ item?: SideQuestion }>(path, body))
      // A page that has been left must not touch the draft: another may be open by now.
      if (item && !page.signal.aborted) hear(item)
      loads.reset()
    } catch (error) {
      // If the host's own entry came by an event before the request failed, the question did
      // arrive and no error is shown.
      if (entries.some(entry => entry.id === id && entry.local)) sendError = errorText(error)
      hear(localEntry(asked, 'unknown'))
    }
    // Reached after success and failure alike; the draw that follows lets the button work again.
    posting = false
    drawList()
  }

  // New text is a new question, so the draft loses its id and the next send makes another.
  function write(event: Event): void {
    keepDraft({ question: typed(event) })
    draw()
  }

  // Enter alone stays a line break, and a key press that belongs to an input method does not send.
  function sendByKey(event: KeyboardEvent): void {
    if (event.key === 'Enter' && (event.ctrlKey || event.metaKey) && !isComposing(event)) void send(event)
  }

  // Asks for older questions shortly before the top is reached.
  function scrolled({ target }: Event): void {
    if (older.hasMore && (target as Element).scrollTop < 50) loads.older()
  }

  // One question at a time: this covers those the host is answering, and `posting` the one still
  // on its way.
  const isAnswering = () => entries.some(({ status }) => status === 'running')
  const maySend = () =>
    !posting &&
    !isAnswering() &&
    draft.question.trim() !== '' &&
    !outOfReach.includes(store.current?.status ?? '')

  function draw(): void {
    const loading = loads.running !== undefined
    page.draw(html`
      <div class="toolbar">
        <span class="note" role="status">${loading ? '加载中…' : isAnswering() ? '正在回答' : ''}</span>
        ${iconButton({ icon: 'refresh-cw', title: '刷新到最新', spinning: loading, click: loads.reset })}
      </div>
      <div id="side-question-list" class="scrolling" @scroll=${scrolled}>
        ${repeat(entries, entry => entry.id, entryView)}
        ${entries.length || loading || loads.error ? nothing : emptyState('message-circle-question', '暂无侧边提问')}
      </div>
      ${failureBanner(loads.error, loads.retry)}
      ${errorLine(sendError, 'side-question-error')}
      <div class="side-question-field field">
        <textarea id="side-question" rows="2" maxlength="8192" placeholder="提问…" aria-label="侧边问题"
          .value=${live(draft.question)} @input=${write} @keydown=${sendByKey}></textarea>
        ${iconButton({
          id: 'side-question-send',
          icon: 'arrow-up',
          title: '发送侧边问题',
          primary: true,
          disabled: !maySend(),
          spinning: posting,
          click: send,
        })}
      </div>`)
  }

  // Does nothing once the page has been left, since loads and sends may finish later.
  function drawList(toEnd = false): void {
    if (!page.signal.aborted) keepReadersPlace(page.part('side-question-list'), toEnd ? Infinity : 60, draw)
  }

  // Puts the list on the page, which `drawList` looks up by its id.
  draw()
  listen('sideQuestion', page.signal, entry => entry && hear(entry))
  // The session's status may have changed, and with it whether sending is allowed.
  listen('header', page.signal, draw)
  repeatLoad(page.signal, draw, { every: 1_000 }) // the times go on
  loads.start()
}

/**
 * While a question is under way its time runs on to the present; afterwards it stands still.
 * Created at 10 and updated at 25, it shows the duration from 10,000 to 25,000 ms, that is 15
 * seconds.
 */
function entryView({ id, question, response, status, truncated, createdAt, updatedAt, error }: SideQuestion) {
  const underWay = status === 'running' || status === 'submitting'
  const end = underWay || updatedAt === undefined ? hostNow() : updatedAt * 1_000
  const copy = () => copyText(response!)
  return html`<article class="side-question" data-item=${id} data-status=${status}>
    <p class="side-asked">${question}</p>
    ${response ? html`<p class="side-answer">${response}</p>` : nothing}
    <footer class="note">
      ${underWay ? icon('loader-circle', 'spin') : nothing}
      <span class="side-state">${labels[status] ?? status}${truncated ? ' · 答复已截断' : ''}</span>
      <span>已用时 ${createdAt === undefined ? '—' : elapsedDuration(createdAt * 1_000, end)}</span>
      ${response ? iconButton({ icon: 'copy', title: '复制答复', small: true, click: copy }) : nothing}
    </footer>
    ${error ? html`<p class="form-error">${error}</p>` : nothing}
  </article>`
}
