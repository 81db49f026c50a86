/** Takes away, in a page or a worker, what the oldest supported browsers don't have. */
export function forgetNewMethods(scope: typeof globalThis): void {
  const { Element, HTMLElement } = scope as Partial<typeof globalThis> // a worker has neither
  const newer: [owner: object | undefined, names: string[]][] = [
    [scope.Promise, ['withResolvers', 'try']],
    [scope.ArrayBuffer.prototype, ['transfer', 'transferToFixedLength']],
    [scope.Object, ['groupBy']],
    [scope.URL, ['parse', 'canParse']],
    [scope.AbortSignal, ['any']],
    [scope, ['requestIdleCallback', 'cancelIdleCallback']],
    [Element?.prototype, ['checkVisibility']],
    [HTMLElement?.prototype, ['popover', 'showPopover', 'hidePopover', 'togglePopover']],
  ]
  for (const [owner, names] of newer) for (const name of names) if (owner) Reflect.deleteProperty(owner, name)
}
