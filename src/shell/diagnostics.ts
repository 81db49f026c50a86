/*
 * Turns a failed request into a masked entry, hangs it on the error as its report, and keeps the
 * newest entries in one stored preference. A failure under the open session's path is also passed
 * on as a session event. Reading, clearing and printing the log go through the same preference, so
 * nothing is held in memory between calls.
 */
import type { RequestError } from './errors'
import { hooks } from './hooks'
import { activeServerProfile, readPreference, writePreference } from './host'
import { store } from './store'
import type { DiagnosticEntry } from './types'

const logKey = 'request-diagnostics'
const logLength = 50
/**
 * In milliseconds, counted from the last entry kept. A repeat doesn't renew that time: a failure
 * recurring every 4 s is logged at 0, 12 and 24 s.
 */
const repeatTime = 10_000

/**
 * Pattern source, built into two masks. It also matches at the end of a longer name:
 * access_token=abc becomes access_token=[已隐藏].
 */
const secretName = '(?:api[_-]?key|authorization|password|passwd|secret|token)'

/** What hides secrets, in this order. */
const masks: [RegExp, string][] = [
  [/-----BEGIN [^-]*PRIVATE KEY-----[\s\S]*?(?:-----END [^-]*PRIVATE KEY-----|$)/g, '[已隐藏私钥]'],
  [/\bBearer\s+[^\s"'<>]+/gi, 'Bearer [已隐藏]'],
  // Other schemes stand before their credentials: both are hidden
  [/(authorization["']?\s*[:=]\s*["']?)(?!Bearer\b)[a-z][\w-]*[ \t]+[^\s,"'<>}]+/gi, '$1[已隐藏]'],
  [/\bsk-[\w-]+/g, '[已隐藏密钥]'],
  [new RegExp(String.raw`(${secretName}["']?\s*[:=]\s*)(?:"[^"]*"|'[^']*')`, 'gi'), '$1"[已隐藏]"'],
  [new RegExp(String.raw`(${secretName}\s*["']?\s*[:=]\s*["']?)[^\s,"'<>}]+`, 'gi'), '$1[已隐藏]'],
  [/(https?:\/\/)[^\s/@:]+:[^\s/@]+@/gi, '$1[已隐藏]@'],
]

/** A value for the log, with its secrets masked. */
export function sanitizeDiagnostic(value: unknown): string {
  const text = String(value ?? '')
  // Cut only after masking: a cut through a URL's password would lose the @ by which its mask
  // knows it.
  return masks.reduce((masked, [secret, mask]) => masked.replace(secret, mask), text).slice(0, 1_800)
}

interface CallContext {
  method: string
  path: string
  /** On the monotonic clock. */
  started: number
  id: string
}

/** Notes a failed request in the log, unless it repeats the last one, and gives the error its report. */
export function recordRequestFailure<E extends RequestError>(error: E, context: CallContext): E {
  const details = error.diagnostics ?? {}
  const entry: DiagnosticEntry = {
    时间: new Date().toISOString(),
    服务器: sanitizeDiagnostic(activeServerProfile),
    请求: sanitizeDiagnostic(`${context.method} ${context.path.split('?')[0]}`),
    耗时: `${Math.round(performance.now() - context.started)} ms`,
    请求编号: sanitizeDiagnostic(error.requestId || context.id),
    状态: details.status || '未获得 HTTP 状态',
    异常: sanitizeDiagnostic(details.exception || error.name),
    响应类型: sanitizeDiagnostic(details.contentType || '未知'),
    错误: sanitizeDiagnostic(error.message),
    详情: sanitizeDiagnostic(details.message || error.message),
  }
  // Set before the check for repeats, so that an error left out of the log has its report too.
  error.report = entry

  const log = diagnosticEntries()
  const last = log.at(-1)
  // With an empty log the first comparison is already false, and the fields of last are never
  // read.
  const repeats =
    last?.服务器 === entry.服务器 &&
    last.请求 === entry.请求 &&
    last.错误 === entry.错误 &&
    Date.now() - Date.parse(last.时间) < repeatTime
  if (repeats) return error
  writePreference(logKey, [...log, entry].slice(-logLength))

  const sid = store.current?.id
  // The closing slash keeps session s1 from matching /sessions/s10/.
  if (sid && context.path.startsWith(`/sessions/${sid}/`)) {
    hooks.saveSessionEvent?.({
      id: `request:${entry.请求编号}`,
      title: '请求失败',
      status: 'failed',
      time: Date.now(),
      detail: `${entry.请求} · ${entry.错误}`,
      sid,
      profile: activeServerProfile,
      paths: [],
    })
  }
  return error
}

/** The log, oldest first. */
export function diagnosticEntries(): DiagnosticEntry[] {
  const log = readPreference<unknown>(logKey, [])
  // Anything stored that is not an array counts as an empty log.
  return Array.isArray(log) ? log.slice(-logLength) : []
}

export function clearDiagnostics(): void {
  writePreference(logKey, null)
}

export function diagnosticReport(entry: DiagnosticEntry): string {
  return Object.entries(entry)
    .map(([key, value]) => `${key}: ${value}`)
    .join('\n')
}
