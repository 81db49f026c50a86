import type { BridgeSettings, PageFunctions } from '../../src/shell/bridge'
import { Failure, failureOf } from '../core/failure'
import type { Beginning, Copy, CoreCalls, CoreCommands, Outcome, ToPage } from '../core/wire'
import type { Channel } from './channel'

export type PageWindow = Window & typeof globalThis & Partial<PageFunctions>

export const noCore = () =>
  new Failure('本机服务未连接，请确认启动它的终端仍开着；重新启动后请打开显示的新地址', 'BridgeClosed')

/** One page's hold on the core. */
export class Link {
  readonly page: PageWindow
  readonly channel: Channel
  /** The names of what the core can do. */
  readonly offers: Omit<Beginning, 'copy'>
  /** The server that was active when the page began. Another window may have activated another since. */
  readonly profile: string
  /** The connection to the core is gone, for now. */
  lost = false
  #copy: Copy
  #waiting = new Map<string, (outcome: Outcome) => void>()
  #listeners: ((message: ToPage) => void)[] = []
  #openers: (() => void)[] = []

  constructor(page: PageWindow, channel: Channel) {
    const { copy, ...offers } = channel.begin()
    this.page = page
    this.channel = channel
    this.offers = offers
    this.profile = (copy.getters.settings as BridgeSettings).profileId || 'legacy'
    this.#copy = copy
    channel.open({
      opened: () => {
        this.lost = false
        for (const opened of this.#openers) opened()
      },
      message: message => this.#receive(message),
      lost: () => {
        this.lost = true
        // Each may have been carried out or not, so none is sent again.
        const error = { exception: 'BridgeTimeout', message: '与本机服务的连接中断，操作结果待确认' }
        for (const settle of this.#waiting.values()) settle({ error })
      },
    })
  }

  /** The core's answers to its getters. */
  get getters(): Copy['getters'] {
    return this.#copy.getters
  }

  async call<Name extends keyof CoreCalls>(
    id: string,
    name: Name,
    ...args: Parameters<CoreCalls[Name]>
  ): Promise<ReturnType<CoreCalls[Name]>> {
    if (!this.channel.send({ call: name, id, args })) throw noCore()
    const outcome = await new Promise<Outcome>(settle => this.#waiting.set(id, settle))
    this.#waiting.delete(id)
    return valueFrom(outcome)
  }

  command<Name extends keyof CoreCommands>(name: Name, ...args: Parameters<CoreCommands[Name]>): void {
    this.channel.send({ command: name, args })
  }

  block<Name extends keyof CoreCommands>(
    name: Name,
    ...args: Parameters<CoreCommands[Name]>
  ): ReturnType<CoreCommands[Name]> {
    const answer = this.channel.block(name, args)
    this.#receive({ copy: answer.copy })
    return valueFrom(answer)
  }

  /** Hears all that the core sends. */
  listen(listener: (message: ToPage) => void): void {
    this.#listeners.push(listener)
  }

  /** On a new connection the core knows nothing of this page. */
  whenOpened(opened: () => void): void {
    this.#openers.push(opened)
  }

  #receive(message: ToPage): void {
    if ('reply' in message) this.#waiting.get(message.reply)?.(message)
    else if ('copy' in message && message.copy.number > this.#copy.number) this.#copy = message.copy
    for (const listener of this.#listeners) listener(message)
  }
}

export function valueFrom<T>({ value, error }: Outcome): T {
  if (error) throw failureOf(error)
  return value as T
}
