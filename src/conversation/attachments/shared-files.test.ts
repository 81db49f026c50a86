/*
 * Follows a batch of shared files from the practice native part through the dialog. The first test
 * sends it to a folder on the host, the second checks that the dialog opens only once and when the
 * files are given up, and the third changes the server while an edited file is unsaved. The tests
 * judge by the calls that the native part received and by what it still holds.
 */
import { assert, test } from 'vitest'
import { hostWithLinks } from '../../../practice/harness/linked-files'
import { startHost } from '../../../practice/host'
import { practiceNative } from '../../../practice/native'
import { openApp } from '../../../practice/open-app'

/**
 * The largest file is exactly 12 * 2 ** 20 bytes, the dialog's limit. Being a function, it gives
 * each use an object of its own.
 */
const batch = () => ({ id: 'b1', count: 2, busy: false, largest: 12 * 2 ** 20 })

test('files shared into the app go to a folder that the user finds on the host', async () => {
  const host = startHost({ sessions: [{ id: 's1' }] })
  const native = practiceNative(host)
  native.sharedFiles = batch()
  const app = await openApp(host, { session: 's1', native })

  await app.tap('服务器目录')
  assert.include(app.text('#share-form'), '2 个文件')
  // Only a file above the limit brings up the remark on large files; one exactly at the limit
  // doesn't.
  assert.notInclude(app.text('#share-form'), '大文件')
  await app.tap('#share-browse')
  await app.tap('/home/deploy')
  await app.tap('uploads')
  // The folders come from the host, so the test waits for the new text before the next tap.
  await app.waitFor(() => app.text('#upload-directory-actions').includes('100+ 个文件夹'))
  await app.tap('更多目录')
  await app.waitFor(() => app.text('#upload-directory-actions').includes('30 个文件夹'))
  await app.tap('上一级')
  await app.waitFor(() => app.text('#upload-directory-navigation').includes('/home/deploy'))

  await app.type('#upload-directory-path', '/mnt/归档')
  await app.tap('打开目录')
  await app.tap('确认浏览此目录')
  await app.tap('选择此目录')
  await app.tap('#share-submit')
  await app.waitFor(() => app.text('#modal-title') === '后台任务')

  // In order: the batch, the server, the target that stands for any folder, the chosen path, and
  // false because the files don't go to a session.
  assert.deepEqual(native.called('startSharedUpload'), [['b1', 'phone', 'directory', '/mnt/归档', false]])
  // The batch is given up after a successful start too, and just once.
  assert.deepEqual(native.called('dismissSharedFiles'), [['b1']])
})

test('the dialog opens once, comes back from the folders, and gives the files up when it is closed', async () => {
  const host = startHost({ sessions: [{ id: 's1' }, { id: 's2', status: 'archived' }] })
  const pickUploadDestination = () => {
    throw new Error('无法读取所选文件')
  }
  const native = practiceNative(host, { answers: { pickUploadDestination } })
  const app = await openApp(host, { session: 's1', native })
  const { receiveSharedFiles, handleBack } = app.window
  // Setting the batch doesn't open anything by itself; the dialog comes only with
  // receiveSharedFiles below.
  native.sharedFiles = batch()
  await app.tap('#attach')
  await app.tap('#add-file')
  await app.waitFor(() => app.text('#toast').includes('无法读取所选文件'))
  assert.lengthOf(native.called('profiles'), 1, 'only the start has asked for the servers')

  // The second of the two calls finds the first still opening, and the third call finds the dialog
  // on screen. Only one of the three therefore asks for the servers.
  await Promise.all([receiveSharedFiles(), receiveSharedFiles()])
  await receiveSharedFiles()
  assert.lengthOf(native.called('profiles'), 2)

  await app.tap('服务器目录')
  await app.tap('#share-browse')
  await app.waitFor(() => app.text('#modal-title') === '选择上传目录')
  // Going back from the folders returns to the dialog and keeps the batch; only the next step back
  // closes it and gives the files up.
  handleBack()
  assert.equal(app.text('#modal-title'), '分享文件')
  assert.deepEqual(native.called('dismissSharedFiles'), [])
  handleBack()
  assert.isFalse(app.find<HTMLDialogElement>('#modal').open)
  assert.isNull(native.sharedFiles)
})

test('a server chosen for them waits until the user has said what becomes of an edited file', async () => {
  const host = hostWithLinks(['README.md'])
  const native = practiceNative(host, { servers: [{ id: 'b', name: '备用' }] })
  const app = await openApp(host, { session: 's1', native })
  native.sharedFiles = batch()
  await app.window.receiveSharedFiles()
  // The refused change must leave the dialog on the old server, since that is where the files
  // would go.
  native.fail('profiles activate', '连不上')
  await app.choose('#share-server', '备用')
  await app.sees('连不上', '#toast')
  await app.waitFor(() => app.find('[aria-label="服务器：练习服务器"]'), 'the server that they will go to')
  // Closing the dialog gives this batch up, which is why a new one is set before chooseOther.
  app.window.handleBack()

  // Used once for each answer to the question. The dialog has to be requested again each time,
  // because the question about the edited file takes its place.
  const chooseOther = async () => {
    await app.window.receiveSharedFiles()
    await app.choose('#share-server', '备用')
    await app.sees('修改尚未保存')
    assert.equal(native.profileId, 'phone')
  }
  await app.tap('README.md')
  await app.tap('#reader-edit')
  await app.type('#reader-editor', '还没保存')
  native.sharedFiles = batch()

  await chooseOther()
  await app.tap('继续编辑')
  // Staying keeps the text in the editor, and the batch remains pending for the second round.
  assert.equal(app.find<HTMLTextAreaElement>('#reader-editor').value, '还没保存')
  await chooseOther()
  // Giving up the changes lets the server change, which starts the app anew. The native part still
  // holds the batch, so the dialog opens again there.
  await app.restartsAfter(() => app.tap('放弃修改'))
  assert.equal(native.profileId, 'b')
  await app.sees('分享文件', '#modal-title')
})
