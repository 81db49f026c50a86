import { startDesktop } from './node/start'

// What `npm run desktop` runs: the app with the user's own servers alone.

console.log(`Vantle Agent: ${await startDesktop()}`)
console.log('按 Ctrl+C 退出。')
