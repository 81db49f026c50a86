/** On a train that loses its signal, a request neither fails nor ends, and may be lost for good. In ms. */
export const deadAfter = 45_000

/** Gives a request up that takes too long. Only for those that are safe to repeat: it may yet reach the host. */
export function unlessDead<T>(request: Promise<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('请求超时，请重试')), deadAfter)
    request.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}
