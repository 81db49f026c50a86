/*
 * Shows one image in a modal dialog of its own and lets the reader zoom and move it.
 * `openFullscreenImage` builds the dialog, ties its end to that of the dialog below, and gives the
 * stage to `zoomable`. There, `fit` sets the size at scale 1, and each gesture goes through
 * `zoom`, which changes `scale` and `offset` and has `paint` keep them in bounds and write them to
 * the style. `close` holds the way to end the viewer that is open, so that a second one replaces
 * the first.
 */
import { html, render } from 'lit-html'
import { $ } from '../../shell/frame/elements'
import { hideKeyboard } from '../../shell/frame/focus/leave-field'
import { positionToast, toast } from '../../shell/frame/notices'
import { iconButton } from '../../shell/frame/parts'
import { hooks, provide } from '../../shell/hooks'

/**
 * Scales count from the fitted size: 1 is the whole image on the stage, whatever its own pixels.
 */
const largestScale = 8
const tapScale = 2.5
/** A finger that strays less is still, in px. */
const stillness = 5

interface Point {
  x: number
  y: number
}

let close: (() => void) | null = null

export function closeFullscreenImage(): void {
  close?.()
}

/** Shows an image over everything. Two fingers, a double tap and the wheel zoom it, one finger moves it. */
export function openFullscreenImage(source: HTMLImageElement): void {
  const address = source.currentSrc || source.src
  if (!address) return
  closeFullscreenImage()
  provide({ closeFullscreenImage })
  hooks.dismissImageSaveMenu?.()
  hideKeyboard()

  // The listener on `modal` and the size observer are tied to this signal, so that nothing of a
  // closed viewer reacts later.
  const end = new AbortController()
  const { signal } = end
  const viewer = document.createElement('dialog')
  viewer.id = 'fullscreen-image'
  viewer.ariaLabel = source.alt || '图片全屏预览'
  const dismiss = () => {
    end.abort()
    viewer.close()
    positionToast() // else a notice would go with it
    viewer.remove()
    close = null
  }
  close = dismiss
  const failed = () => {
    dismiss()
    toast('图片加载失败')
  }
  render(
    html`<div class="fullscreen-image-stage"><img alt=${source.alt} draggable="false" @error=${failed}></div>
      ${iconButton({ icon: 'x', title: '关闭全屏', name: 'fullscreen-image-close', click: dismiss })}`,
    viewer,
  )
  viewer.addEventListener('keydown', event => event.stopPropagation())
  viewer.addEventListener('cancel', event => {
    // Left to itself, Escape would only close the dialog: it would stay in the page, and `close`
    // and the signal would still count it as open.
    event.preventDefault()
    dismiss()
  })
  $('modal').addEventListener('close', dismiss, { signal })
  document.body.append(viewer)
  viewer.showModal()

  const stage = viewer.querySelector<HTMLElement>('.fullscreen-image-stage')!
  const image = viewer.querySelector('img')!
  const fit = zoomable(stage, image)
  image.addEventListener('load', fit)
  const sizes = new ResizeObserver(fit)
  sizes.observe(stage)
  signal.addEventListener('abort', () => sizes.disconnect())
  // The address is set last, when the listeners for `load` and `error` are in place.
  image.src = address
}

/** Gives the stage its gestures. The returned function fits the image to the stage. */
function zoomable(stage: HTMLElement, image: HTMLImageElement): () => void {
  const pointers = new Map<number, Point>()
  let fitted = { width: 0, height: 0 }
  let scale = 1
  /** How far the image's middle is from that of the stage. */
  let offset: Point = { x: 0, y: 0 }
  /** Where the fingers were, and the image with them, when one of them came or went. */
  let anchor: { middle: Point; distance: number; offset: Point; scale: number } | null = null
  let moved = false
  let pinched = false
  let lastTap = { time: 0, x: 0, y: 0 }
  let lastTouchEnd = 0

  const fit = () => {
    const { naturalWidth, naturalHeight } = image
    const { clientWidth, clientHeight } = stage
    // The size observer also reports once at its start, usually before the image has loaded: then
    // there is nothing to measure yet, and `load` calls again.
    if (!naturalWidth || !clientWidth) return
    // The tighter side decides: 1000 × 500 on a stage of 400 × 800 gives min(0.4, 1.6) = 0.4, so
    // 400 × 200.
    const factor = Math.min(clientWidth / naturalWidth, clientHeight / naturalHeight)
    const width = naturalWidth * factor
    const height = naturalHeight * factor
    // A resize that leaves the fitted size alone keeps the reader's zoom. Otherwise all starts
    // anew, and fingers still down are forgotten until they land again, since their anchor belongs
    // to the old size.
    if (width === fitted.width && height === fitted.height) return
    fitted = { width, height }
    scale = 1
    offset = { x: 0, y: 0 }
    pointers.clear()
    anchor = null
    image.style.width = `${width}px`
    image.style.height = `${height}px`
    paint()
  }

  const paint = () => {
    const within = (value: number, size: number, room: number) => {
      // Half of what sticks out may be moved to either side. 400 px wide at scale 2.5 is 1000, so
      // on a stage of 400 the offset stays within ±300; at scale 1 it is 0, and the image is
      // centred.
      const most = Math.max(0, (size * scale - room) / 2)
      return Math.max(-most, Math.min(most, value))
    }
    offset = {
      x: within(offset.x, fitted.width, stage.clientWidth),
      y: within(offset.y, fitted.height, stage.clientHeight),
    }
    image.style.transform = `translate(calc(-50% + ${offset.x}px), calc(-50% + ${offset.y}px)) scale(${scale})`
    stage.classList.toggle('is-zoomed', scale > 1)
  }

  /** A point of the window, from the middle of the stage. */
  const onStage = ({ x, y }: Point): Point => {
    const { left, top, width, height } = stage.getBoundingClientRect()
    return { x: x - left - width / 2, y: y - top - height / 2 }
  }

  /** Zooms so that what lay at `from`, when the image stood as in `before`, comes to lie at `to`. */
  const zoom = (next: number, from: Point, to: Point, before: { offset: Point; scale: number }) => {
    scale = Math.max(1, Math.min(largestScale, next))
    // The factor comes from the limited scale, not from `next`, else the image would slide on at
    // the limit. Zooming from 1 to 2.5 at a point 100 right of the middle gives the offset 100 −
    // 100 × 2.5 = −150, and the point is still at −150 + 250 = 100.
    const factor = scale / before.scale
    const [start, target] = [onStage(from), onStage(to)]
    offset = {
      x: target.x - (start.x - before.offset.x) * factor,
      y: target.y - (start.y - before.offset.y) * factor,
    }
    paint()
  }
  const zoomAt = (next: number, point: Point) => zoom(next, point, point, { offset, scale })
  const toggle = (point: Point) => zoomAt(scale > 1 ? 1 : tapScale, point)

  const fingers = () => {
    // A single finger stands for both, with distance 0. Of more than two, the two that came first
    // count.
    const [first, second = first] = [...pointers.values()]
    if (!first || !second) return null
    const middle = { x: (first.x + second.x) / 2, y: (first.y + second.y) / 2 }
    return { middle, distance: Math.hypot(first.x - second.x, first.y - second.y) }
  }
  const takeAnchor = () => {
    const now = fingers()
    // `offset` is replaced and never changed in place, so the anchor keeps the position from the
    // start of the gesture.
    anchor = now && { ...now, offset, scale }
  }

  stage.addEventListener('pointerdown', event => {
    if (event.button !== 0) return
    event.preventDefault()
    // Only the first finger begins a new gesture. One that lands later must not wipe out that the
    // others have moved.
    if (!pointers.size) moved = pinched = false
    pointers.set(event.pointerId, { x: event.clientX, y: event.clientY })
    pinched ||= pointers.size > 1
    stage.setPointerCapture(event.pointerId)
    takeAnchor()
  })
  stage.addEventListener('pointermove', event => {
    if (!anchor || !pointers.has(event.pointerId)) return
    event.preventDefault()
    pointers.set(event.pointerId, { x: event.clientX, y: event.clientY })
    const { middle, distance } = fingers()!
    const drift = Math.hypot(middle.x - anchor.middle.x, middle.y - anchor.middle.y)
    moved ||= drift > stillness || Math.abs(distance - anchor.distance) > stillness
    // With one finger the distance is 0 and the scale stays. Each move is reckoned from the
    // anchor, not from the move before, so limits met on the way leave no lasting error.
    const spread = anchor.distance ? distance / anchor.distance : 1
    zoom(anchor.scale * spread, anchor.middle, middle, anchor)
  })

  const release = (event: PointerEvent) => {
    // Lifting a finger also brings `lostpointercapture`. Only the first of these events finds the
    // pointer, so a tap counts once.
    if (!pointers.delete(event.pointerId)) return
    // A finger that remains gets a fresh anchor, else the image would jump when a pinch turns into
    // a move.
    takeAnchor()
    if (event.pointerType !== 'touch') return
    lastTouchEnd = event.timeStamp
    const tap = { time: event.timeStamp, x: event.clientX, y: event.clientY }
    const isTap = event.type === 'pointerup' && !moved && !pinched
    const isSecond =
      isTap && tap.time - lastTap.time < 300 && Math.hypot(tap.x - lastTap.x, tap.y - lastTap.y) < 24
    if (isSecond) toggle(tap)
    // A second tap is used up: a third one begins a new pair instead of toggling again.
    lastTap = isTap && !isSecond ? tap : { time: 0, x: 0, y: 0 }
  }
  stage.addEventListener('pointerup', release)
  stage.addEventListener('pointercancel', release)
  stage.addEventListener('lostpointercapture', release)
  stage.addEventListener('dblclick', event => {
    event.preventDefault()
    // The browser may report a double tap as `dblclick` too, which would undo the toggle that
    // `release` has just made.
    if (!lastTouchEnd || event.timeStamp - lastTouchEnd >= 500) toggle(event)
  })
  stage.addEventListener(
    'wheel',
    event => {
      event.preventDefault()
      // Limited to 100, one wheel event zooms by at most e, about 2.7 times, in or out; a `deltaY`
      // of 10 gives about 0.9.
      zoomAt(scale * Math.exp(-Math.max(-100, Math.min(100, event.deltaY)) * 0.01), event)
    },
    { passive: false },
  )
  stage.addEventListener('contextmenu', event => event.preventDefault())
  return fit
}
