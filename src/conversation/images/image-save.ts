/*
 * Gives preview images two gestures: a press opens them full screen, a hold offers a menu to save
 * them. `openPreviewImage` draws into a page of the dialog through `previewImage`, whose ref hands
 * the finished element to `bindPreviewImageSave`. That attaches the listeners once and notes the
 * file name in `filenames`, where the menu's click looks it up for `save`. `menu` holds the open
 * menu, so that a new one first dismisses the old; the full-screen viewer does the same through
 * the hook that `initImageSave` provides.
 */
import { html, render } from 'lit-html'
import { ref } from 'lit-html/directives/ref.js'
import { errorText } from '../../shell/errors'
import { openPage } from '../../shell/frame/dialog'
import { $ } from '../../shell/frame/elements'
import { lateDoor } from '../../shell/frame/late'
import { toast } from '../../shell/frame/notices'
import { iconButton } from '../../shell/frame/parts'
import {
  type FloatingMenu,
  openFloatingMenu,
  positionConversationMenu,
} from '../../shell/frame/touch/floating-menu'
import { startHold } from '../../shell/frame/touch/hold'
import { provide } from '../../shell/hooks'
import { nativeCall } from '../../shell/transport'

const filenames = new WeakMap<HTMLImageElement, string>()
const openFullscreen = lateDoor(() => import('./image-viewer'), 'openFullscreenImage')
let menu: FloatingMenu | null = null

export function initImageSave(): void {
  provide({ dismissImageSaveMenu })
}

/** Makes a preview image open full screen when it is pressed, and offer to be saved when it is held. */
export function bindPreviewImageSave(image: HTMLImageElement | null, filename = 'image'): void {
  if (!image) return
  // `previewImage` makes a new ref function for each drawing, so lit-html may hand over the same
  // element again. Its listeners must not double, but the newest file name counts.
  const isBound = filenames.has(image)
  filenames.set(image, filename)
  if (isBound) return
  Object.assign(image, { draggable: false, tabIndex: 0, role: 'button', ariaLabel: '全屏查看图片' })
  let pressed = { clientX: 0, clientY: 0 }
  image.addEventListener('pointerdown', event => {
    pressed = event
    startHold(event, () => $<HTMLDialogElement>('modal').open && showSaveMenu(image))
  })
  image.addEventListener('click', ({ clientX, clientY }) => {
    // A press that strayed is no press: 6 px across and 5 down is about 7.8 and opens, 6 and 6 is
    // about 8.5 and doesn't.
    if (Math.hypot(clientX - pressed.clientX, clientY - pressed.clientY) <= 8) void openFullscreen(image)
  })
  image.addEventListener('keydown', event => {
    // An `img` has no key handling of its own, whatever its role says. Without `preventDefault`
    // the space key would also scroll.
    if (event.key !== 'Enter' && event.key !== ' ') return
    event.preventDefault()
    void openFullscreen(image)
  })
}

/** An image for a page of the dialog, with those two gestures. */
export function previewImage(source: string, alt: string, filename?: string) {
  const bind = (image?: Element) => bindPreviewImageSave((image as HTMLImageElement) ?? null, filename)
  return html`<img class="preview-image" src=${source} alt=${alt} ${ref(bind)}>`
}

/** Shows an image in the dialog. */
export function openPreviewImage(title: string, source: string, alt: string, filename?: string): void {
  openPage('image', title).draw(previewImage(source, alt, filename))
}

export function dismissImageSaveMenu(): void {
  menu?.dismiss()
  menu = null
}

function showSaveMenu(image: HTMLImageElement): void {
  dismissImageSaveMenu()
  menu = openFloatingMenu('image-save-menu', '图片操作')
  const click = () => {
    dismissImageSaveMenu()
    void save(image.currentSrc || image.src, filenames.get(image) || 'image')
  }
  render(iconButton({ icon: 'download', title: '保存到本地', click }), menu.element)
  positionConversationMenu(menu.element, image.getBoundingClientRect())
}

async function save(source: string, filename: string): Promise<void> {
  if (!source.startsWith('data:image/')) return toast('图片尚未加载完成')
  try {
    if (globalThis.Native?.savePreviewImage) {
      const { folder } = await nativeCall('savePreviewImage', filename, source)
      toast(`已保存到 ${folder}`, 'image-save')
    } else {
      // The link needs no place in the page to be clicked. The browser doesn't report when the
      // download ends, so the notice speaks only of its start.
      Object.assign(document.createElement('a'), { href: source, download: filename }).click()
      toast('已开始保存图片', 'image-save')
    }
  } catch (error) {
    toast(errorText(error))
  }
}
