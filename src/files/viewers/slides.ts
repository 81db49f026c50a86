import { getSlides, loadPresentation } from '../../presentation'
import type { RichView } from './rich-view'
import { slidePicture } from './slide-fonts'

const mostSlides = 1_000

/** Shows a deck, one slide at a time. */
export async function showSlides(view: RichView, bytes: Uint8Array): Promise<void> {
  const { presentation, slides } = await openDeck(bytes)
  view.signal.throwIfAborted()
  if (!slides.length || slides.length > mostSlides) throw new Error('演示文稿没有幻灯片或超过 1000 页')

  /** Stays on a slide that has failed, so that the next step goes past it. */
  let index = 0
  let version = 0
  let shown = ''
  view.signal.addEventListener('abort', () => {
    version++
    URL.revokeObjectURL(shown)
  })

  const pages = () => ({
    text: `${index + 1} / ${slides.length}`,
    first: index === 0,
    last: index === slides.length - 1,
    turn,
  })

  function turn(step: number): void {
    index = Math.max(0, Math.min(slides.length - 1, index + step))
    void draw()
  }

  /** The slide before stays until this one has loaded. */
  async function draw(): Promise<void> {
    const own = ++version
    const image = Object.assign(new Image(), { draggable: false })
    const name = `第 ${index + 1} 页`
    try {
      const { picture, words } = await slidePicture(presentation, slides[index]!)
      image.alt = `${name}：${words}`
      image.src = URL.createObjectURL(picture)
      await image.decode()
      if (own !== version) return
      view.content.replaceChildren(image)
      view.update({ status: '', pages: pages() })
      URL.revokeObjectURL(shown)
      shown = image.src
    } catch {
      if (own === version) view.update({ status: '此页暂时无法渲染' })
    } finally {
      if (image.src !== shown) URL.revokeObjectURL(image.src)
    }
  }

  view.update({ layout: 'presentation-content', pages: pages() })
  await draw()
}

/** The library says what is broken in a developer's words, which help no reader. */
async function openDeck(bytes: Uint8Array) {
  try {
    const presentation = await loadPresentation(bytes)
    return { presentation, slides: getSlides(presentation) }
  } catch (cause) {
    throw new Error('文件无法预览', { cause })
  }
}
