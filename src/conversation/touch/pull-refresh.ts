/*
 * Pulling a drawer list down from its top reveals an indicator above it, and letting go far enough
 * down runs the refresh given for that list. Each bound list has its own state: the current pull,
 * whether a refresh is running, and until when clicks are swallowed. A touch first counts as a
 * candidate, becomes a pull once it clearly goes down, and can be armed and disarmed until it
 * ends.
 */
import { html, nothing, render } from 'lit-html'
import { errorText } from '../../shell/errors'
import { $ } from '../../shell/frame/elements'
import { icon } from '../../shell/frame/icons'
import { toast } from '../../shell/frame/notices'
import { tick } from '../../shell/frame/touch/haptics'
import { hooks } from '../../shell/hooks'
import { store } from '../../shell/store'
import { refreshSessions } from '../../shell/sync/sessions'

/** A finger must have moved so far before it is clear where it goes, in px. */
const decision = 8
/** Pulled so far, the list is refreshed on release; pushed back below the lower mark, it isn't. */
const armedAt = 128
/**
 * Between the two marks nothing changes, so a finger trembling around 128 does not flicker between
 * the two texts.
 */
const disarmedAt = 90
/**
 * The indicator's greatest height in px. At 0.44 px for each px pulled it is reached after about
 * 127, just before the pull is armed.
 */
const fullHeight = 56
const loadingHeight = 44
/** The release of a pull must not open a row. */
const clickPause = 500

interface Pull {
  x: number
  y: number
  /**
   * The direction is decided: from now on the page's own scrolling is prevented.
   */
  pulling: boolean
  armed: boolean
  /**
   * The tick comes once in a pull, even if it is disarmed and armed again.
   */
  felt: boolean
}

export function initPullRefresh(): void {
  bindSidebarPullRefresh($('sidebar-history'), async () => {
    // One failure rejects the whole and brings the error notice, though the other requests run on.
    // A hook that isn't provided counts as done.
    await Promise.all([
      refreshSessions(),
      hooks.refreshNativeRecent?.(true),
      hooks.refreshServerPreviews?.(true),
    ])
  })
}

/** Lets a finger refresh a list of the drawer: from its top, it is pulled down and let go. */
export function bindSidebarPullRefresh(scroller: HTMLElement, refresh: () => Promise<unknown>): void {
  const indicator = document.createElement('div')
  indicator.className = 'sidebar-pull-indicator'
  indicator.role = 'status'
  indicator.ariaLive = 'polite'
  // Outside the scroller, so that it doesn't scroll away with the rows.
  scroller.before(indicator)
  let pull: Pull | null = null
  let busy = false
  let noClickBefore = 0

  function show(height: number, text = '', loading = false): void {
    indicator.style.height = `${height}px`
    indicator.classList.toggle('refreshing', loading)
    const content = html`${loading ? icon('loader-circle', 'spin') : icon('arrow-down')}${text}`
    render(height ? content : nothing, indicator)
  }

  /** In the chat, in the open drawer, and not behind a dialog. */
  function isShown(): boolean {
    // Without this option an element with hidden visibility would still count as visible.
    const visible = scroller.checkVisibility({ visibilityProperty: true })
    return visible && store.appView === 'chat' && !$<HTMLDialogElement>('modal').open
  }

  function touchStart({ touches, target }: TouchEvent): void {
    pull = null
    const finger = touches[0]
    const writes = (target as Element).closest('input, textarea, select')
    if (!finger || touches.length > 1 || busy || writes || scroller.scrollTop > 0 || !isShown()) return
    const { clientX: x, clientY: y } = finger
    pull = { x, y, pulling: false, armed: false, felt: false }
  }

  function touchMove(event: TouchEvent): void {
    const finger = event.touches[0]
    if (!pull || !finger) return
    // The view may have changed or a dialog opened since the touch began, so this is asked at each
    // move.
    if (event.touches.length > 1 || !isShown()) {
      pull = null
      show(0)
      return
    }
    const down = finger.clientY - pull.y
    const sideways = Math.abs(finger.clientX - pull.x)
    if (!pull.pulling) {
      if (Math.abs(down) <= decision && sideways <= decision) return
      // Upwards, mostly sideways or in a list already scrolled, the touch belongs to others and is
      // given up until the next one starts.
      if (down <= 0 || sideways > down || scroller.scrollTop > 0) {
        pull = null
        return
      }
      pull.pulling = true
    }
    if (event.cancelable) event.preventDefault()
    if (down >= armedAt) pull.armed = true
    else if (down < disarmedAt) pull.armed = false
    if (pull.armed && !pull.felt) {
      pull.felt = true
      tick(['refreshHaptic'], 12)
    }
    // 100 px pulled show 44. Once pulling, the finger may go above its start, which would give a
    // negative height.
    if (pull.armed) show(fullHeight, '松手刷新')
    else show(Math.max(0, Math.min(fullHeight, 0.44 * down)), '下拉刷新')
  }

  // Serves touchcancel too, which closes the indicator but never refreshes.
  async function touchEnd({ type }: TouchEvent): Promise<void> {
    const ended = pull
    // Cleared before the wait below; meanwhile busy keeps a new pull from starting.
    pull = null
    if (!ended?.pulling) return
    // Set for pulls that were not armed as well, since they too end over a row.
    noClickBefore = performance.now() + clickPause
    if (type === 'touchend' && ended.armed && isShown()) {
      busy = true
      show(loadingHeight, '正在刷新…', true)
      try {
        await refresh()
      } catch (error) {
        if (isShown()) toast(errorText(error) || '刷新失败，请重试')
      }
      busy = false
    }
    show(0)
  }

  scroller.addEventListener('touchstart', touchStart, { passive: true })
  // Not passive, or the move could not be prevented.
  scroller.addEventListener('touchmove', touchMove, { passive: false })
  scroller.addEventListener('touchend', touchEnd, { passive: true })
  scroller.addEventListener('touchcancel', touchEnd, { passive: true })
  scroller.addEventListener(
    'click',
    event => {
      // Runs while capturing, before the click gets to a row.
      if (performance.now() >= noClickBefore) return
      event.preventDefault()
      event.stopPropagation()
    },
    true,
  )
}
