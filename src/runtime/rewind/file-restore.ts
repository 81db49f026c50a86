/*
 * Shows which files a restore would touch and carries it out when the user confirms.
 * previewRestore brings the list and a token, and restoreFiles sends that token back, which ties
 * the restore to what was shown. What comes of it lands in `outcome` or `error`, and draw chooses
 * by them: an outcome replaces the whole page, while an error stands below the preview.
 */
import './rewind.css'
import { html } from 'lit-html'
import { listOf } from '../../shell/border'
import { openPage } from '../../shell/frame/dialog'
import { pageLoad } from '../../shell/frame/loads'
import { toast } from '../../shell/frame/notices'
import { commandButton, errorLine, loadingState } from '../../shell/frame/parts'
import { route } from '../../shell/route'
import { isClaude, store } from '../../shell/store'
import { api } from '../../shell/transport'
import { previewAgain } from './rewind-requests'

interface FileCheckpointPreview {
  canRewind?: boolean
  error?: string
  filesChanged: string[]
  insertions?: number
  deletions?: number
  /**
   * Sent back as it came when the files are restored.
   */
  previewToken?: string
}

interface FileRestoreResult {
  restored?: boolean
  error?: string
  skippedLinks?: number
}

/** Puts back the files that Claude Code has changed since a message of the user. The conversation stays. */
export function claudeFileRestore(id: string): void {
  if (!store.current || !isClaude()) return
  // Kept for the life of the page, so the restore goes to the session that was previewed even if
  // another is opened meanwhile.
  const sid = store.current.id
  const page = openPage('claude-file-restore', '恢复文件', { session: sid })
  const preview = pageLoad(page.signal, () => previewRestore(sid, id), draw)
  let restoring = false
  let outcome = ''
  let error = ''

  async function restore(token: string | undefined): Promise<void> {
    restoring = true
    draw()
    try {
      outcome = await restoreFiles(sid, id, token)
    } catch (failure) {
      // Never cleared again, which keeps the button disabled: another attempt needs the page
      // opened anew, with a new preview.
      error = previewAgain(failure).message
    }
    restoring = false
    // Whoever has closed the page meanwhile must still learn what has become of their files.
    if (page.signal.aborted) toast(outcome || error)
    draw()
  }

  function previewView(value: FileCheckpointPreview) {
    // Only an explicit true counts. A missing flag is treated like a refusal, with the host's own
    // words if it gave any.
    if (value.canRewind !== true) return errorLine(value.error || '此消息没有可用的文件检查点')
    const { filesChanged: paths, insertions, deletions, previewToken } = value
    // Both numbers must be there: 2 and 1 give "+2 / -1", but if either is missing only the number
    // of files is shown.
    const counted = Number.isFinite(insertions) && Number.isFinite(deletions)
    const files = paths.length
      ? html`<ul class="restore-paths mono">${paths.map(path => html`<li>${path}</li>`)}</ul>`
      : html`<p class="note">没有需要恢复的文件</p>`
    return html`
      <p class="rewind-note">恢复到此条用户消息之前，仅恢复 Claude 文件工具记录的改动。聊天记录保持不变，Bash 等外部改动不在恢复范围内。</p>
      ${files}
      <p class="note">${paths.length} 个文件${counted ? ` · +${insertions} / -${deletions}` : ''}</p>
      ${errorLine(error, 'checkpoint-error')}
      <div class="dialog-actions">${commandButton({
        id: 'restore-checkpoint-files',
        icon: 'undo-2',
        text: '恢复文件',
        danger: true,
        primary: true,
        disabled: !paths.length || error !== '',
        spinning: restoring,
        click: () => restore(previewToken),
      })}</div>`
  }

  function draw(): void {
    if (outcome) page.draw(html`<p class="rewind-note" role="status">${outcome}</p>`)
    else page.draw(preview.view(previewView, loadingState('正在预览原生文件检查点…', 1)))
  }

  void preview.reload()
}

async function previewRestore(sid: string, id: string): Promise<FileCheckpointPreview> {
  // The list is put through listOf here, because the view reads its length and maps over it
  // without checking.
  const preview = await api<FileCheckpointPreview>(route`/sessions/${sid}/rewind-preview`, { message_id: id })
  return { ...preview, filesChanged: listOf(preview.filesChanged) }
}

/** Gives the words for what has been done. */
async function restoreFiles(sid: string, id: string, token: string | undefined): Promise<string> {
  const body = { message_id: id, preview_token: token }
  const { restored, error, skippedLinks } = await api<FileRestoreResult>(
    route`/sessions/${sid}/rewind-files`,
    body,
  )
  // A reply without `restored: true` is a failure too, even though the request itself went
  // through. The error thrown here ends up in the page's error line.
  if (restored !== true) throw new Error(error || '未能确认文件恢复结果，请重新预览')
  // The part about links is left out when their number is 0 or missing.
  return `文件已恢复，${skippedLinks ? `跳过 ${skippedLinks} 个符号链接，` : ''}聊天记录保持不变。`
}
