import { spawnSync } from 'node:child_process'

export function findProgram(name: string): string | undefined {
  return spawnSync('which', [name], { encoding: 'utf8' }).stdout?.trim() || undefined
}

export const findChromium = () => process.env.CHROMIUM || findProgram('chromium')
