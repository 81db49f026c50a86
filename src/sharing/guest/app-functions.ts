import type { SharedPageFunctions } from '../../shell/bridge'

/** The app, as the share client reaches it. */
export const app = globalThis as Partial<SharedPageFunctions>
