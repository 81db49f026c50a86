import { isRecord } from './arguments'
import type { Platform } from './platform'

/** A value that outlives the process. */
export interface Kept<T> {
  readonly value: T
  /** Stores it first: where that fails, nothing has changed. */
  set(value: T): void
}

/** `lasting` says what of a value is stored; the rest lives in memory only. */
export function kept<T>(
  platform: Platform,
  name: string,
  empty: T,
  sound: (value: unknown) => boolean,
  lasting = (value: T) => value,
): Kept<T> {
  let value = platform.read<T>(name, sound) ?? empty
  let stored = JSON.stringify(value)
  return {
    get value() {
      return value
    },
    set(next) {
      const record = lasting(next)
      const json = JSON.stringify(record)
      if (json !== stored) platform.write(name, record)
      stored = json
      value = next
    },
  }
}

/** Accepts a list of records whose fields have these types. */
export function rowsOf(types: Record<string, 'string' | 'number' | 'object'>): (value: unknown) => boolean {
  const sound = (row: unknown) =>
    isRecord(row) &&
    Object.entries(types).every(([name, type]) => row[name] !== null && typeof row[name] === type)
  return value => Array.isArray(value) && value.every(sound)
}

/** The rows with this one in place of its former self, or else at their end. */
export function withRow<Row extends { id: string }>(rows: Row[], row: Row): Row[] {
  return rows.some(({ id }) => id === row.id)
    ? rows.map(old => (old.id === row.id ? row : old))
    : [...rows, row]
}

export const newId = () => crypto.randomUUID().replaceAll('-', '')
