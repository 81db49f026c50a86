import { desktopOperations } from './desktop-operations'
import { Link, type PageWindow } from './link'
import { bridgeOf, type Operations } from './operations'
import { socketChannel } from './socket-channel'

const keyName = 'bridge-key'

const keyInAddress = () => /^#([\w-]{43})$/.exec(location.hash)?.[1]

/** Gives the page its bridge object, before any other script runs. `dress` makes another device of the desktop. */
export function startNative(dress?: (link: Link, desktop: Operations) => Operations): void {
  const page = window as PageWindow
  // The address of a new start, pasted into an open tab, differs in its fragment alone.
  addEventListener('hashchange', () => keyInAddress() && location.reload())
  const link = linkWithKey(page)
  if (!link) {
    showLocked()
    return
  }
  const desktop = desktopOperations(link)
  page.Native = bridgeOf(page, dress ? dress(link, desktop) : desktop)
  if (!dress) page.VantleDesktop = {}
}

/** Only a key that opens is kept: an old address must not lock the other tabs out. */
function linkWithKey(page: PageWindow): Link | null {
  try {
    const key = keyInAddress() ?? localStorage.getItem(keyName) ?? ''
    if (keyInAddress()) history.replaceState(null, '', location.pathname + location.search)
    const link = new Link(page, socketChannel(key))
    localStorage.setItem(keyName, key)
    return link
  } catch {
    return null
  }
}

/** The rest of the page falls into the open template: the app neither begins nor draws what it has kept. */
function showLocked(): void {
  const style = 'display: grid; place-items: center; height: 100vh; margin: 0; font: 16px system-ui'
  document.documentElement.style.colorScheme = 'light dark'
  document.write(`<body style="${style}">请打开启动时显示的完整地址<template>`)
}
