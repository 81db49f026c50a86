/*
 * Shows one picture of a folder with steps to its neighbours by button, arrow key or swipe. The
 * neighbours come from the browser's loaded entries, and stepping past the last one reads further
 * pages until a picture turns up. A step doesn't swap the image here but calls open with the other
 * entry. The frame draws a loading note first, and show fills the stage later; after end nothing
 * here draws again.
 */
import { html, nothing } from 'lit-html'
import { ref } from 'lit-html/directives/ref.js'
import { bindPreviewImageSave } from '../../conversation/images/image-save'
import { errorText, isAbort } from '../../shell/errors'
import type { Page } from '../../shell/frame/dialog'
import { toast } from '../../shell/frame/notices'
import { commandButton, iconButton } from '../../shell/frame/parts'
import { addPage, type FileBrowser, readNextPage } from './browser-state'
import { type FileEntry, imageName } from './project-files'

interface Ways {
  open(entry: FileEntry): void
  /** To the listing, where there is one. */
  back?(): void
}

export interface Gallery {
  show(dataUrl: string): void
  /** The file is no picture after all: the page is another's to draw. */
  end(): void
}

/** The search for the next picture ends here. */
const mostEntries = 10_000

/**
 * Draws the frame for one picture of a folder, with the steps to its neighbours. The picture may come later.
 */
export function showGallery(
  page: Page,
  browser: FileBrowser,
  entry: FileEntry,
  { open, back }: Ways,
): Gallery {
  const isOwn = ({ path }: FileEntry) => path === entry.path
  // The open file counts even without a picture's name, or it would have no place: with "logo.bmp"
  // open between two PNG files it is 2 of 3. The list is built anew on each call because pages are
  // added.
  const pictures = () =>
    browser.entries.filter(one => isOwn(one) || (one.kind === 'file' && imageName(one.name)))
  const place = pictures().findIndex(isOwn)
  // Tested before each page, so the last one may overshoot: at 9,950 entries a page of 100 is
  // still read, and at 10,050 the search stops.
  const canReadOn = () => browser.hasMore && browser.entries.length <= mostEntries
  let stage: unknown = html`<p class="note" role="status">加载中…</p>`
  let searching = false
  let ended = false

  function previous(): void {
    const picture = pictures()[place - 1]
    if (picture) open(picture)
  }

  async function next(): Promise<void> {
    if (searching) return
    try {
      // A page may hold no picture at all, hence a loop rather than a single read. When the
      // neighbour is already loaded, the button never spins.
      while (!pictures()[place + 1] && canReadOn()) {
        searching = true
        draw()
        addPage(browser, await page.reply(readNextPage(browser)))
      }
      const picture = pictures()[place + 1]
      if (picture) open(picture)
    } catch (error) {
      if (!isAbort(error)) toast(errorText(error))
    }
    searching = false
    draw()
  }

  const swipes = swipeListeners(leftwards => (leftwards ? next() : previous()))

  function draw(): void {
    if (ended) return
    const count = pictures().length
    // The last known picture is the end only if no more can be read; until then the button stays
    // enabled so that next can search.
    const last = place === count - 1 && !canReadOn()
    page.draw(html`<div class="gallery-stage" @touchstart=${swipes.start} @touchend=${swipes.end}>
        ${stage}
      </div>
      <div class="gallery-steps">
        ${back ? commandButton({ text: '返回目录', click: back }) : nothing}
        ${iconButton({ icon: 'chevron-left', title: '上一张', disabled: place === 0, click: previous })}
        <span id="gallery-count" class="mono">${place + 1} / ${count}${browser.hasMore ? '+' : ''}</span>
        ${iconButton({
          icon: 'chevron-right',
          title: '下一张',
          disabled: last,
          spinning: searching,
          click: next,
        })}
      </div>`)
  }

  function setStage(template: unknown): void {
    stage = template
    draw()
  }

  const stepByKey = ({ key }: KeyboardEvent) => {
    if (ended || document.getElementById('fullscreen-image')) return
    if (key === 'ArrowLeft') previous()
    if (key === 'ArrowRight') void next()
  }
  // The listener sits on the document, so the page's signal has to remove it. Otherwise each
  // picture opened would leave one behind, and one key would step several times.
  document.addEventListener('keydown', stepByKey, { signal: page.signal })
  draw()

  return {
    show(dataUrl) {
      // lit calls a ref with undefined once the element is gone, which is passed on as null.
      const bind = (image?: Element) => bindPreviewImageSave((image as HTMLImageElement) ?? null, entry.name)
      const damaged = () => setStage(html`<p class="note" role="status">文件无法预览</p>`)
      setStage(
        html`<img class="preview-image" src=${dataUrl} alt=${entry.name} ${ref(bind)} @error=${damaged}>`,
      )
    },
    end: () => (ended = true),
  }
}

/** One finger that goes clearly sideways. */
function swipeListeners(swiped: (leftwards: boolean) => unknown) {
  let from: Touch | undefined
  // A second finger clears the start, so a pinch isn't taken for a swipe.
  const start = ({ touches }: TouchEvent) => (from = touches.length === 1 ? touches[0] : undefined)
  const end = ({ changedTouches: [to] }: TouchEvent) => {
    if (!from || !to) return
    const [across, down] = [to.clientX - from.clientX, to.clientY - from.clientY]
    from = undefined
    // 60 across and 30 down counts, since the bar is 50; 60 across and 50 down doesn't, since the
    // bar rises to 75.
    if (Math.abs(across) > Math.max(50, 1.5 * Math.abs(down))) swiped(across < 0)
  }
  return { start: { handleEvent: start, passive: true }, end }
}
