/*
 * Draws a pending request as a lit-html card in one of three shapes: an approval with decision
 * buttons, a set of questions, or a form of an MCP server. What the user enters goes into the
 * store's drafts under the key of the place, and both the next drawing and the submit read it from
 * there, not from the page. A finished answer is handed to the place as a response; sending it is
 * the caller's part. For forms, the raw input is kept as entered and gets its final type just
 * before it is handed over.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { IconName } from '../../shell/frame/icons'
import { icon } from '../../shell/frame/icons'
import { toast } from '../../shell/frame/notices'
import { choice } from '../../shell/frame/option-picker'
import { note } from '../../shell/frame/parts'
import { outwardLink, webAddress } from '../../shell/links'
import { store } from '../../shell/store'
import type {
  Decision,
  Elicitation,
  ElicitationField,
  PendingRequest,
  RequestQuestion,
  RequestResponse,
} from '../../shell/types'
import { secretRequests } from './answer-drafts'
import { subjectView } from './approval-subject'
import { guardPresses } from './press-guard'

/** Where a request stands, and who takes its answer. */
export interface RequestPlace {
  /** What the user types is kept under this name, also while the request is not on screen. */
  key: string
  /**
   * Takes the finished response. The draft is still in the store at this moment, so a failed
   * sending need not cost the user the text.
   */
  answer(response: RequestResponse): void
  /** A choice has changed what the request shows. */
  redraw(): void
  /** Says why an answer can't be sent yet. By default that is a notice. */
  complain?(text: string): void
}

/** The name of a session's request. The ids 7 and "7" belong to two requests. */
export function responseKey({ payload }: PendingRequest, sid = store.current?.id ?? ''): string {
  // JSON keeps the two apart: in session s1 the number gives `s1:7`, the string `s1:"7"`.
  return `${sid}:${JSON.stringify(payload.requestId)}`
}

/** The requests of the open session that still wait for an answer. */
export function openRequests(): PendingRequest[] {
  // A request leaves this list as soon as its key is in `store.responding`, before the host has
  // confirmed anything. With no open session the list is empty.
  const sid = store.current?.id
  return sid ? store.requests.filter(request => !store.responding.has(responseKey(request, sid))) : []
}

/** One request with everything that answers it. */
export function approvalHtml({ method, payload }: PendingRequest, place: RequestPlace): TemplateResult {
  // The order decides the shape: a form goes before questions, and an approval is what remains.
  if (payload.elicitation) return elicitationHtml(payload.elicitation, place)
  if (payload.questions) return questionsHtml(payload, payload.questions, place)
  // An empty command counts as none, so that the changes or permissions are shown in its place. If
  // there is nothing at all, the subject is '' and `subjectView` draws nothing.
  const subject = asText(payload.command || payload.changes || payload.permissions || '')
  // A request without a list of decisions offers all four; an empty list offers none. The buttons
  // stand in the order of `decisions`, whatever the order in the request.
  const offered = decisions.filter(({ name }) => payload.availableDecisions?.includes(name) ?? true)
  const asked = method.includes('fileChange') ? '允许修改文件？' : '允许执行此操作？'
  // The guard gets the whole payload: another command under the same id starts the waiting time
  // anew, though the buttons have not moved.
  return html`<section class="approval">
    <h3>${icon('shield-alert')}需要你的审批</h3>
    <p>${payload.reason || asked}</p>
    ${subjectView(subject)}
    <div class="decisions" ${guardPresses(payload)}>${offered.map(
      ({ name, symbol, label, look }) =>
        html`<button class="command decide ${look}" type="button" data-decision=${name}
          @click=${() => place.answer({ decision: name })}>${icon(symbol)}${label}</button>`,
    )}</div>
  </section>`
}

/**
 * The order here is the order of the buttons. `name` goes out unchanged as the decision, so it
 * must be a word that the host knows.
 */
const decisions: { name: Decision; symbol: IconName; label: string; look: string }[] = [
  { name: 'accept', symbol: 'check', label: '允许一次', look: 'primary' },
  { name: 'acceptForSession', symbol: 'check-check', label: '允许本会话', look: '' },
  { name: 'decline', symbol: 'x', label: '拒绝', look: 'danger' },
  { name: 'cancel', symbol: 'square', label: '拒绝并中断', look: 'danger' },
]

/**
 * Commands stay as they are. Changes and permissions become indented JSON, whose line breaks give
 * `subjectView` rows to count and to fold.
 */
const asText = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value, null, 2))

/**
 * The draft is a list of texts by the position of the question, while the answers go out by the
 * question's id.
 */
function questionsHtml(
  { description, helpUrl }: PendingRequest['payload'],
  questions: RequestQuestion[],
  { key, answer, redraw, complain = toast }: RequestPlace,
) {
  // Read afresh at each call, so that a second input builds on the first even if nothing was drawn
  // in between. The list is as long as the questions: two questions without a draft give ['', ''].
  const texts = () => questions.map((_, position) => store.questionDrafts.get(key)?.[position] ?? '')
  const submit = (event: Event) => {
    event.preventDefault()
    const typed = texts()
    // One blank answer holds back the whole form, and spaces alone count as blank. The texts
    // themselves are sent untrimmed.
    if (typed.some(text => !text.trim())) {
      complain('请先选择或输入回答')
      return
    }
    // With the ids a and b and the texts ['x', 'y'] this gives { a: { answers: ['x'] }, b: {
    // answers: ['y'] } }.
    answer({
      answers: Object.fromEntries(questions.map(({ id }, position) => [id, { answers: [typed[position]!] }])),
    })
  }
  // `write` marks the request as secret before the text enters the drafts, so the text is never
  // there unmarked. The mark holds for the whole request: the answers to its other questions are
  // not stored either. Key and position in the radio name keep the groups of different questions
  // and cards from unticking each other.
  return html`<form class="approval question-form" novalidate @submit=${submit}>
    <h3>${icon('message-circle-question')}等待回答</h3>
    ${note(description)}${nativeDialogHelp(helpUrl)}
    ${questions.map((question, position) => {
      const write = (text: string) => {
        if (question.isSecret) secretRequests.add(key)
        store.questionDrafts.set(key, texts().with(position, text))
        redraw()
      }
      const name = `choice-${key}-${position}`
      return questionView(question, name, texts()[position]!, write)
    })}
    <div class="decisions" ${guardPresses(questions)}>
      <button class="command primary answer" type="submit">${icon('arrow-up')}提交回答</button>
    </div>
  </form>`
}

/** The text field holds the answer; an option writes its label into it, and is ticked while it stands there. */
function questionView(
  { question, options = [], allowFreeText, isSecret }: RequestQuestion,
  name: string,
  text: string,
  write: (text: string) => void,
) {
  // `live` compares with what the page shows now, not with the last drawing, since the user's own
  // click or typing has changed it meanwhile. Typing on after choosing an option makes the text
  // differ from the label, and the tick goes. The text field is missing just when `allowFreeText`
  // is exactly false.
  return html`<div class="question" role="group" aria-label=${question}>
    <b>${question}</b>
    ${
      options.length
        ? html`<div class="question-options">${options.map(
            ({ label, description }) => html`<label class="question-choice"><input type="radio" name=${name}
              .checked=${live(label === text)} @change=${() => write(label)}><span class="words"><b>${label}</b>${
                description ? html`<small>${description}</small>` : nothing
              }</span></label>`,
          )}</div>`
        : nothing
    }
    ${
      allowFreeText === false
        ? nothing
        : html`<input class="question-text" type=${isSecret ? 'password' : 'text'} aria-label=${question}
            placeholder="其他回答…" autocomplete="off" .value=${live(text)}
            @input=${(event: Event) => write((event.target as HTMLInputElement).value)}>`
    }
  </div>`
}

/** A link to the agent's own help page: only an address that can neither run anything nor carry a password. */
export function nativeDialogHelp(address?: string) {
  // Plain http gets no link either.
  if (webAddress(address)?.protocol !== 'https:') return nothing
  return outwardLink(address, '查看原生说明', { name: 'native-dialog-help' })
}

/** The form of an MCP server. */
function elicitationHtml(form: Elicitation, { key, answer, redraw }: RequestPlace) {
  const { server, message, mode, url, fields = [] } = form
  // Holds just the fields that the user has touched. For the others `fieldValue` finds no key and
  // takes the default.
  const values = () => store.elicitationDrafts.get(key) ?? {}
  // Starts from the present draft, not from the one last drawn, so that quick inputs in two fields
  // don't undo each other.
  const write = (name: string, value: unknown) =>
    store.elicitationDrafts.set(key, { ...values(), [name]: value })
  const submit = (event: Event) => {
    event.preventDefault() // the browser has checked the fields, and says itself what is wrong with one
    // Accepting in another mode, such as `url`, sends the bare decision without content.
    const content = mode === 'form' ? { content: elicitationValues(fields, values()) } : {}
    answer({ decision: 'accept', ...content })
  }
  // Declining and cancelling are plain buttons, not submits: a half-typed email address that the
  // browser objects to can't hold them back. An unsupported form can't be accepted, so it has just
  // these two.
  return html`<form class="approval elicitation" @submit=${submit}>
    <h3>${icon('funnel')}MCP · ${server}</h3>
    ${message ? html`<p>${message}</p>` : nothing}
    ${mode === 'url' ? outwardLink(url, '打开网页') : nothing}
    ${mode === 'form' ? fields.map(field => fieldView(field, fieldValue(field, values()), write, redraw)) : nothing}
    <div class="decisions" ${guardPresses(form)}>
      <button class="command danger elicit-answer" type="button" title="拒绝请求" data-decision="decline"
        @click=${() => answer({ decision: 'decline' })}>${icon('x')}拒绝</button>
      <button class="command elicit-answer" type="button" title="取消本次交互" data-decision="cancel"
        @click=${() => answer({ decision: 'cancel' })}>${icon('square')}取消</button>
      ${
        mode === 'unsupported'
          ? nothing
          : html`<button class="command primary elicit-answer" type="submit" data-decision="accept">${icon('arrow-up')}提交</button>`
      }
    </div>
  </form>`
}

/**
 * Values by field name, as the inputs give them: a number field leaves the string '5' here, and
 * `sentValue` makes it 5.
 */
type Values = Record<string, unknown>

/** What the user has entered, even nothing; else the form's own proposal. */
function fieldValue({ name, default: proposal }: ElicitationField, values: Values): unknown {
  // An entered '' wins over the default, so a proposal can be cleared. `hasOwn` also keeps a field
  // named `constructor` from finding an inherited member.
  return Object.hasOwn(values, name) ? values[name] : proposal
}

/**
 * Draws one field by its type. Arrays must come before the check for options: they have options
 * too, and would otherwise become a single choice.
 */
function fieldView(
  field: ElicitationField,
  value: unknown,
  write: (name: string, value: unknown) => void,
  redraw: () => void,
) {
  const { name, type, description, options = [] } = field
  const label = `${field.label ?? name}${field.required ? ' *' : ''}`
  const note = description ? html`<small class="field-note">${description}</small>` : nothing
  const target = (event: Event) => event.target as HTMLInputElement

  if (type === 'boolean') {
    return html`<div class="field elicitation-field" data-name=${name}><label class="elicitation-check"><input class="tick"
      type="checkbox" .checked=${live(value === true)}
      @change=${(event: Event) => write(name, target(event).checked)}>${label}</label>${note}</div>`
  }
  if (type === 'array') {
    const chosen = Array.isArray(value) ? value : []
    // `chosen` belongs to this drawing. Without the redraw, the next tick would start from the old
    // list: after ticking a and then b, just b would be left.
    const toggle = (event: Event, option: string) => {
      write(name, target(event).checked ? [...chosen, option] : chosen.filter(other => other !== option))
      redraw()
    }
    return html`<div class="field elicitation-field" data-name=${name} role="group" aria-label=${label}><span>${label}</span><div
      class="elicitation-checks">${options.map(
        option => html`<label class="elicitation-check"><input class="tick" type="checkbox"
          .checked=${live(chosen.includes(option.value))}
          @change=${(event: Event) => toggle(event, option.value)}>${option.label ?? option.value}</label>`,
      )}</div>${note}</div>`
  }
  if (options.length) {
    const change = (value: string) => {
      write(name, value)
      redraw()
    }
    // Option values are turned into strings here, as in `chosenOption`, so that both sides of the
    // comparison match.
    const list = options.map(option => ({
      value: String(option.value),
      text: option.label ?? String(option.value),
    }))
    // Stands for no choice yet. Its '' is what the picker gets when the value matches none of the
    // options.
    const none = { value: '', text: '未选择', disabled: true }
    return html`<div class="field elicitation-field" data-name=${name}><span>${label}</span>${choice({
      label,
      value: chosenOption(field, value) ?? '',
      options: [none, ...list],
      change,
    })}${note}</div>`
  }
  // The step 'any' lets a number such as 2.5 pass the browser's check, which would otherwise
  // accept whole steps only.
  return html`<label class="field elicitation-field" data-name=${name}><span>${label}</span><input autocomplete="off"
    type=${inputType(field)} step=${type === 'integer' ? 1 : type === 'number' ? 'any' : nothing}
    .value=${live(String(value ?? ''))} @input=${(event: Event) => write(name, target(event).value)}>${note}</label>`
}

/**
 * Formats other than date and email fall back to a text field.
 */
function inputType({ type, format }: ElicitationField): string {
  if (type === 'integer' || type === 'number') return 'number'
  return format === 'date' || format === 'email' ? format : 'text'
}

/**
 * Serves both the drawing and the sending: a default that is not among the options shows as not
 * chosen and is not sent.
 */
function chosenOption({ options = [] }: ElicitationField, value: unknown): string | undefined {
  const chosen = options.find(option => String(option.value) === String(value ?? ''))
  return chosen && String(chosen.value)
}

/** The content of a form as its server expects it. A field that may stay empty and does so is left out. */
export function elicitationValues(fields: ElicitationField[], values: Values): Values {
  // Dropping just `undefined` keeps false, '' and [] in the content, where they are real answers.
  const filled = fields.map(field => [field.name, sentValue(field, fieldValue(field, values))])
  return Object.fromEntries(filled.filter(([, value]) => value !== undefined))
}

/**
 * Gives the value in its field's type, or `undefined` to leave the field out.
 */
function sentValue(field: ElicitationField, value: unknown): unknown {
  const { type, required, options = [] } = field
  // A box nobody has touched, without a default, is sent as false and not left out.
  if (type === 'boolean') return value === true
  if (type === 'array') {
    // Going through the options puts the values in the form's order and drops what the form
    // doesn't offer: ['c', 'a'] becomes ['a', 'c'].
    const chosen = options
      .map(option => option.value)
      .filter(option => Array.isArray(value) && value.includes(option))
    return chosen.length || required ? chosen : undefined
  }
  // Without a valid choice even a required field is left out, since there is no value to send.
  if (options.length) return chosenOption(field, value)
  const text = String(value ?? '')
  // The empty text must be caught first, because `Number('')` is 0 and would pass for an answer.
  if (type === 'integer' || type === 'number') return text ? Number(text) : undefined
  return text || required ? text : undefined
}
