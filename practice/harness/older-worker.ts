import { forgetNewMethods } from './older-methods'

// Runs the script that its address names, as a worker of an older browser would.

const early: MessageEvent[] = []
const keep = (event: MessageEvent) => early.push(event)
addEventListener('message', keep)
forgetNewMethods(globalThis)
const script = new URL(location.href).searchParams.get('script')!
await import(/* @vite-ignore */ script)
removeEventListener('message', keep)
for (const { data, ports } of early) dispatchEvent(new MessageEvent('message', { data, ports: [...ports] }))
