import { store } from '../../src/shell/store'

// Runs in the app's frame, after the app: `openApp` sees by the store how far the start has come.
Object.assign(globalThis, { probedStore: store })
