/*
 * Reads long conversations back to their beginning in a real page against a practice host, and
 * checks that nothing is missing and nothing jumps. `readToTheBeginning` scrolls up step by step,
 * holding back each history reply to compare places before and after it. `expected` derives the
 * rows from the host's items and `shown` reads them from the document, so both must name a group
 * of commands alike.
 */
import { assert, test } from 'vitest'
import { writePast } from '../../../practice/connector/worlds/past'
import { conversationKept } from '../../../practice/device'
import { elementBelow } from '../../../practice/harness/targets'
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
  // Each of the six commands gets the group's title, and the filter below merges equal neighbours:
  // a turn of eight entries gives three rows.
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

/**
 * Reads back to the beginning and looks at each place where messages are missing, until they come. What is read stays
 * where it is.
 */
async function readToTheBeginning(app: App, host: PracticeHost): Promise<void> {
  const view = app.find('#messages')
  const edge = view.getBoundingClientRect().top
  const marker = () => app.document.querySelector('.load-history')
  // Places are those that were painted: within a frame the browser has still to settle them.
  const painted = () => new Promise(resolve => app.window.requestAnimationFrame(() => setTimeout(resolve)))
  // Goes on until the list is at its top and no marker for older messages is left, between records
  // or above them.
  while (view.scrollTop > 0 || marker()) {
    // The reply is held so that the place can be measured while the page is still missing.
    const release = host.hold('GET /sessions/s1/history')
    // A wheel event made by script doesn't scroll by itself, so the list is moved below.
    view.dispatchEvent(new app.window.WheelEvent('wheel', { deltaY: -1_500, bubbles: true }))
    // The distance that brings the marker 40 px below the edge. A marker 600 px above the edge
    // gives 640; one 3,000 px above gives 3,040, cut to 1,500. This way a step doesn't jump over a
    // marker.
    const toMarker = marker() ? edge + 40 - marker()!.getBoundingClientRect().top : 0
    view.scrollTop -= toMarker > 0 ? Math.min(toMarker, 1_500) : 1_500
    for (let frames = 0; frames < 3; frames++) await painted()
    const read = elementBelow(app.document, '.turn > .message, .tool', edge + 200) as HTMLElement
    const { top } = read.getBoundingClientRect()
    release()
    await app.waitFor(() => !marker()?.matches('.loading'), 'the older page')
    for (let frames = 0; frames < 3; frames++) await painted()
    const { item } = read.dataset
    // Looked up again by its id, since drawing the older page may have replaced the element.
    const now = app.find(`[data-item="${item}"]`).getBoundingClientRect().top
    assert.closeTo(now, top, 20, `${item} at ${view.scrollTop}`)
  }
}

test('a conversation kept on the device is complete again when it is read back, however far ahead the host is', async () => {
  // Forty turns make 320 entries, more than three pages of a hundred.
  const host = startHost({ sessions: [{ id: 's1', items: turns(1, 40) }] })
  const app = await openApp(host, { session: 's1' })
  await app.waitFor(() => shown(app).includes('say-40'))
  await readToTheBeginning(app, host)
  const answer = { id: 'half', type: 'agentMessage', text: '开头' }
  host.push('s1', 'item/started', { item: answer })
  await app.waitFor(() => shown(app).includes('half'))
  // The copy on the device has to hold the unfinished answer before the app closes, or the rest
  // would test nothing.
  await conversationKept(host, 's1')

  app.close()
  host.push('s1', 'item/completed', { item: { ...answer, text: '开头和结尾' } })
  // Thirty more turns are 240 entries, so the newest page of a hundred doesn't reach back to what
  // the device kept, and a hole remains between them.
  writePast(host.world, host.session('s1'), turns(41, 30))
  const release = host.hold('GET /sessions/s1/history')
  await app.reload('s1')
  // The device keeps up to a hundred messages without the commands. Forty turns have 80 and the
  // unfinished answer is one more, so even the first question is there while the host's reply is
  // held.
  await app.waitFor(() => shown(app).includes('ask-1'), 'what the device has kept')
  release()
  await app.waitFor(() => shown(app).includes('say-70'), "the host's newest page")
  await readToTheBeginning(app, host)
  assert.deepEqual(shown(app), expected(host))
  // The kept beginning must have given way to the finished answer, though its id was already
  // known.
  await app.waitFor(() => app.find('[data-item=half]').textContent?.includes('开头和结尾'))
})

test('in one long turn the reader keeps their place, and the steps that they have opened stay open', async () => {
  const fewSteps = 3
  const longerThanPages = 249
  // With 3, two commands stand between texts; with 249, entries 1 to 248 are one run of commands
  // longer than two pages. In both, 249 is a text and 248 a command, so the same ids can be looked
  // for.
  for (const between of [fewSteps, longerThanPages]) {
    const steps = Array.from({ length: 250 }, (_, number) =>
      number % between
        ? { id: `run-${number}`, type: 'commandExecution' as const, command: `pnpm test --shard ${number}` }
        : { id: `say-${number}`, phase: 'commentary', text: '原因和结果都在这里。'.repeat(number % 20) },
    )
    const host = startHost({
      sessions: [{ id: 's1', items: [{ type: 'userMessage', text: '问题' }, ...steps] }],
    })
    const app = await openApp(host, { session: 's1' })
    await app.waitFor(() => shown(app).includes('say-249'))
    // Opens the last group, which then grows or is redrawn as older pages arrive.
    await app.tap([...app.document.querySelectorAll('.process-group > summary')].at(-1)!)
    await app.waitFor(() => app.document.querySelector('[data-item=run-248]'))
    await readToTheBeginning(app, host)
    // Exactly one: the opened group hasn't closed, and no other has opened along with it.
    assert.lengthOf(app.document.querySelectorAll('.process-group[open]'), 1)
    assert.exists(app.document.querySelector('[data-item=run-248]'))
    app.close()
  }
})
