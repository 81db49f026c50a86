import { forgetNewMethods } from './older-methods'
import olderWorker from './older-worker?worker&url'

/** Lets a page, and the workers that it starts from now on, run as in an older browser. */
export function makeOlder(page: Window & typeof globalThis): void {
  forgetNewMethods(page)
  page.Worker = class extends page.Worker {
    constructor(script: string | URL, options?: WorkerOptions) {
      const { href } = new URL(script, page.document.baseURI)
      super(`${olderWorker}&script=${encodeURIComponent(href)}`, options)
    }
  }
}
