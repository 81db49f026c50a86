/**
 * Gives the function that reads a goal's time. The host's count shows as it came; while the goal runs, the
 * seconds since then are added. `key` names the goal, `now` is in ms of a clock that never jumps.
 */
export function goalClock() {
  let base = { state: '', at: 0 }
  return (key: string, seconds: number | undefined, running: boolean, now: number): string => {
    const state = `${seconds} ${running} ${key}`
    if (state !== base.state) base = { state, at: now }
    if (!Number.isFinite(seconds)) return '待同步'
    return goalElapsedDuration(seconds! + (running ? (now - base.at) / 1_000 : 0))
  }
}

/** "01:01:01", or "1天 01:01:01". */
function goalElapsedDuration(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds))
  const days = Math.floor(whole / 86_400)
  const time = new Date((whole % 86_400) * 1_000).toISOString().slice(11, 19)
  return days ? `${days}天 ${time}` : time
}
