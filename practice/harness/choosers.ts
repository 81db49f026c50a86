/** The person at the browser's choosers, for the native part of a test. */
export interface Choosers {
  /** What the next choosers of files give, one entry each. An empty one is dismissed; 'unsaid' as older browsers do. */
  picks: (File[] | 'unsaid')[]
  /** The texts of all files that have been saved, by name. */
  saved(): Promise<Record<string, string>>
  attach(page: Window & typeof globalThis): void
}

export function practiceChoosers(): Choosers {
  const picks: Choosers['picks'] = []
  const name = crypto.randomUUID()
  // A real folder, of the browser's private file system
  const folder = async () =>
    (await navigator.storage.getDirectory()).getDirectoryHandle(name, { create: true })

  return {
    picks,

    async saved() {
      const texts: Record<string, string> = {}
      for await (const file of (await folder()).values()) {
        if (file.kind === 'file') texts[file.name] = await (await file.getFile()).text()
      }
      return texts
    },

    attach(page) {
      const { click } = page.HTMLElement.prototype
      page.HTMLInputElement.prototype.click = function () {
        const files = this.type === 'file' && picks.shift()
        if (!files) return click.call(this)
        if (files === 'unsaid') return
        const transfer = new page.DataTransfer()
        for (const file of files) transfer.items.add(file)
        this.files = transfer.files
        this.dispatchEvent(new page.Event(files.length ? 'change' : 'cancel'))
      }
      Object.assign(page, {
        showDirectoryPicker: folder,
        showSaveFilePicker: async ({ suggestedName = '' }) =>
          (await folder()).getFileHandle(suggestedName, { create: true }),
        open: () => null, // no test opens a window
      })
    },
  }
}
