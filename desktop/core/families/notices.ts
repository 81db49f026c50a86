/*
 * Reads the sessions of paired servers every eight seconds and sends a page a notice when one has
 * finished, failed or asks for something. `watchOrRest` starts or stops the timer whenever
 * monitoring or the set of pages changes. Each read is compared with the marks of the one before,
 * and `newsOf` decides what is new. The first read of a server only sets its marks, so old events
 * are not told. The notification settings are kept here as well.
 */
import type { NotificationOption, NotificationSettings } from '../../../src/shell/bridge'
import type { SessionState } from '../../../src/shell/types'
import { flag, isRecord, matching, oneOf } from '../arguments'
import { Failure } from '../failure'
import type { Family, Ground, Page } from '../family'
import { kept } from '../kept'
import { switches, tones } from '../notice-settings'
import { isPaired, type Server, sameConnector } from '../server-store'
import type { Notice } from '../wire'
import { readRows } from './probes'

const interval = 8_000

const titles = { complete: '任务已完成', attention: '等待你的回答或审批', failure: '任务失败' }

/** Watches the sessions of all paired servers while monitoring is on and a page is open. */
export function notices({ servers, connectors, platform, pages, changed }: Ground): Family {
  const stored = kept<NotificationSettings & { monitoring?: boolean }>(
    platform,
    'notifications',
    {},
    isRecord,
  )
  /** Each server's sessions as they were last read. */
  const marks = new Map<string, Map<string, SessionState>>()
  // Ids of servers whose answer is still awaited.
  const reading = new Set<string>()
  // Held weakly, so a page that is gone needs no removal.
  const focused = new WeakSet<Page>()
  let timer: ReturnType<typeof setInterval> | undefined

  function settings(): NotificationSettings {
    const { monitoring: _, ...chosen } = stored.value
    const completionTones = tones.map(({ id, name }) => ({ id, name }))
    const quiet = { quietEnabled: false, quietStart: '23:00', quietEnd: '08:00' }
    // Later spreads win: stored choices replace the defaults, but the tone list comes last and is
    // always the built-in one. `monitoring` was taken out above, as it is no setting of the
    // page's.
    return { ...switches, completionTone: 'classic', ...quiet, ...chosen, completionTones }
  }

  function choose(fields: typeof stored.value): NotificationSettings {
    stored.set({ ...stored.value, ...fields })
    changed()
    return settings()
  }

  function watchOrRest(): void {
    // A timer that already runs is left alone, so another page opening does not restart the
    // interval.
    if (!stored.value.monitoring || !pages.size) rest()
    else if (!timer) {
      timer = setInterval(readAll, interval)
      // `setInterval` first fires after eight seconds; this sets the marks right away.
      readAll()
    }
  }

  function rest(): void {
    clearInterval(timer)
    timer = undefined
    // Old marks would make everything that happened during the rest look new at the next start.
    marks.clear()
  }

  function readAll(): void {
    // A server that is slow holds up no other, and is not asked twice.
    for (const server of servers.all.filter(server => isPaired(server) && !reading.has(server.id))) {
      reading.add(server.id)
      read(server)
        .catch(() => {}) // its marks stay: what happens meanwhile is told when it is back
        .finally(() => reading.delete(server.id))
    }
  }

  async function read(server: Server): Promise<void> {
    const sessions = await readRows<SessionState>(connectors, server, '/sessions')
    // Monitoring may have stopped during the request. Going on would fill the marks that `rest`
    // has just cleared.
    if (!timer) return
    const before = marks.get(server.id)
    // Set before the focus check, so what happens while the user is looking is not told later.
    marks.set(server.id, new Map(sessions.map(session => [session.id, session])))
    if (!before || [...pages].some(page => focused.has(page))) return
    for (const session of sessions) {
      // A session that was not in the last read is compared with nothing: one that appears with
      // `completion_seq` 1 is told as complete.
      const kind = newsOf(before.get(session.id), session)
      if (!kind || !settings()[kind]) continue
      const body = `${session.title || '未命名会话'} · ${server.name}`
      const [page] = pages // one tab is enough to tell it
      page?.send({ notice: { kind, profile: server.id, sid: session.id, title: titles[kind], body } })
    }
  }

  servers.watch((before, after) => {
    // Another connector has other sessions, so its first read must set the marks anew.
    if (!after || !sameConnector(before, after)) marks.delete(before.id)
  })

  return {
    calls: {
      notificationTone(_caller, tone, preview) {
        const ids = tones.map(({ id }) => id)
        const completionTone = oneOf(tone, '提示音', ids)
        // A preview still has its tone checked but stores nothing.
        return flag(preview) ? settings() : choose({ completionTone })
      },
      notificationQuietHours(_caller, enabled, start, end) {
        const time = (value: unknown) => matching(value, '勿扰时间', /^([01]\d|2[0-3]):[0-5]\d$/)
        // Both times have two-digit hours and minutes, so comparing the text is enough. 23:00 to
        // 08:00 passes, since only equal times are refused, and only while quiet hours are on.
        if (flag(enabled) && time(start) === time(end)) throw new Failure('开始时间和结束时间不能相同')
        // The times are checked even when quiet hours are switched off, so `24:00` is not stored.
        return choose({ quietEnabled: enabled, quietStart: time(start), quietEnd: time(end) })
      },
    },
    commands: {
      focusChanged: (page, hasFocus) => void (flag(hasFocus) ? focused.add(page) : focused.delete(page)),
    },
    blocking: {
      monitor(enabled) {
        choose({ monitoring: flag(enabled) })
        watchOrRest()
      },
      notificationOption(option, on) {
        // The option becomes a key of the stored record, so it must be one of the known switches.
        choose({ [oneOf(option, '通知选项', Object.keys(switches) as NotificationOption[])]: flag(on) })
      },
    },
    getters: { monitoring: () => stored.value.monitoring === true, notificationSettings: settings },
    pagesChanged: watchOrRest,
    close: rest,
  }
}

/** One notice for a session at a time: a turn that fails is completed too. */
export function newsOf(
  before: Partial<SessionState> = {},
  now: Partial<SessionState>,
): Notice['kind'] | null {
  const failed = ({ status }: Partial<SessionState>) => status === 'failed' || status === 'error'
  const ended = (now.completion_seq ?? 0) > (before.completion_seq ?? 0)
  // A session that stays failed is told once. From `completion_seq` 3 to 3 it is silent, from 3 to
  // 4 it has failed again and is told again.
  if (failed(now) && (ended || !failed(before))) return 'failure'
  // Only a rise counts: from 1 to 2 requests is news, from 2 to 1 means that one was settled. It
  // outranks a completion seen in the same read.
  if ((now.request_count ?? 0) > (before.request_count ?? 0)) return 'attention'
  return ended ? 'complete' : null
}
