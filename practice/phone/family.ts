import type { Link } from '../../desktop/page/link'
import type { Operations } from '../../desktop/page/operations'

/** Operations of the practice phone that belong together. They take the place of inherited ones. */
export type PhoneFamily = (phone: Phone) => Partial<Operations>

export interface Phone {
  link: Link
  inherited: Operations
  memory: PhoneMemory
}

/** What the phone keeps, as JSON. It outlives the page: a switch of servers is a reload. */
export interface PhoneMemory {
  get<T>(name: string, missing: T): T
  set(name: string, value: unknown): void
}

export function phoneMemory(storage: Pick<Storage, 'getItem' | 'setItem'>): PhoneMemory {
  return {
    get: (name, missing) => JSON.parse(storage.getItem(`practice-phone:${name}`) ?? 'null') ?? missing,
    set: (name, value) => storage.setItem(`practice-phone:${name}`, JSON.stringify(value)),
  }
}

/** Where a phone would leave the app, says what would happen. It is the phone that speaks, not the page. */
export function sayInstead({ page: { document } }: Link, text: string): void {
  document.querySelector('#practice-notice')?.remove()
  const notice = document.createElement('div')
  Object.assign(notice, {
    id: 'practice-notice',
    role: 'status',
    popover: 'manual',
    textContent: `练习：${text}`,
  })
  notice.style.cssText = `inset: 12px 12px auto; width: fit-content; margin: 0 auto; padding: 10px 14px; border: 0;
    border-radius: 12px; background: #222; color: #fff; font-size: 13px; pointer-events: none`
  document.body.append(notice)
  notice.showPopover()
  setTimeout(() => notice.remove(), 4_000)
}
