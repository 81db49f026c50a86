import { assert, test } from 'vitest'
import { writePast } from '../../../practice/connector/worlds/past'
import { conversationKept } from '../../../practice/device'
import { type PracticeHost, startHost } from '../../../practice/host'
import { type App, openApp } from '../../../practice/open-app'
import type { TimelineItem } from '../types'

/** Turns of eight entries: a question, six commands and an answer. */
function turns(first: number, count: number): Partial<TimelineItem>[] {
  return Array.from({ length: count }, (_, index) => first + index).flatMap(number => [
    { id: `ask-${number}`, type: 'userMessage' as const, text: `问题 ${number}` },
    ...Array.from({ length: 6 }, (_, step) => ({
      id: `run-${number}-${step}`,
      type: 'commandExecution' as const,
      command: `pnpm test --shard ${step}`,
    })),
    { id: `say-${number}`, text: `回答 ${number}：${'原因和结果都在这里。'.repeat(20)}` },
  ])
}

/** Every row of the conversation as it should be, and as the app has it. */
function expected(host: PracticeHost): string[] {
  const rows = [...host.session('s1').items.values()].map(({ id, type }) =>
    type === 'commandExecution' ? '执行过程 · 6 项' : id,
  )
  return rows.filter((row, index) => row !== rows[index - 1])
}

function shown(app: App): string[] {
  const rows = [...app.document.querySelectorAll<HTMLElement>('.turn > [data-item]')]
  return rows
    .filter(row => !row.matches('.turn-meta'))
    .map(row =>
      row.matches('details') ? row.querySelector('summary')!.textContent!.trim() : row.dataset.item!,
    )
}

/** Reads back to the beginning. What the reader looks at stays where it is, whatever comes in above and below. */
async function readToTheBeginning(app: App): Promise<void> {
  const view = app.find('#messages')
  const edge = view.getBoundingClientRect().top
  const marker = () => app.document.querySelector('.load-history')
  // Places are those that were painted: within a frame the browser has still to settle them.
  const painted = () => new Promise(resolve => app.window.requestAnimationFrame(() => setTimeout(resolve)))
  while (view.scrollTop > 0 || marker()) {
    view.dispatchEvent(new app.window.WheelEvent('wheel', { deltaY: -1_500, bubbles: true }))
    view.scrollTop -= 1_500
    for (let frames = 0; frames < 3; frames++) await painted()
    const rows = [...app.document.querySelectorAll<HTMLElement>('.turn > [data-item]')]
    const read = rows.find(row => row.getBoundingClientRect().top >= edge)!
    const { top } = read.getBoundingClientRect()
    await app.waitFor(() => !marker()?.matches('.loading'), 'the older page')
    for (let frames = 0; frames < 3; frames++) await painted()
    const moved = read.getBoundingClientRect().top - top
    assert.isBelow(Math.abs(moved), fewRows, `${read.dataset.item} at ${view.scrollTop}`)
  }
}

/** In pixels: the steps of the turns in view may come in between their messages. */
const fewRows = 150

test('a conversation kept on the device is complete again when it is read back, however far ahead the host is', async () => {
  const host = startHost({ sessions: [{ id: 's1', items: turns(1, 40) }] })
  const app = await openApp(host, { session: 's1' })
  await app.waitFor(() => shown(app).includes('say-40'))
  await readToTheBeginning(app)
  const answer = { id: 'half', type: 'agentMessage', text: '开头' }
  host.push('s1', 'item/started', { item: answer })
  await app.waitFor(() => shown(app).includes('half'))
  await conversationKept(host, 's1')

  app.close()
  host.push('s1', 'item/completed', { item: { ...answer, text: '开头和结尾' } })
  writePast(host.world, host.session('s1'), turns(41, 30))
  const release = host.hold('GET /sessions/s1/history')
  await app.reload('s1')
  await app.waitFor(() => shown(app).includes('ask-1'), 'what the device has kept')
  release()
  await app.waitFor(() => shown(app).includes('say-70'), "the host's newest page")
  await readToTheBeginning(app)
  assert.deepEqual(shown(app), expected(host))
  await app.waitFor(() => app.find('[data-item=half]').textContent?.includes('开头和结尾'))
})
