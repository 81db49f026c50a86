/*
 * Describes the running process to the page and lets the page open the data folder or end the
 * process.
 */
import { spawn, spawnSync } from 'node:child_process'
import { Failure } from '../core/failure'
import type { App } from '../core/family'
import { type Folders, logFile, makePrivate } from './data-folder'

/** This process, as the page's "关于" knows it. */
export function desktopApp(folders: Folders, version: string, connectorVersion: string): App {
  const { pid, execPath: executable } = process
  const desktop = { pid, processes: [{ type: 'node', pid }], executable, logFile: logFile(folders) }
  return {
    info: { version, connectorVersion, desktop },

    openData() {
      const opener = process.platform === 'darwin' ? 'open' : 'xdg-open'
      makePrivate(folders.data)
      // Asked beforehand, because `spawn` reports a missing program only later, through an event,
      // when the caller can no longer be told.
      if (spawnSync('sh', ['-c', `command -v ${opener}`]).status !== 0) {
        throw new Failure(`找不到文件管理器，数据目录在 ${folders.data}`)
      }
      // Detached and without shared streams, the file manager does not keep this process alive.
      spawn(opener, [folders.data], { detached: true, stdio: 'ignore' })
        .on('error', () => {})
        .unref()
    },

    quit: () => void setTimeout(() => process.exit(), 200), // the page gets its reply first
  }
}
