import { startNative } from '../desktop/page/start'
import { phoneMemory } from './phone/family'
import { phoneOperations } from './phone/phone'

// Built as practice.js. Under "?phone" the page meets the practice phone in place of the desktop.

if (new URLSearchParams(location.search).has('phone')) {
  startNative((link, desktop) => phoneOperations(link, desktop, phoneMemory(sessionStorage)))
} else startNative()
