import { errorText } from '../shell/errors'
import { lateModule } from '../shell/frame/late'
import { allTerminals, hasEmulator, terminalsChanged } from './terminals'

/** The heavy part of the room. It comes with the first terminal. */
export const emulatorCode = lateModule(() => import('./emulator'), { onDemand: true })

/** Why the terminals that were found at the start still have no emulators; else empty. */
export let restoreError = ''

/** With its font: an emulator measures its cells when it opens. */
export async function loadEmulator() {
  const font = document.fonts.load('13px "Vantle Mono"').catch(() => {}) // any other monospace will do
  const [code] = await Promise.all([emulatorCode.load(), font])
  for (const item of allTerminals()) if (!hasEmulator(item)) code.restoreEmulator(item)
  return code
}

export async function restoreEmulators(): Promise<void> {
  restoreError = ''
  await loadEmulator().catch(error => (restoreError = errorText(error)))
  terminalsChanged()
}
