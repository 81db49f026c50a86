/*
 * Shows the instruction files and automatic memories of a session, with switches for the settings
 * that govern them. One catalog feeds both tabs, the switches and the folder list, and it is
 * replaced whole by a refresh or a changed switch. Choosing a file reads it and hands it to the
 * text reader, unless something else was done in the meantime. From then on the reader works by
 * session id and checks before and after each save that this session is still the current one.
 */
import { html, nothing } from 'lit-html'
import { openTextDocument } from '../../files/text/text-reader'
import { type DocumentSaveResult, textSave } from '../../files/text/text-save'
import { listOf } from '../../shell/border'
import { disclosure } from '../../shell/frame/disclosure'
import { switchField, tabs } from '../../shell/frame/fields'
import { icon } from '../../shell/frame/icons'
import { note } from '../../shell/frame/parts'
import { store } from '../../shell/store'
import { unlessMade } from '../../shell/sync/repeatable'
import type { DocumentPayload } from '../../shell/types'
import { askSession, openConfigPage } from '../config-page'
import { inSteps, sheetOf, unread } from '../config-views'
import { reconnectBlock } from '../reconnect'
import type { MemoryCatalog, MemoryEntry, MemorySetting } from './records'

/**
 * The keys double as the names of the catalog's two lists, which catalogView looks up by the
 * chosen tab.
 */
const tabLabels = { files: '指令文件', memories: '自动记忆' }

/** The files that the agent reads when it starts, and whether it keeps notes by itself. */
export function showClaudeMemory(back: () => void): void {
  let data: MemoryCatalog | undefined
  let tab: keyof typeof tabLabels = 'files'
  /** The file on its way. Whatever else the person does meanwhile takes its place, and no reader opens. */
  let opening: { id: string } | undefined

  const page = openConfigPage('claude-memory', '记忆与指令', {
    toolbar: () => ({
      back: { title: '返回会话设置', click: back },
      refresh: { title: '刷新原生记忆', click: load },
    }),
    content: () => html`
      ${tabs(tabLabels, tab, page.act(showTab))}
      ${data ? catalogView(data) : unread(page.loading, '正在读取原生记忆…', '尚未读取记忆目录')}`,
  })
  const steps = inSteps(page, 40, '加载更多记忆')
  const reconnect = reconnectBlock(page, '重新连接并加载记忆', '正在重连，指令与记忆将在启动时加载')
  load()

  // Clearing opening first means that a file still being read is ignored when it arrives.
  function load(): void {
    opening = undefined
    void page.load(async () => (data = await page.ask<MemoryCatalog>('native-memory')))
  }

  // Each tab starts again at 40 rows, since both share one counter.
  function showTab(chosen: typeof tab): void {
    opening = undefined
    tab = chosen
    steps.reset()
  }

  // The host is told which value the switch was seen at: turning it on sends enabled true with
  // expected false.
  function saveSetting(key: 'autoMemoryEnabled' | 'autoDreamEnabled', enabled: boolean): void {
    opening = undefined
    void page.perform(async () => {
      const body = { key, enabled, expected: !enabled }
      type Reply = { memory?: MemoryCatalog; applied?: boolean }
      // If the outcome is in doubt, the catalog is read again, and the save counts as made when
      // the setting has the wanted value. That reply has no applied flag, so the remark below
      // about the running session still appears.
      const reply = await unlessMade(page.ask<Reply>('memory-setting', body), async () => {
        const memory = await page.ask<MemoryCatalog>('native-memory')
        const settings = { autoMemoryEnabled: memory.auto_memory, autoDreamEnabled: memory.auto_dream }
        return settings[key]?.enabled === enabled ? { memory } : undefined
      })
      // Assigned before the throw, so that the switches follow the returned catalog even when the
      // session has not confirmed the change.
      data = reply.memory
      if (!reply.applied) throw new Error('设置已保存，但当前会话尚未确认生效，请刷新或重新连接会话。')
    })
  }

  // The token is a new object for each click and is compared by identity. When the same file is
  // clicked twice, the first reply finds another token and is dropped, so only the second opens a
  // reader.
  async function open({ id }: MemoryEntry): Promise<void> {
    const mine = (opening = { id })
    page.clearError()
    page.redraw()
    try {
      const file = await page.ask<DocumentPayload>('memory-read', { id })
      if (opening === mine) openMemoryFile(page.sid, id, file, () => showClaudeMemory(back))
    } catch (error) {
      // A failure of a file that is no longer wanted is kept quiet, and must not clear the token
      // of its successor.
      if (opening !== mine) return
      opening = undefined
      page.fail(error)
      page.redraw()
    }
  }

  // The defaults let a catalog without these settings be drawn: their switches then show as off
  // and disabled.
  function catalogView({ auto_memory = {}, auto_dream = {}, truncated, ...catalog }: MemoryCatalog) {
    const entries = listOf(catalog[tab])
    const folders = listOf(catalog.folders)
    // Unknown is kept apart from off, because undefined means that the host named no value.
    const state = auto_memory.enabled === undefined ? '未知' : auto_memory.enabled ? '已开启' : '未开启'
    const dream = html`
      ${settingView('自动整理记忆', 'autoDreamEnabled', auto_dream, '未知')}${note(auto_dream.detail)}`
    return html`
      <section class="sheet card">
        ${settingView('自动记忆', 'autoMemoryEnabled', auto_memory, state)}
        ${auto_dream.shown ? dream : nothing}
      </section>
      ${note('开关保存到当前用户配置，对该配置下的所有会话生效。')}
      ${sheetOf(steps.shown(entries), entryView, '原生当前未列出文件')}
      ${steps.more(entries)}
      ${folders.length ? foldersView(folders) : nothing}
      ${note(truncated && '目录过长，仅显示部分原生条目。')}
      ${note('编辑文件后需重新连接会话加载新指令与记忆；其他已运行会话需分别重连。')}
      ${reconnect.view()}`
  }

  function settingView(
    name: string,
    key: Parameters<typeof saveSetting>[0],
    setting: MemorySetting,
    state: string,
  ) {
    // A switch without a true or false can't be used: saveSetting takes the expected value to be
    // the opposite of the new one, which holds only if the present one is known.
    return switchField({
      label: `所有会话的${name}`,
      words: html`<span class="words"><span>${name}</span><small>${setting.status || state}</small></span>`,
      value: setting.enabled === true,
      disabled: page.loading || !setting.toggleable || typeof setting.enabled !== 'boolean',
      change: enabled => saveSetting(key, enabled),
    })
  }

  // A file that doesn't exist yet can be opened only if it is creatable, and is marked as new.
  function entryView(entry: MemoryEntry) {
    const { id, exists, path } = entry
    const end = exists ? icon('chevron-right') : html`<span class="note">新建</span>`
    return html`<button class="row memory-file" type="button" ?disabled=${!exists && !entry.creatable}
      @click=${() => open(entry)}>
      ${icon(exists ? 'file-text' : 'file-plus')}
      <span class="words">
        <b>${entry.label}</b>
        <small>${entry.description || entry.type}</small>
        <small class="mono cut" title=${path}>${path}</small>
      </span>
      ${opening?.id === id ? icon('loader-circle', 'spin') : end}
    </button>`
  }
}

function foldersView(folders: NonNullable<MemoryCatalog['folders']>) {
  return disclosure({
    summary: `原生记忆目录 · ${folders.length}`,
    content: () =>
      folders.map(
        ({ label, kind, path }) =>
          html`<div class="facts">
            <b>${label || kind || '目录'}</b><span class="mono">${path}</span>
          </div>`,
      ),
  })
}

/** The reader outlives the page: it holds on to the session alone. */
function openMemoryFile(sid: string, id: string, file: DocumentPayload, back: () => void): void {
  // A function rather than a value, because the current session can change at any time while the
  // reader is open.
  const left = () => store.current?.id !== sid
  async function ask<T>(operation: string, fields?: object): Promise<T> {
    if (left()) throw new Error('会话或服务器已切换，请保留草稿并重新打开文件')
    return askSession(sid, operation, { id, ...fields })
  }
  // The second function reads the file as the host now has it. It adds reloadRequired, which a
  // plain read isn't relied on to carry.
  const post = textSave(
    (content, revision) => ask<DocumentSaveResult>('memory-save', { content, revision }),
    async () => ({ ...(await ask<DocumentPayload>('memory-read')), reloadRequired: true }),
  )
  // Closing returns to the memory page only within the same session, so it doesn't open over
  // another one.
  openTextDocument(file, {
    onClose: () => left() || back(),
    async save(content, revision) {
      const result = await post(content, revision)
      // Checked again after the wait: the save has gone to the first session by then, and its
      // result must not pass for one of the session now shown.
      if (left()) throw new Error('文件保存结果已返回原服务器，请切回原会话核对')
      return result
    },
  })
}
