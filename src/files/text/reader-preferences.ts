/*
 * Keeps the reader's settings in one cached object, which is filled from storage at the first read
 * and replaced at each change, while storage gets the same changes.
 */
import { readPreference, writePreference } from '../../shell/host'

export interface ReaderPreferences {
  numbers: boolean
  highlight: boolean
  wrap: boolean
  /** Of the font, in px. */
  size: number
}

export const fontSizes = { min: 10, max: 28 }

const key = 'reader-preferences'
const defaults: ReaderPreferences = { numbers: true, highlight: true, wrap: false, size: 13 }
let preferences: ReaderPreferences | undefined

export function readerPreferences(): ReaderPreferences {
  if (!preferences) {
    const stored = readPreference(key, defaults)
    // A stored 40 becomes 28 and a stored 5 becomes 10; 0 or something that is no number gives 13.
    const size = Math.max(fontSizes.min, Math.min(fontSizes.max, Number(stored.size) || defaults.size))
    preferences = typeof stored === 'object' ? { ...stored, size } : defaults
  }
  return preferences
}

export function changeReaderPreferences(changes: Partial<ReaderPreferences>): void {
  preferences = { ...readerPreferences(), ...changes }
  writePreference(key, { ...readPreference(key, defaults), ...changes }) // another tab may have changed the others
}
