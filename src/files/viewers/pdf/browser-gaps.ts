// pdf.js takes these for granted, and the oldest browsers that the app supports don't have them. Page and worker
// import this before it.

fill(Promise, {
  withResolvers() {
    let settle = {}
    const promise = new Promise((resolve, reject) => (settle = { resolve, reject }))
    return { promise, ...settle }
  },
})

fill(ArrayBuffer.prototype, {
  /** The buffer is not asked for again: a copy does as well. */
  transferToFixedLength(this: ArrayBuffer, length: number) {
    return this.slice(0, length)
  },
})

function fill(owner: object, methods: Record<string, unknown>): void {
  for (const [name, value] of Object.entries(methods)) {
    if (!(name in owner)) Object.defineProperty(owner, name, { value, configurable: true, writable: true })
  }
}
