/*
 * These tests pin down how `mergeSideQuestions` chooses between two versions of a question, which
 * end of a full list it cuts, and how `sideDraft` reads back stored values that have the wrong
 * shape.
 */
import { assert, test } from 'vitest'
import type { SideQuestion } from '../../shell/types'
import { localEntry, mergeSideQuestions, sideDraft } from './side-question-list'

const entry = (seq: number, fields: Partial<SideQuestion> = {}): SideQuestion => ({
  id: `q${seq}`,
  seq,
  question: '为什么？',
  status: 'completed',
  updatedAt: 10,
  ...fields,
})

test("the host's newest word on a question holds, whatever this device's clock says", () => {
  // Its `updatedAt` becomes 99, well past the 10 of the host's entries, yet it must lose to them
  // whether it is held or comes as news.
  const local = localEntry({ id: 'q1', question: '为什么？', createdAt: 99 }, 'unknown')
  const cases: [held: SideQuestion, news: SideQuestion, status: string][] = [
    [entry(1), entry(1, { status: 'running', updatedAt: 9 }), 'completed'],
    [entry(1), entry(1, { status: 'failed' }), 'failed'],
    [local, entry(1), 'completed'],
    [entry(1), local, 'completed'],
  ]
  for (const [held, news, status] of cases) {
    assert.deepEqual(
      mergeSideQuestions([held], [news], false).map(row => row.status),
      [status],
    )
  }
})

test('of too many questions, those go that are farthest from the reader', () => {
  // With 101 entries one must go: seq 1 when the reader is at the newest end, seq 100 when they
  // read upwards.
  const held = Array.from({ length: 100 }, (_, index) => entry(index + 1))
  const ends = (rows: SideQuestion[]) => [rows[0]!.seq, rows.at(-1)!.seq]
  assert.deepEqual(ends(mergeSideQuestions(held, [entry(101)], false)), [2, 101])
  assert.deepEqual(ends(mergeSideQuestions(held, [entry(0)], true)), [0, 99])
})

test('a damaged draft is an empty one', () => {
  // In the last case the id is dropped along with the text, since an id without its question means
  // nothing.
  for (const stored of [null, 7, ['问'], { question: 7, id: 'q1' }])
    assert.deepEqual(sideDraft(stored), { question: '' })
})
