import { html, render } from 'lit-html'
import { ref } from 'lit-html/directives/ref.js'
import { $ } from '../../shell/frame/elements'
import { icon } from '../../shell/frame/icons'
import { activeServerProfile } from '../../shell/host'
import { route } from '../../shell/route'
import { store } from '../../shell/store'
import { unlessDead } from '../../shell/sync/dead-request'
import { api } from '../../shell/transport'
import { openPreviewImage } from './image-save'

// Messages name their images; the pictures come from the host when the reader gets near them.

/** Loads on their way, by the key of the image. */
export const imageLoads = new Map<string, Promise<string>>()

export function imageKey(sid: string, name: string, profile = activeServerProfile): string {
  return `${profile}:${sid}:${name}`
}

/** An image that is here already, as a data address. */
export function cachedImage(name = '', sid = store.current?.id ?? ''): string | undefined {
  return store.imageCache.get(imageKey(sid, name))
}

/** Brings an image of a conversation. All who ask for it meanwhile share one request. */
export function loadImageData(sid: string, name: string): Promise<string> {
  const key = imageKey(sid, name)
  const known = store.imageCache.get(key)
  if (known) return Promise.resolve(known)
  const load = imageLoads.get(key) ?? requestImage(sid, name).finally(() => imageLoads.delete(key))
  imageLoads.set(key, load)
  return load
}

async function requestImage(sid: string, name: string): Promise<string> {
  const path = route`/sessions/${sid}/image-data/${name}`
  const { dataUrl } = await unlessDead(api<{ dataUrl?: string }>(path))
  if (!dataUrl?.startsWith('data:image/')) throw new Error('图片数据无效')
  store.imageCache.set(imageKey(sid, name), dataUrl)
  return dataUrl
}

const nearView = '240px'
const loadsAtOnce = 2
const storedName = /^[0-9a-f]{32}\.(?:png|jpg|webp)$/

/** The image that each place in the list shows or waits for. */
const places = new WeakMap<Element, string>()
/** Places near the view whose image isn't here yet. The newest comes last, and is loaded first. */
const wanted = new Set<HTMLElement>()
/** The loads of the conversation that was opened last: those of an earlier one may never end. */
let loads = { opened: 0, count: 0 }
let near: IntersectionObserver | undefined

/** The place of an image in the open conversation. It is filled now, or as soon as it comes near the view. */
export function imagePlace(name: string) {
  const drawn = (place?: Element) => place && fill(place as HTMLElement, name)
  return html`<div class="image-reference" data-image=${name} ${ref(drawn)}></div>`
}

function fill(place: HTMLElement, name: string): void {
  near ??= new IntersectionObserver(arrived, { root: $('messages'), rootMargin: nearView })
  if (places.get(place) === name) return
  places.set(place, name)
  const known = cachedImage(name)
  if (known) showImage(place, known)
  else wait(place)
}

function wait(place: HTMLElement): void {
  delete place.dataset.imageError
  render(html`${icon('image')} 图片`, place)
  if (storedName.test(place.dataset.image ?? '')) near?.observe(place)
}

function arrived(entries: IntersectionObserverEntry[]): void {
  for (const { target, isIntersecting } of entries) {
    const place = target as HTMLElement
    if (isIntersecting) wanted.add(place)
    else wanted.delete(place)
  }
  if (loads.opened !== store.selecting) loads = { opened: store.selecting, count: 0 }
  while (loads.count < loadsAtOnce && wanted.size) void loadNext(loads)
}

async function loadNext(own: typeof loads): Promise<void> {
  own.count++
  for (let place = [...wanted].at(-1); place && own === loads; place = [...wanted].at(-1)) {
    wanted.delete(place)
    near?.unobserve(place)
    if (place.isConnected) await load(place)
  }
  own.count--
}

async function load(place: HTMLElement): Promise<void> {
  const sid = store.current?.id
  const name = place.dataset.image ?? ''
  if (!sid) return
  const isWaiting = () => place.isConnected && store.current?.id === sid && place.dataset.image === name
  try {
    const source = await loadImageData(sid, name)
    if (isWaiting()) showImage(place, source)
  } catch {
    if (!isWaiting()) return
    place.dataset.imageError = 'true'
    const retry = () => wait(place)
    render(html`<button type="button" @click=${retry}>图片加载失败，点击重试</button>`, place)
  }
}

function showImage(place: HTMLElement, source: string): void {
  const name = place.dataset.image
  render(
    html`<button type="button" title="查看图片" @click=${() => openPreviewImage('图片', source, '已上传图片', name)}><img src=${source}
      alt="已上传图片"></button>`,
    place,
  )
}
