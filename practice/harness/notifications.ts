/** A browser that allows notifications, and notes them in `shown` instead of showing them. */
export function noteNotifications(page: Window & typeof globalThis, shown: Notification[]): void {
  class Noted extends page.EventTarget {
    static permission = 'granted'
    static requestPermission = async () => Noted.permission

    constructor(title: string, options: NotificationOptions) {
      super()
      shown.push(Object.assign(this, { title, ...options }) as unknown as Notification)
    }

    close(): void {}
  }
  Object.assign(page, { Notification: Noted })
}
