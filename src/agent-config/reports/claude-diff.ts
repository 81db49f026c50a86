/*
 * Shows the changes in the session's working directory as a list of files that unfold into their
 * lines. One request brings the whole comparison; after that, steps only limit how much is drawn,
 * 40 files at a time and one block of lines at a time within a file. A file's lines are cut into
 * blocks when they are first shown and then kept with their steps, so a redraw doesn't cut them
 * again.
 */
import { html } from 'lit-html'
import { guard } from 'lit-html/directives/guard.js'
import { listOf } from '../../shell/border'
import { disclosure } from '../../shell/frame/disclosure'
import { gradually, inBlocks } from '../../shell/frame/gradually'
import { note } from '../../shell/frame/parts'
import { keyed } from '../../shell/frame/repeat'
import { dotted } from '../../shell/text'
import { openConfigPage } from '../config-page'
import { inSteps, type Steps, unread } from '../config-views'
import type { NativeDiff, NativeDiffFile } from './records'

const linesAtOnce = 200

/** A file that has been opened. */
interface Unfolded {
  blocks: string[][]
  steps: Steps
}

/** What has changed in the session's working directory. Files and lines come in steps, however large it is. */
export function showClaudeDiff(back: () => void): void {
  let data: NativeDiff | undefined
  // Keyed by the file objects of one reply: a refresh brings new objects, so old blocks can't
  // appear under new data and can be freed along with the old.
  const unfolded = new WeakMap<NativeDiffFile, Unfolded>()
  const page = openConfigPage('claude-diff', '工作区改动', {
    toolbar: () => ({
      back: { title: '返回会话设置', click: back },
      caption: baseline(data?.source),
      refresh: { title: '刷新工作区改动', click: load },
    }),
    content: () =>
      data ? keyed(data, diffView(data)) : unread(page.loading, '正在读取工作区改动…', '尚未读取工作区改动'),
  })
  const fileSteps = inSteps(page, 40, '加载更多文件')
  load()

  function load(): void {
    void page.load(async () => {
      data = await page.ask<NativeDiff>('native-diff')
      // Comes after the reply, so a failed refresh leaves both the old data and the steps as they
      // were.
      fileSteps.reset()
    })
  }

  function diffView({ available, stats = {}, nativeLimited, truncated, ...diff }: NativeDiff) {
    if (!available) return note('当前无可用 Git 比较：目录可能不是 Git 仓库，或正在合并、变基等操作。')
    const files = listOf(diff.files)
    const rows = fileSteps.shown(files).map(fileView)
    // Zero files is a real answer; with any other count, or none, an empty list means that only
    // totals were given.
    const none = stats.filesCount === 0 ? '当前比较没有改动' : '原生仅返回统计，未提供文件列表'
    return html`
      <p class="diff-totals">
        <b>${amount(stats.filesCount)} 个文件</b>${counts(stats.linesAdded, stats.linesRemoved)}
      </p>
      ${files.length ? html`<div class="sheet">${gradually(rows, 15)}</div>` : note(none)}
      ${fileSteps.more(files)}
      ${note(nativeLimited && '文件数量超过原生差异列表限制，仅返回部分统计。')}
      ${note(truncated && '部分差异超过 App 显示限制。')}`
  }

  function fileView(file: NativeDiffFile) {
    const { path, previousPath, newPath } = file
    // Either side falls back to path: with previousPath a.ts and path b.ts this reads a.ts → b.ts.
    const moved = previousPath || newPath ? `${previousPath || path} → ${newPath || path}` : path
    return disclosure({
      name: 'diff-file',
      summary: html`
        <span class="words">
          <b class="mono" title=${path}>${breakable(path)}</b>
          <small>${dotted(changes.get(file.status) ?? '修改', file.untracked && '未跟踪')}</small>
        </span>
        ${counts(file.added, file.removed)}`,
      content: () => html`<p class="note mono">${moved}</p>${linesView(file)}`,
    })
  }

  function linesView(file: NativeDiffFile) {
    const { blocks, steps } = unfolded.get(file) ?? {
      blocks: blocksOf(file),
      steps: inSteps(page, 1, '显示更多差异'),
    }
    // The same arrays must come back at each drawing, because guard compares them by identity to
    // skip the blocks already drawn.
    unfolded.set(file, { blocks, steps })
    if (!blocks.length) return note(whyNoLines(file))
    // A block that stands is not looked at again: the tenth step costs what the first did.
    const drawn = steps
      .shown(blocks)
      .map(lines => guard([lines], () => html`<div>${lines.map(lineView)}</div>`))
    return html`<pre class="diff-lines" tabindex="0"><div>${drawn}</div></pre>${steps.more(blocks)}`
  }
}

const changes = new Map<string | undefined, string>([
  ['added', '新增'],
  ['removed', '删除'],
  ['renamed', '重命名'],
  ['copied', '复制'],
])

function baseline({ kind, baseBranch, baseRef }: NativeDiff['source'] = {}): string {
  if (kind === 'branch') return `相对分支 ${baseBranch || baseRef || '未知'}`
  return kind === 'working-tree' ? '工作区相对 HEAD' : '原生比较基线'
}

const digits = new Intl.NumberFormat()
const amount = (value?: number) => (Number.isFinite(value) ? digits.format(value!) : '未知')

/** A long path breaks after a folder, not inside the file's name. */
function breakable(path = '') {
  return path.split('/').map((name, depth) => (depth ? html`/<wbr>${name}` : name))
}

function counts(added?: number, removed?: number) {
  return html`<span class="diff-counts mono"><span class="ok">+${amount(added)}</span> <span
    class="bad">−${amount(removed)}</span></span>`
}

function blocksOf({ hunks }: NativeDiffFile): string[][] {
  // Hunk headers are rebuilt as lines of their own and count towards the block size. A hunk with
  // old start 3 and length 2, new start 3 and length 4, opens with @@ -3,2 +3,4 @@.
  const lines = listOf(hunks).flatMap(({ oldStart, oldLines, newStart, newLines, lines }) =>
    [`@@ -${oldStart},${oldLines} +${newStart},${newLines} @@`].concat(listOf(lines)),
  )
  return inBlocks(lines, linesAtOnce)
}

function lineView(line: string) {
  // Code that itself starts with @@ isn't taken for a header, since lines inside a unified diff
  // hunk carry a leading space, plus or minus.
  const kind = line.startsWith('@@') ? 'hunk' : line[0] === '+' ? 'added' : line[0] === '-' ? 'removed' : ''
  return html`<div class=${kind}>${line || ' '}</div>`
}

/**
 * The first reason that holds wins, so a restricted file is reported as such even when it is also
 * binary or untracked.
 */
function whyNoLines(file: NativeDiffFile): string {
  if (file.restricted) return '原生权限或文件身份检查限制了差异内容'
  if (file.skippedLarge) return '差异超过原生大小或计算限制'
  if (file.omitted) return '差异超过 App 显示限制或格式无法识别'
  if (file.binary) return '二进制文件'
  return file.untracked ? '未跟踪文件 · 原生仅提供统计' : '原生未提供文本差异'
}
