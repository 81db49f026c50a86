import { startNative } from './start'

// Built as native.js.

startNative()
