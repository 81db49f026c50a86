import { assert, expect, test } from 'vitest'
import { initLateModules, lateModule } from './late'

test('a lost style sheet keeps new code from opening bare, and never code that has come already', async () => {
  initLateModules()
  const early = lateModule(async () => 'early')
  await early.load()

  const href = URL.createObjectURL(new Blob())
  URL.revokeObjectURL(href)
  const sheet = Object.assign(document.createElement('link'), { rel: 'stylesheet', href })
  await new Promise(resolve => document.head.append(Object.assign(sheet, { onerror: resolve })))

  await expect(lateModule(async () => 'new').load()).rejects.toThrow('页面加载失败')
  assert.equal(await early.load(), 'early')
})
