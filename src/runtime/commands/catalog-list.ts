/*
 * Turns a command catalog into the rows of one tab, filtered by the query. catalogList picks and
 * filters the entries, draws the first batch at once and leaves the rest to laterBatches, which
 * adds one batch after each paint. A press on a command closes the dialog and writes it into the
 * composer; an agent's row has a button that starts a new session in that role.
 */
import { html, nothing } from 'lit-html'
import { asyncAppend } from 'lit-html/directives/async-append.js'
import { guard } from 'lit-html/directives/guard.js'
import { writeText } from '../../conversation/composer/composer'
import { composerDraft } from '../../conversation/composer/drafts'
import { newSession } from '../../navigation/new-session'
import { listOf } from '../../shell/border'
import { closeModal } from '../../shell/frame/dialog'
import { emptyState, iconButton } from '../../shell/frame/parts'
import { keyed } from '../../shell/frame/repeat'
import { afterPaint } from '../../shell/later'
import type { CatalogAgent, CatalogCommand, CommandCatalog } from './command-catalog'

/** So many rows come in one frame: a letter must not wait for hundreds of them. */
const batchSize = 12

/** Every entry of a tab that has the query in its name, its description or an alias. */
export function catalogList(catalog: CommandCatalog, tab: string, query: string, projectId: string): unknown {
  // Rows are rebuilt only if one of these three is another value. Other redraws of the page, such
  // as for a spinning button, leave the list and its pending batches alone.
  return guard([catalog, tab, query], () => {
    // Only the "all" tab keeps the agent's own commands; an entry that doesn't say counts as
    // custom.
    const commands = catalog.commands.filter(({ builtin }) => tab === 'all' || builtin !== true)
    const rows =
      tab === 'agents'
        ? found(catalog.agents, query).map(agent => agentView(agent, projectId))
        : found(commands, query).map(commandView)
    if (!rows.length) return emptyState('search', '暂无匹配项')
    // The array is new on each rebuild, so as a key it gives the later batches a container of
    // their own, apart from those of an earlier query.
    return html`${rows.slice(0, batchSize)}${keyed(rows, html`<div>${asyncAppend(laterBatches(rows))}</div>`)}`
  })
}

/**
 * The query must come in lower case, as only the entry is converted here. An empty query matches
 * everything.
 */
function found<Entry extends CatalogCommand>(entries: Entry[], query: string): Entry[] {
  return entries.filter(({ name, description = '', aliases }) =>
    `${name} ${description} ${listOf(aliases).join(' ')}`.toLocaleLowerCase().includes(query),
  )
}

/**
 * With 30 rows, 12 are drawn at once, and this yields 12 and then 6; with 12 or fewer it yields
 * nothing.
 */
async function* laterBatches(rows: unknown[]) {
  for (let start = batchSize; start < rows.length; start += batchSize) {
    await new Promise<void>(afterPaint)
    yield rows.slice(start, start + batchSize)
  }
}

function commandView({ name, description, argumentHint }: CatalogCommand) {
  return html`<button class="catalog-row" type="button" value=${name} @click=${takeCommand}>
    <span class="words"><b class="mono">/${name}</b><small>${description || argumentHint}</small></span>
  </button>`
}

function agentView({ name, description, model }: CatalogAgent, projectId: string) {
  const begin = () => newSession(projectId, '', 'claude', name)
  return html`<div class="catalog-row">
    <span class="words">
      <b><span class="mono">${name}</span> ${model ? html`<span class="badge">${model}</span>` : nothing}</b>
      <small>${description}</small>
    </span>
    ${iconButton({ icon: 'plus', title: '以此角色新建会话', click: begin })}
  </div>`
}

/** What has been written becomes the command's arguments. */
function takeCommand({ currentTarget }: Event): void {
  closeModal()
  // The name comes from the button's value. With an empty draft "deploy" gives "/deploy ", ready
  // for arguments.
  writeText(`/${(currentTarget as HTMLButtonElement).value} ${composerDraft().text}`)
}
