import { Failure } from './failure'

// What a page sends is checked here, whatever its type says.

export const invalid = (what: string) => new Failure(`${what}无效，请检查后重试`, 'InvalidArgument')

export function text(value: unknown, what: string, longest = Number.POSITIVE_INFINITY): string {
  if (typeof value !== 'string' || value.length > longest) throw invalid(what)
  return value
}

/** Trimmed, and not empty. */
export function filled(value: unknown, what: string, longest?: number): string {
  const trimmed = text(value, what, longest).trim()
  if (!trimmed) throw new Failure(`请填写${what}`, 'InvalidArgument')
  return trimmed
}

export function matching(value: unknown, what: string, pattern: RegExp): string {
  const checked = text(value, what)
  if (!pattern.test(checked)) throw invalid(what)
  return checked
}

/** A domain name or an IP address. */
export function hostName(value: unknown, what: string): string {
  const name = filled(value, what, 253)
  // An IPv6 address has more colons than one.
  if (/^([^:]+|\[.*\]):\d+$/.test(name))
    throw new Failure(`${what}里请不要写端口，端口另有一栏`, 'InvalidArgument')
  return matching(name.replace(/^\[(.*)\]$/, '$1'), what, /^[\p{L}\p{N}:_][\p{L}\p{N}.:%_-]*$/u)
}

export function whole(value: unknown, what: string, least: number, most: number): number {
  if (typeof value !== 'number' || !Number.isInteger(value) || value < least || value > most)
    throw invalid(what)
  return value
}

export const portNumber = (value: unknown, what: string) => whole(value, what, 1, 65_535)

export function flag(value: unknown): boolean {
  if (typeof value !== 'boolean') throw invalid('开关')
  return value
}

export function oneOf<T extends string>(value: unknown, what: string, options: readonly T[]): T {
  if (!options.includes(value as T)) throw invalid(what)
  return value as T
}

export type Fields = Record<string, unknown>

export const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** The record that a JSON text holds. */
export function fields(json: unknown): Fields {
  try {
    const value = JSON.parse(json as string)
    if (isRecord(value)) return value
  } catch {
    // as any other text that holds no record
  }
  throw invalid('请求内容')
}

/** The entry of a table of actions that a page has named. */
export function actionOf<Table extends object>(table: Table, name: unknown): Table[keyof Table] {
  return table[oneOf(name, '操作', Object.keys(table)) as keyof Table]
}

/** A piece of a connector's path. */
export const segment = (value: unknown, what: string) =>
  encodeURIComponent(matching(value, what, /^(?!\.\.?$).+$/))
