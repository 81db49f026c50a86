import { type DirectoryListing, type FileEntry, type FileRoot, readDirectory } from './project-files'

/** One visit to the host's files. It outlives its page: the way back from a file needs no read. */
export interface FileBrowser extends FileRoot, DirectoryListing {
  /** The project's, or "临时目录". */
  name: string
  /** Hidden files are listed too. */
  hidden: boolean
  /** The paths of the selected files; absent while nobody selects. */
  selection?: Set<string>
  /** A link has opened it: there is no listing to go back to. */
  linked: boolean
  /** Draws the listing, if it is on the screen. */
  redraw(): void
}

export function newBrowser(fields: Pick<FileBrowser, 'name' | 'root'> & Partial<FileBrowser>): FileBrowser {
  const start = { path: '', entries: [], hasMore: false, hidden: false, linked: false }
  return { ...start, redraw() {}, ...fields }
}

/** Reads the page that follows the loaded entries. The caller decides whether it still counts. */
export function readNextPage(browser: FileBrowser): Promise<DirectoryListing> {
  return readDirectory(browser, browser.path, { offset: browser.entries.length, hidden: browser.hidden })
}

export function addPage(browser: FileBrowser, { path, entries, hasMore }: DirectoryListing): void {
  Object.assign(browser, { path, entries: [...browser.entries, ...entries], hasMore })
}

/** The host has said more of a file than its folder did. */
export function reviseEntry(browser: FileBrowser, path: string, facts: Pick<FileEntry, 'size' | 'modified'>) {
  browser.entries = browser.entries.map(entry =>
    entry.path === path
      ? { ...entry, size: facts.size ?? entry.size, modified: facts.modified ?? entry.modified }
      : entry,
  )
}
