/*
 * Shows the models of a catalogue in a dialog where they can be searched, copied, tested, added,
 * renamed and deleted. The state of the list sits in closure variables: handlers change them and
 * then call `draw`, which renders the dialog from them. Renaming and deleting happen in a second
 * dialog, which afterwards opens the list anew with a changed copy of the models, so search, row
 * count and test steps start over there. Test results outlive that, because `probes` is a map
 * shared with the caller. Calls that change the catalogue run `list.changed` whether they succeed
 * or fail, since a failed reply does not prove that nothing was changed.
 */
import { html, nothing } from 'lit-html'
import { guard } from 'lit-html/directives/guard.js'
import { dateAndTime } from '../shell/dates'
import { errorText } from '../shell/errors'
import { closeModal, openPage } from '../shell/frame/dialog'
import { fromEnd } from '../shell/frame/elements'
import { gradually, inBlocks } from '../shell/frame/gradually'
import { commandButton, iconButton, searchField } from '../shell/frame/parts'
import { copyText, dotted } from '../shell/text'
import type { GatewayModel, GatewayModelChange, GatewayProbeResult, GatewaySource } from './gateway-host'
import { addModel, deleteModel, editModel, probeModel, sourceOf } from './gateway-host'
import { modelIdView } from './model-id'
import { mostRows, searchedText } from './model-options'

/** The models of one supplier, or of all. The dialog changes its own list, and has the page behind it read anew. */
export interface ModelList {
  profile: string
  title: string
  models: GatewayModel[]
  sources: GatewaySource[]
  /** The supplier, if the list is one supplier's. Only then can models be added. */
  sourceId?: string
  /** Unix seconds. */
  updated?: number
  /** What tests have shown since the page was last loaded, by model. */
  probes: Map<string, GatewayProbeResult>
  /** The catalogue is another now, or may be. */
  changed(): void
}

/**
 * The steps are the button's own words and the state of the test at once. A model without a step
 * shows '测试', and '确认测试' is the one step from which a tap sends the request.
 */
type ProbeStep = '确认测试' | '测试中…' | '通过' | '失败' | '重试'

/** So many are made in a frame. */
const rowsInABlock = 5

export function gatewayModelList(list: ModelList, feedback = ''): void {
  const { profile, sourceId, probes } = list
  const page = openPage('gateway-models', `${list.title} · 模型`, { showError: text => tell(text, true) })
  const steps = new Map<string, ProbeStep>()
  // Runs parallel to `list.models`, index by index, so it has to be built again whenever `list`
  // gets other models.
  let searched = list.models.map(searchedText)
  let matches = list.models
  let shown = mostRows
  let failed = false

  function tell(words = '', failure = false): void {
    feedback = words
    failed = failure
    draw()
  }

  // An empty query matches all models, since every string includes the empty one. The number of
  // rows goes back to one portion with each search.
  function search(text: string): void {
    const query = text.trim().toLowerCase()
    matches = list.models.filter((_, index) => searched[index]!.includes(query))
    shown = mostRows
    page.part('gateway-model-list').scrollTop = 0 // first, or the new rows are laid out far down as well
    draw()
  }

  // Taking `mostRows` as 100, 250 matches grow from 100 to 200 to 300 rows, where `slice` ends at
  // 250. From then on the first check stops further drawing while the user scrolls.
  function showMore(event: Event): void {
    if (shown >= matches.length || fromEnd(event.target as Element) > 80) return
    shown += mostRows
    draw()
  }

  function add(event: Event): void {
    // Comes before the check for a name: with an empty field the function returns early, and the
    // browser would otherwise submit the form and load a page.
    event.preventDefault()
    const name = page.part('gateway-model-name').value.trim()
    if (!name) return
    void page.change(
      event,
      () => addModel(profile, sourceId!, name).finally(list.changed),
      change => {
        // The host may answer with an id that is listed already. Then the list stays as it is, and
        // no id stands in it twice.
        const listed = list.models.some(({ id }) => id === change.model)
        if (!listed) list = { ...list, models: [...list.models, customModel(change, sourceId, name)] }
        searched = list.models.map(searchedText)
        // Setting a value from code fires no input event, so the search is also run by hand.
        // `tell` comes last and puts the host's message below the list.
        page.part('gateway-model-search').value = name
        search(name)
        tell(change.message)
      },
    )
  }

  /** A test costs money, so each one takes two taps. */
  async function probe(button: Element, id: string, source: string): Promise<void> {
    // The step is stored before `tell` draws, so the button and the words change together. Without
    // words the feedback is cleared.
    const reach = (step: ProbeStep, words?: string) => {
      steps.set(id, step)
      tell(words, step === '失败' || step === '重试')
    }
    // A first tap goes from no step to '确认测试', a second one to '测试中…' and on to a result. After
    // '通过', '失败' or '重试' the next tap asks for confirmation again.
    if (steps.get(id) !== '确认测试') {
      reach('确认测试', '测试会向该模型发送一次简短请求并消耗少量额度，再次点击确认。')
      button.scrollIntoView({ block: 'nearest' }) // those words have taken room from the list's lower edge
      return
    }
    reach('测试中…')
    try {
      const result = await probeModel(profile, source, id)
      // Stored before `reach`, because `reach` draws and the row reads its result from this map.
      probes.set(id, result)
      reach(result.ok ? '通过' : '失败', result.message)
    } catch (error) {
      // A request that throws leaves `probes` alone, so the row keeps the result it had before.
      reach('重试', errorText(error))
    }
  }

  function actionsView(model: GatewayModel, source: string) {
    const step = steps.get(model.id)
    // `list` is read at the tap and not while rendering. A row that `guard` has left untouched
    // since a model was added still hands over the current list.
    const edit = (deleting: boolean) => () => showModelForm(list, model, source, deleting)
    const pencil = () =>
      iconButton({ icon: 'pencil', title: '编辑自定义模型', small: true, click: edit(false) })
    return html`${commandButton({
      text: step ?? '测试',
      title: '发送一次小额真实请求',
      small: true,
      disabled: step === '测试中…',
      click: event => probe(event.currentTarget as Element, model.id, source),
    })}
      ${model.custom ? pencil() : nothing}
      ${iconButton({ icon: 'trash-2', title: '删除模型', small: true, danger: true, click: edit(true) })}`
  }

  function rowView(model: GatewayModel) {
    const { id, custom, upstreamModel } = model
    // The model's own supplier counts first, then the dialog's, then the one that `sourceOf`
    // finds. With none of them the row has no buttons, as testing, editing and deleting all need a
    // supplier's id.
    const source = model.sourceId || sourceId || sourceOf(model, list.sources)
    // A test made since the page was loaded outranks the result that came with the catalogue.
    const result = probes.get(id) ?? model.probe
    const tested = result ? (result.ok ? '实测通过' : '实测失败') : '尚未实测'
    return html`<div class="gateway-model">
      <button class="words" type="button" title="复制模型名称" @click=${() => copyText(id)}>
        <b>${modelIdView(id)}</b><small>${dotted(custom && '自定义', upstreamModel || id, tested)}</small>
      </button>
      ${source ? actionsView(model, source) : nothing}
    </div>`
  }

  function blockView(models: GatewayModel[]) {
    // A block is rendered again only if one of these values is another one: five models give ten
    // values, their objects and their steps. `probes` is not among them, so a new result shows
    // because a step changes along with it.
    const sources = [...models, ...models.map(({ id }) => steps.get(id))]
    return guard(sources, () => html`<div class="gateway-block">${models.map(rowView)}</div>`)
  }

  const addForm = () => html`<form class="gateway-add-model" @submit=${add}>
    <div class="field">
      <input id="gateway-model-name" class="mono" maxlength="160" placeholder="上游模型名称" aria-label="上游模型名称"
        autocapitalize="off" autocomplete="off" spellcheck="false">
    </div>
    ${commandButton({ text: '添加', icon: 'plus' })}
  </form>`

  // The feedback stands below the list: above it, it would move a test's button between its two taps.
  function draw(): void {
    const rows = matches.slice(0, shown)
    const updated = list.updated ? `更新于 ${dateAndTime(list.updated * 1_000)}。` : ''
    page.draw(html`${sourceId ? addForm() : nothing}
      ${searchField({ id: 'gateway-model-search', label: '搜索模型名称', input: search })}
      <p class="note">${matches.length} 个模型 · 已显示 ${rows.length}</p>
      <div id="gateway-model-list" class="sheet" @scroll=${showMore}>
        ${gradually(inBlocks(rows, rowsInABlock).map(blockView), 1)}
        ${rows.length ? nothing : html`<p class="note">暂无匹配模型，请先更新供应商模型列表。</p>`}
      </div>
      <p class="gateway-feedback ${failed ? 'bad' : ''}" role="status" ?hidden=${!feedback}>${feedback}</p>
      <p class="note gateway-models-foot">${updated}点击复制完整模型名称。目录保存在服务器，更新请使用供应商卡片的刷新按钮。</p>
      ${commandButton({ text: '关闭', name: 'gateway-models-foot', click: closeModal })}`)
  }
  draw()
}

/**
 * Builds the entry from the host's answer, so the list can show it without waiting for the
 * catalogue to be read again. The typed name stands in if the answer has no upstream name.
 */
function customModel(change: GatewayModelChange, sourceId: string | undefined, name: string): GatewayModel {
  return { id: change.model, sourceId, upstreamModel: change.upstreamModel || name, custom: true }
}

/** Asks before a model is deleted, or for its new name, and leads back to the list. */
function showModelForm(list: ModelList, model: GatewayModel, source: string, deleting: boolean): void {
  const back = () => gatewayModelList(list)
  const page = openPage('gateway-model-edit', deleting ? '删除模型' : '编辑自定义模型', { back })
  // What is left after a deletion, and what a renamed model is added to.
  const others = list.models.filter(({ id }) => id !== model.id)

  async function remove() {
    const { message } = await deleteModel(list.profile, source, model.id).finally(list.changed)
    return { message, models: others }
  }

  async function rename() {
    const name = page.part('gateway-model-name').value.trim()
    // The form is `novalidate`, so the field's `required` does not stop an empty submission; this
    // check does.
    if (!name) throw new Error('请输入模型名称')
    const change = await editModel(list.profile, source, model.id, name).finally(list.changed)
    // The new id may belong to another entry, which then gives way: with a, b and c, renaming b to
    // c leaves a and the new c. The renamed model moves to the end.
    const models = [...others.filter(({ id }) => id !== change.model), customModel(change, source, name)]
    return { message: change.message, models }
  }

  // `remove` and `rename` give the same shape, a message and the models that remain, so one
  // callback can lead back to the list for both.
  const submit = (event: Event) =>
    page.change(event, deleting ? remove : rename, ({ models, message }) =>
      gatewayModelList({ ...list, models }, message),
    )
  const note = deleting
    ? '从目录移除此模型，刷新不会重新添加。已使用它的会话不受影响。'
    : '仅修改自定义模型，已有会话仍使用原模型；请在会话设置中重新选择。'
  const nameField = html`<label class="field">上游模型名称
    <input id="gateway-model-name" class="mono" maxlength="160" required .value=${model.upstreamModel ?? ''}
      autocapitalize="off" autocomplete="off" spellcheck="false">
  </label>`
  page.draw(html`<form class="gateway-form" novalidate @submit=${submit}>
    <p class="note">${note}</p>
    <p>${modelIdView(model.id)}</p>
    ${deleting ? nothing : nameField}
    <div class="dialog-actions">
      ${commandButton({ text: '取消', click: back })}
      ${commandButton({ text: deleting ? '删除' : '保存', primary: true, danger: deleting })}
    </div>
  </form>`)
}
