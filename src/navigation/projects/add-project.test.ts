/*
 * Drives the form for a new project and its folder picker through one long visit: paging, typing
 * during a pending listing, consent for a Windows folder, and a creation whose reply is lost. The
 * recorded queries and bodies show what was really asked of the host.
 */
import { assert, test } from 'vitest'
import { bodiesOf, dialogClosed, requestsOf } from '../../../practice/harness/navigation-steps'
import { startHost } from '../../../practice/host'
import { openApp } from '../../../practice/open-app'

const listing = 'GET /project-directories'

test('the picker pages through folders, never overwrites typing, and sends consent only where it was given', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const app = await openApp(host, { session: 's1', width: 1280 })
  const path = () => app.find<HTMLInputElement>('#project-path').value
  await app.tap('.server-agent-heading > .tree-toggle') // the group is closed
  await app.tap('.agent-new')
  await app.tap('#create-project')
  await app.sees('请输入项目名称', '#form-error')
  await app.type('#project-name', 'demo')
  await app.tap('#browse-project-path')
  await app.tap('/home/deploy')
  await app.tap('uploads')
  await app.tap('#directory-next')
  await app.sees('2025-101', '#project-directory-picker')
  // The destination is the picked folder with the typed name behind it.
  assert.equal(app.text('#project-destination'), '/home/deploy/uploads/demo')

  // The listing is held while another path is typed, so its late answer has the chance to
  // overwrite the field and must not take it.
  const release = host.hold(listing, 1)
  await app.tap('2025-101')
  await app.type('#project-path', 'd:/Data')
  release()
  await app.tap('#create-project') // refused: the picker offers the consent
  await app.tap('#confirm-project-directory')
  await app.tap('2025')
  await app.sees('暂无子目录', '#project-directory-picker')
  assert.equal(path(), 'D:\\Data\\2025')
  // 'D:\\Database' begins with the same letters as the allowed 'D:\\Data' but isn't inside it, so
  // the last listing goes out without consent.
  await app.type('#project-path', 'D:\\Database')
  await app.tap('#browse-project-path')
  await app.sees('可确认使用此 Windows 目录', '#project-directory-picker')
  const consents = requestsOf(host, listing).map(({ query }) => query.get('confirmed_root'))
  assert.deepEqual(consents.slice(-4), [null, 'd:\\Data', 'd:\\Data', null])

  await app.type('#project-path', 'D:\\Data\\2025')
  // The project is created but the reply is lost and the list can't be read, so the form can only
  // report a failure.
  host.loseReply('POST /projects')
  host.fail('GET /projects', 503)
  await app.tap('#create-project')
  await app.sees('网络暂不可用', '#form-error')
  await app.tap('#create-project')
  await dialogClosed(app)
  // The second press added no third request: the first body is the refused one, the second the one
  // with consent.
  assert.deepEqual(bodiesOf(host, 'POST /projects'), [
    { name: 'demo', parent_path: 'd:\\Data', agent: 'codex' },
    { name: 'demo', parent_path: 'D:\\Data\\2025', agent: 'codex', confirmed_parent_path: 'D:\\Data\\2025' },
  ])
  assert.include(app.text('#projects'), 'demo')
})
