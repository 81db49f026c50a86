import type { NativeBridge } from '../src/shell/types'
import type { PracticeHost } from './host'

/** A recording stand-in for the bridge object `Native`. */
export interface PracticeNative {
  bridge: NativeBridge
  calls: { operation: string; arguments: unknown[] }[]
}

export function practiceNative(_host: PracticeHost, _options: { without?: string[] } = {}): PracticeNative {
  throw new Error('not built yet')
}
