import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'

export interface NeededProgram {
  /** Where it is, if it is there and whole. */
  find(): string | undefined
  /** Debian's packages that bring it. */
  packages: string[]
  beforeInstall?(): void
}

/** What the tests need besides Node. `npm test` installs what is missing, where it may. */
export const neededPrograms: Record<string, NeededProgram> = {
  Chromium: { find: findChromium, packages: ['chromium', 'fonts-noto-cjk'] },
}

/** The path of the first of these programs that is there. Servers lie outside a user's `PATH`. */
export function findProgram(...names: string[]): string | undefined {
  const folders = [...(process.env.PATH ?? '').split(delimiter), '/usr/sbin']
  return names.flatMap(name => folders.map(folder => join(folder, name))).find(existsSync)
}

export function findChromium(): string | undefined {
  const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome']
  return process.env.CHROMIUM || findProgram(...names)
}
