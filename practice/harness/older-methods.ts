/** Takes away, in a page or a worker, what the oldest supported browsers don't have. */
export function forgetNewMethods(scope: typeof globalThis): void {
  Reflect.deleteProperty(scope.Promise, 'withResolvers')
  Reflect.deleteProperty(scope.ArrayBuffer.prototype, 'transferToFixedLength')
}
