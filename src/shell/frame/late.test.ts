/*
 * Breaks a style sheet in two ways, by a revoked address and by HTML in its place, and checks that
 * late code is refused until the sheet loads, unless it came before.
 */
import { assert, expect, test } from 'vitest'
import { initLateModules, lateModule } from './late'

const addressOf = (text: string) => URL.createObjectURL(new Blob([text]))

test('a lost style sheet keeps new code from opening bare, and never code that has come already', async () => {
  initLateModules()
  const early = lateModule(async () => 'early')
  await early.load()

  const nowhere = addressOf('')
  URL.revokeObjectURL(nowhere)
  for (const href of [nowhere, addressOf('<h1>WLAN</h1>')]) {
    const sheet = Object.assign(document.createElement('link'), { rel: 'stylesheet', href })
    await new Promise(resolve =>
      document.head.append(Object.assign(sheet, { onload: resolve, onerror: resolve })),
    )
    const late = lateModule(async () => 'new')
    await expect(late.load()).rejects.toThrow('请刷新页面')
    assert.equal(await early.load(), 'early')

    // The failed try has put a clone in the place of `sheet`, so the link is looked up anew.
    document.head.querySelector<HTMLLinkElement>(`[href="${href}"]`)!.href = addressOf('b { top: 0 }')
    assert.equal(await late.load(), 'new')
  }
})
