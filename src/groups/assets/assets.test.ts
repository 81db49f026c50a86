/*
 * Walks through a group's asset pages against the practice host: a failed load, rows without a
 * reader, a submission whose reply is lost, reading the result, and paging. The steps build on
 * each other, since later counts include the assets added earlier.
 */
import { assert, test } from 'vitest'
import { addAsset } from '../../../practice/connector/groups/assets'
import { post } from '../../../practice/connector/groups/records'
import { gid, groupPath, openGroup, openTool, syncNow } from '../../../practice/harness/group-steps'

test('a text is handed in once and read; what no reader shows is marked, and so is a picture from elsewhere', async () => {
  const { app, host, group } = await openGroup()
  // The id holds characters with a meaning in a URL, so opening the row also shows that the path
  // is escaped.
  addAsset(host.world, group, { id: 'a/b?', title: '备份', text: '\0' })
  addAsset(host.world, group, { id: 'remote', title: '截图', text: '' })
  const { handle } = host
  host.handle = async request => {
    const reply = await handle(request)
    const image = { kind: 'image', dataUrl: 'https://example.com/a.png' }
    return request.path.endsWith('/assets/remote') ? { ...reply, body: image } : reply
  }
  host.fail(`GET ${groupPath}/assets`, 503, '磁盘繁忙')
  await openTool(app, '#group-assets')
  await app.sees('磁盘繁忙', '#modal')
  assert.notInclude(app.text('#modal'), '正在加载')
  await app.tap('重试')
  // Each tap opens the first row still enabled and must leave it disabled, so the count goes from
  // 1 to 2.
  for (const shut of [1, 2]) {
    await app.tap('.group-asset:enabled')
    await app.waitFor(() => app.document.querySelectorAll('.group-asset:disabled').length === shut)
  }
  assert.include(app.text('#modal'), '不支持应用内预览')

  await app.tap('提交文档')
  await app.type('#group-asset-title', '结论')
  await app.type('#group-asset-text', '可以上线')
  // The host stores the asset but the app sees a failure. The second tap repeats the same id, so
  // there are 3 files, not 4.
  host.loseReply(`POST ${groupPath}/assets`)
  await app.tap('提交产物')
  await app.waitFor(() => app.text('#form-error'), 'the failure')
  await app.tap('提交产物')
  await app.sees('3 个文件')

  await app.tap('.group-asset:enabled')
  await app.sees('可以上线', '#document-reader')
  // A message that arrives behind an open reader must reach the feed without being marked as read.
  const { id } = post(host.world, group, group.members[0], { text: '新消息' })
  syncNow(app)
  await app.waitFor(() => app.find(`[data-group-message="${id}"]`))
  assert.isNull(localStorage.getItem(`group-read:legacy:${gid}`), 'nobody has seen it yet')
  await app.tap('#reader-back')
  await app.waitFor(() => app.find('.group-asset:disabled'), 'the list')

  // The loop adds 198 assets to the 3 present, which makes 201: two full pages and a last one with
  // a single row.
  for (let at = 3; at < 201; at++) addAsset(host.world, group, { id: `a${at}`, title: `${at}`, text: 'x' })
  await app.tap('提交文档')
  await app.tap('返回')
  await app.tap('下一页')
  await app.sees('第 101–200 个文件')
  await app.tap('下一页')
  await app.sees('第 201–201 个文件')
})
