import { fileField } from '../../src/shell/file-field'
import { Failure } from '../core/failure'
import type { PageWindow } from './link'

// The browser's own choosers. Each must be opened before any wait, while the click still counts.

/** Chromium has them, others don't. */
interface Pickers {
  showDirectoryPicker?(options: { mode: 'readwrite' }): Promise<FileSystemDirectoryHandle>
  showSaveFilePicker?(options: { suggestedName: string }): Promise<FileSystemFileHandle>
}

const cancelled = () => new Failure('cancelled', 'Cancelled')

export const isCancelled = (error: unknown) => error instanceof Failure && error.code === 'Cancelled'

function dismissed(error: Error): never {
  throw error.name === 'AbortError'
    ? cancelled()
    : new Failure('浏览器未能打开保存位置，请再点一次', error.name)
}

/** At least one file. */
export function chooseFiles(page: PageWindow, options: { accept?: string; multiple?: boolean } = {}) {
  const input = fileField(page.document, options)
  const chosen = new AbortController()
  return new Promise<File[]>((resolve, reject) => {
    input.addEventListener('change', () =>
      input.files?.length ? resolve([...input.files]) : reject(cancelled()),
    )
    input.addEventListener('cancel', () => reject(cancelled()))
    input.click()
    // Chromium tells of a dismissed chooser only since version 113. But while one is open the page gets no press: the
    // next one ends the choice, a second later, since chosen files may still be on their way.
    const opened = performance.now()
    const pressed = () => {
      if (performance.now() - opened > 1_000) setTimeout(() => reject(cancelled()), 1_000)
    }
    for (const type of ['pointerdown', 'keydown']) {
      page.addEventListener(type, pressed, { capture: true, signal: chosen.signal })
    }
  }).finally(() => chosen.abort())
}

export type Save = (name: string, bytes: ReadableStream<Uint8Array>) => Promise<void>

/** Asks for a folder, and gives a way to save into it that overwrites nothing. */
export async function chooseFolder(page: PageWindow & Pickers): Promise<Save> {
  if (!page.showDirectoryPicker)
    return async (name, bytes) => download(page, name, await new Response(bytes).blob())
  const folder = await page.showDirectoryPicker({ mode: 'readwrite' }).catch(dismissed)
  return async (wanted, bytes) => {
    const name = await freeName(folder, fileName(wanted))
    const file = await folder.getFileHandle(name, { create: true })
    try {
      await bytes.pipeTo(await file.createWritable())
    } catch (error) {
      await folder.removeEntry(name) // half a file would pass for a whole one
      throw error
    }
  }
}

/** The chooser itself asks before it replaces a file. */
export async function saveText(page: PageWindow & Pickers, name: string, text: string): Promise<void> {
  if (!page.showSaveFilePicker) return download(page, name, new Blob([text], { type: 'text/plain' }))
  const file = await page.showSaveFilePicker({ suggestedName: fileName(name) }).catch(dismissed)
  const writable = await file.createWritable()
  await writable.write(text)
  await writable.close()
}

/**
 * Each download has a frame of its own. Of one frame, WebKit drops a download when the next begins before it has
 * decided on the first, and Chromium takes ten in a second: neither tells the page.
 */
function download(page: PageWindow, name: string, file: Blob): void {
  const href = URL.createObjectURL(file)
  const frame = Object.assign(page.document.createElement('iframe'), { hidden: true })
  page.document.body.append(frame)
  const link = frame.contentDocument!.createElement('a')
  Object.assign(link, { href, download: fileName(name) }).click()
  setTimeout(() => {
    frame.remove()
    URL.revokeObjectURL(href)
  }, 60_000)
}

/** The last part of a path, without what a file system refuses. */
export function fileName(path: string): string {
  const name = (path.split(/[/\\]/).at(-1) ?? '').replace(/[\p{Cc}:*?"<>|]/gu, '_')
  return /^\.*$/.test(name) ? 'download' : name
}

async function freeName(folder: FileSystemDirectoryHandle, wanted: string): Promise<string> {
  for (let number = 0; ; number++) {
    const name = number ? wanted.replace(/(?<=.)(\.[^.]*)?$/, ` (${number})$1`) : wanted
    try {
      await folder.getFileHandle(name)
    } catch (error) {
      if ((error as Error).name === 'NotFoundError') return name
      if ((error as Error).name !== 'TypeMismatchError') throw error // else a folder has the name
    }
  }
}
