/** Gives the oldest engines that we support (`vite.config.ts` names them) what the app's code counts on. */
export function completeOlderEngine(): void {
  Element.prototype.checkVisibility ??= function (this: Element, { visibilityProperty } = {}) {
    const isShown = this.getClientRects().length > 0
    return isShown && (!visibilityProperty || getComputedStyle(this).visibility === 'visible')
  }
}
