import { store } from '../../src/shell/store'

// By its whole address: to a bare path the server would add a query, and so make a second instance of the module.
const probedImport = (path: string) => import(/* @vite-ignore */ new URL(import.meta.url).origin + path)

// Runs in the app's frame, after the app: `openApp` sees by the store how far the start has come.
Object.assign(globalThis, { probedStore: store, probedImport })
