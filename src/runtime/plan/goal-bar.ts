/*
 * Keeps the bar of the lasting goal in step with the store, and shows the full objective on a long
 * press. `renderGoalBar` draws everything and ends with the clock, which can also be refreshed
 * alone through a hook. The preview is the one element held between calls; it goes on a press
 * outside it, on a click on the bar, or when the objective changes.
 */
import { $, update } from '../../shell/frame/elements'
import { startHold } from '../../shell/frame/touch/hold'
import { provide } from '../../shell/hooks'
import { isClaude, isRunning, store } from '../../shell/store'
import type { SessionGoal } from '../../shell/types'
import { showGoal } from '../pages'
import { goalClock } from './goal-clock'

const labels: Partial<Record<SessionGoal['status'], string>> = {
  active: '目标进行中',
  paused: '目标已暂停',
  blocked: '目标受阻',
  usageLimited: '目标已达限制',
  budgetLimited: '目标已达预算',
}

const readClock = goalClock()
let preview: HTMLElement | null = null

export function initGoalBar(): void {
  provide({ renderGoalClock, hideGoalPreview })
  const bar = $('active-goal-bar')
  bar.addEventListener('click', () => {
    hideGoalPreview()
    if (store.current) void showGoal(store.current.id)
  })
  bar.addEventListener('pointerdown', event => startHold(event, () => showGoalPreview(event)))
  const closeOutside = ({ target }: Event) => preview?.contains(target as Node) || hideGoalPreview()
  // Capturing lets this run before the bar's own handler, so an old preview is gone before a new
  // hold begins.
  document.addEventListener('pointerdown', closeOutside, { capture: true, passive: true })
}

/** The lasting goal, below the top bar. */
export function renderGoalBar(): void {
  const { current, goal } = store
  // No session, no goal, a completed goal and an empty objective all end as '', which hides the
  // bar.
  const objective = (current && goal?.status !== 'complete' && goal?.objective) || ''
  if (preview && preview.textContent !== objective) hideGoalPreview()
  $('app').classList.toggle('has-goal', objective !== '')
  update($('active-goal-bar'), { hidden: !objective })
  update($('active-goal-text'), { textContent: objective })
  if (!goal || !objective) {
    update($('active-goal-bar'), { ariaLabel: '当前目标' })
    return
  }

  // Claude Code works on a goal only within a turn.
  const waits = goal.status === 'active' && isClaude() && !isRunning(current?.status)
  // A status without an entry in `labels` gets the general wording.
  const label = waits ? '目标待继续' : (labels[goal.status] ?? '持续目标')
  update($('active-goal-bar'), { ariaLabel: `${label}：${objective}` })
  update($('active-goal-label'), { textContent: label, className: goal.status })
  renderGoalClock()
}

function renderGoalClock(): void {
  const { current, goal } = store
  if (!current || !goal) return
  const running = goal.status === 'active' && current.status === 'running'
  // The key joins session and objective, so the seconds counted for one goal don't run on into
  // another.
  const time = readClock(`${current.id}:${goal.objective}`, goal.timeUsedSeconds, running, performance.now())
  update($('active-goal-elapsed'), { textContent: `已用时 ${time}` })
}

/** The whole objective. It stays after the release, unless the finger slides away. */
function showGoalPreview({ clientX: x, clientY: y }: PointerEvent): void {
  const bar = $('active-goal-bar')
  // The goal may have gone, or the bar been hidden, since the press began.
  if (!store.goal || !bar.checkVisibility()) return
  const { bottom, left, width } = bar.getBoundingClientRect()
  preview = document.createElement('div')
  preview.id = 'goal-preview'
  preview.role = 'tooltip'
  preview.textContent = store.goal.objective
  preview.style.cssText = `--top: ${bottom + 8}px; left: ${left + width / 2}px`
  $('app').append(preview)

  // Aborting this drops all listeners of the press at once; the preview itself stays.
  const press = new AbortController()
  const { signal } = press
  // Small tremors are allowed: a shift of 5 and 6 px is about 7.8 and keeps the preview, 6 and 6
  // is about 8.5 and hides it.
  const slide = ({ clientX, clientY }: PointerEvent) =>
    Math.hypot(clientX - x, clientY - y) > 8 && hideGoalPreview()
  // `buttons` is 0 while a mouse merely hovers, which is no slide.
  addEventListener('pointermove', move => move.buttons && slide(move), { signal })
  for (const end of ['pointerup', 'pointercancel', 'pointerdown'])
    addEventListener(end, () => press.abort(), { signal })
}

function hideGoalPreview(): void {
  preview?.remove()
  preview = null
}
