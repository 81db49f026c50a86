/*
 * Drives the diagnostics, diff and export pages through the practice app against a practice host.
 * The tests tap what a user would tap, then check both the visible text and the requests that the
 * host received, since much of what they guard is that a page does not ask again. Long lists are
 * checked by counting rows before and after each further step.
 */
import { assert, test } from 'vitest'
import { changedFile, diffOf } from '../../../practice/connector/worlds/claude/reports'
import { claudeHost, count, isDisabled, openLinkedPage, sent } from '../../../practice/harness/config-pages'
import { practiceNative } from '../../../practice/native'

test('each tab of the diagnostics keeps its own report and its own failure, and long lists come in steps', async () => {
  const { host } = claudeHost()
  const app = await openLinkedPage(host, '原生状态与权限')
  await app.sees('练习账户')
  // The refresh fails after a good first read: the error has to appear beside the old report, not
  // in its place.
  host.fail('POST /sessions/s1/native-diagnostics', 502, 'CLI 没有应答')
  await app.tap('刷新诊断')
  await app.sees('CLI 没有应答')
  assert.include(app.text('#modal'), '练习账户')

  await app.tap('权限')
  await app.sees('原生配置存在 1 条错误')
  assert.notInclude(app.text('#modal'), 'CLI 没有应答')
  assert.equal(count(app, '.permission-rule'), 40)
  assert.match(app.text('.permission-rule'), /^拒绝\s+管理策略/)
  await app.tap('加载更多权限规则')
  // The first step shows 40 of the 54 rules, the second the remaining 14.
  assert.equal(count(app, '.permission-rule'), 54)

  await app.tap('沙箱')
  await app.tap('允许的域名 · 60+')
  assert.match(app.text('#modal'), /配置由策略锁定\s+否\s/)
  assert.equal(count(app, '#modal pre'), 40)
  await app.tap('加载更多条目')
  assert.equal(count(app, '#modal pre'), 60)

  await app.tap('状态')
  await app.sees('CLI 没有应答')
  await app.tap('沙箱')
  assert.equal(count(app, '#modal pre'), 0, 'the list has closed')
  await app.tap('允许的域名 · 60+')
  assert.equal(count(app, '#modal pre'), 40)
  // The first read, the failed refresh, the permissions and the sandbox make four. Going back to a
  // tab asks nothing.
  assert.lengthOf(sent(host, 'native-diagnostics'), 4)
})

test('a diff holds lines only for open files, 200 at a time, as text; a reload closes all', async () => {
  const { host, project } = claudeHost()
  // If this were ever inserted as HTML, the broken image would run its handler and throw.
  const markup = '+<img src=x onerror="throw new Error()">'
  // One long file, one binary and 43 small ones give 45 files, with 450 lines added and 43
  // removed.
  project.reports.diff = diffOf([
    changedFile('long.py', Array(450).fill(markup)),
    { path: 'secret.bin', newPath: 'moved.bin', binary: true, restricted: true },
    ...Array.from({ length: 43 }, (_, index) => changedFile(`${index}.py`, ['-x'])),
  ])
  const app = await openLinkedPage(host, '工作区改动')
  const lines = () => count(app, '.diff-lines :is(.hunk, .added, .removed)')
  await app.sees('45 个文件')
  assert.include(app.text('.diff-totals'), '+450 −43')
  assert.include(app.text('#modal'), '相对分支 main')
  await app.waitFor(() => count(app, '.diff-file') === 40)
  assert.equal(lines(), 0)

  await app.tap('[title="long.py"]')
  assert.equal(lines(), 200)
  assert.equal(app.text('.diff-lines .added'), markup)
  await app.tap('显示更多差异')
  await app.tap('加载更多文件')
  assert.deepEqual([count(app, '.diff-file'), lines()], [45, 400])
  await app.tap('显示更多差异')
  // The hunk's heading counts as a row beside the 450 added lines, so the last step brings 51.
  assert.deepEqual([lines(), count(app, '.load-more')], [451, 0])
  await app.tap('[title="secret.bin"]')
  await app.sees('secret.bin → moved.bin')
  await app.sees('原生权限或文件身份检查限制了差异内容')

  await app.tap('刷新工作区改动')
  await app.waitFor(() => count(app, '.diff-file') === 40)
  assert.equal(lines(), 0)
})

test('an export is previewed without being made again, and copied and saved whole', async () => {
  const { host, project } = claudeHost()
  // The preview's cut falls between the halves of the last character but one.
  const text = `${'a'.repeat(65_535)}😀b`
  project.reports.earlierTranscript = text
  const native = practiceNative(host, { direct: { copy: () => {} } })
  const app = await openLinkedPage(host, '导出会话', native)

  await app.tap('预览导出')
  await app.sees('原生会话导出 · 仅预览前 64K 字符')
  assert.notMatch(app.text(), /\ud83d/)
  await app.tap('#reader-back')
  await app.tap('复制完整导出')
  await app.sees('已复制完整导出')
  assert.deepEqual(native.called('copy'), [[text]])
  // Opening the page, previewing, coming back and copying share a single export.
  assert.lengthOf(sent(host, 'native-export'), 1)

  native.answers.saveTextDocument = () => ({ cancelled: true })
  await app.tap('保存导出文件')
  await app.sees('已取消保存')
  native.answers.saveTextDocument = undefined
  await app.tap('保存导出文件')
  await app.sees('文件已保存')
  assert.deepEqual(Object.values(await native.saved()), [text])

  // One byte over the copy limit, as each of these letters takes one byte.
  project.reports.earlierTranscript = 'a'.repeat(131_073)
  await app.tap('重新生成导出')
  await app.waitFor(() => isDisabled(app, '内容较大，请保存为文件'))
  await app.tap('返回会话设置')
  await app.sees('会话设置 · Claude Code')
})
