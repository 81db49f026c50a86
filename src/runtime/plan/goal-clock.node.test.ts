/*
 * Reads one clock several times in a row; the order matters, as each reading builds on the state
 * left before.
 */
import { assert, test } from 'vitest'
import { goalClock } from './goal-clock'

test('the clock goes on from each count of the host, and only while the goal runs', () => {
  const read = goalClock()
  // The count of 10 came at 1 000 ms, so 3.5 s later it shows 13. Restarting at 60 000 ms adds
  // nothing for the pause.
  const readings: [seconds: number | undefined, running: boolean, now: number, shown: string][] = [
    [undefined, true, 0, '待同步'],
    [10, true, 1_000, '00:00:10'],
    [10, true, 4_500, '00:00:13'],
    [12, true, 5_000, '00:00:12'],
    [12, false, 9_000, '00:00:12'],
    [12, true, 60_000, '00:00:12'],
    [86_400 + 3_661, false, 61_000, '1天 01:01:01'],
  ]
  for (const [seconds, running, now, shown] of readings)
    assert.equal(read('goal', seconds, running, now), shown)
})
