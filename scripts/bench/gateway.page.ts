import { startHost } from '../../practice/host'
import { practiceNative } from '../../practice/native'

// Runs before the app: a phone whose one server has a supplier with 5,000 models.

const host = startHost({ sessions: [] })
const { gateway } = host.world
const names = Array.from({ length: 5_000 }, (_, at) => `heron-${at % 7}.${at}-instruct`)
gateway.suppliers = [{ ...gateway.suppliers[0]!, models: new Map(names.map(name => [name, {}])) }]
globalThis.Native = practiceNative(host).attach(window)
