/*
 * Shows a page with the text of one task and keeps it up to date. `read` fetches the reply,
 * `pageLoad` holds it together with its loading and error state, and `draw` renders whatever is
 * held then. The variable `runs` links the two sources of reads: news of the task sets it, and the
 * repeating load consults it to decide whether to go on.
 */
import { html } from 'lit-html'
import { asPrinted } from '../../conversation/messages/printed-output'
import { keepReadersPlace } from '../../conversation/view-position'
import { openPage } from '../../shell/frame/dialog'
import { pageLoad, repeatLoad } from '../../shell/frame/loads'
import { failureBanner, iconButton } from '../../shell/frame/parts'
import { isAppForeground } from '../../shell/host'
import { route } from '../../shell/route'
import { store } from '../../shell/store'
import { unlessDead } from '../../shell/sync/dead-request'
import { copyText } from '../../shell/text'
import { api } from '../../shell/transport'
import type { AgentTask } from '../../shell/types'
import { afterBurst, listen } from '../news'
import { isWorking } from './task-status'

interface TaskOutputReply {
  output?: string
  total_bytes?: number
  /** Only the end of a command's output is here, or the beginning of a workflow's result. */
  truncated?: boolean
}

/** What a command writes, as it comes; or what a workflow has come to. */
export function showClaudeTaskOutput(sid: string, task: AgentTask, back: () => void): void {
  const isResult = task.type === 'local_workflow'
  const page = openPage('claude-task-output', isResult ? '工作流结果' : '任务输出', { session: sid })
  const name = task.description || task.id
  // Begins with the state the task had on opening; later only the news listener below changes it.
  let runs = isWorking(task)

  const read = () =>
    unlessDead(
      isResult
        ? api<TaskOutputReply>(route`/sessions/${sid}/tasks/${task.id}/result`)
        : api<TaskOutputReply>(route`/sessions/${sid}/task-output`, { task_id: task.id }),
    )
  // A result is read from its beginning, a command's output at its end.
  const reply = pageLoad(page.signal, read, () =>
    keepReadersPlace(page.part('task-output'), isResult ? 0 : 60, draw),
  )

  // A missing count is taken as 0. 1_023 gives "1023 B", 1_536 gives "1.5 KiB". The size comes
  // from `total_bytes`, not from the length of the text shown.
  function sizeText({ total_bytes: bytes = 0, truncated }: TaskOutputReply): string {
    const size = bytes < 1_024 ? `${bytes} B` : `${(bytes / 1_024).toFixed(1)} KiB`
    return truncated ? `${size} · ${isResult ? '仅显示前 65536 字符' : '仅显示末尾 8 KiB'}` : size
  }

  function draw(): void {
    // `value` is missing until a reply has come; the text area then stays blank, since "暂无输出" is
    // said only of a reply that has arrived without text.
    const { value, loading, error } = reply
    const output = asPrinted(value?.output)
    page.draw(html`
      <div class="toolbar">
        ${iconButton({ icon: 'arrow-left', title: '返回任务', name: 'toolbar-back', click: back })}
        <span class="cut" title=${name}>${name}</span>
        ${iconButton({ icon: 'copy', title: '复制输出', disabled: !output, click: () => copyText(output) })}
        ${iconButton({ icon: 'refresh-cw', title: '刷新输出', spinning: loading, click: () => readNow() })}
      </div>
      <pre id="task-output" class="scrolling" tabindex="0">${output || (value ? '暂无输出' : '')}</pre>
      <p id="task-output-size" class="note">${value ? sizeText(value) : ''}</p>
      ${failureBanner(error, () => readNow())}`)
  }

  // Comes before `readNow` has its value, so the buttons in `draw` must call it through an arrow
  // function; passing `readNow` itself would throw on this first draw.
  draw()
  // Pauses 2 s between reads while the task works. After an error `every` gives no pause, so a
  // failing host isn't asked over and over.
  const readNow = repeatLoad(page.signal, reply.reload, {
    every: () => (runs && !reply.error ? 2_000 : undefined),
    background: () => !isAppForeground() || store.appView !== 'chat',
  })
  // Also the news of its end leads to a read, which brings its last lines.
  const readSoon = afterBurst(readNow)
  // News of other tasks is dropped. `runs` is set before the read is asked for, so that `every`
  // already knows the new state.
  listen('taskOutput', page.signal, news => {
    if (news?.id !== task.id) return
    runs = isWorking(news)
    readSoon()
  })
}
