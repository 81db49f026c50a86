import type { Calls, Commands, Getters, NativeBridge } from '../../src/shell/bridge'
import { Failure, failureDetails } from '../core/failure'
import type { Answer } from '../core/family'
import type { Link, PageWindow } from './link'

/** What the bridge object is made of. */
export interface Operations {
  /** Each takes the request id first. What it returns is the reply, what it throws the error. */
  calls: { [Name in keyof Calls]?: (id: string, ...args: Parameters<Calls[Name]>) => Answer<Calls[Name]> }
  direct: Partial<Getters & Commands>
}

/** Operations that the page half carries out itself. They take the place of inherited ones of the same name. */
export type PageFamily = (link: Link, inherited: Operations) => Partial<Operations>

export function extended(link: Link, base: Operations, families: PageFamily[]): Operations {
  return families.reduce((inherited, family) => {
    const { calls, direct } = family(link, inherited)
    return { calls: { ...inherited.calls, ...calls }, direct: { ...inherited.direct, ...direct } }
  }, base)
}

/** The bridge object `Native`. */
export function bridgeOf(page: PageWindow, { calls, direct }: Operations): NativeBridge {
  const answering =
    (call: (id: string, ...args: never[]) => unknown) =>
    (id: string, ...args: never[]) => {
      // The call begins at once: a chooser opens only while the click still counts.
      new Promise(resolve => resolve(call(id, ...args))).then(
        value => page.nativeReply?.(id, value),
        error => page.nativeReply?.(id, null, errorText(error)),
      )
    }
  const answered = Object.entries(calls).map(([name, call]) => [name, answering(call as never)])
  return { ...direct, ...Object.fromEntries(answered) }
}

function errorText(error: unknown): string {
  if (error instanceof Failure) return `VANTLE_REQUEST_ERROR:${JSON.stringify(failureDetails(error))}`
  return (error as Error | null)?.message || '操作未能完成，请重试'
}
