/*
 * Keeps port forwarding rules and runs a listener for each rule that is wanted now. The rules are
 * the wish and `runs` is what is at work; `settle` brings the second in line with the first.
 * Actions mostly change rules and halt runs, then `portForward` calls `settle` and reports. Server
 * changes, pages coming and going, and the end of a temporary rule lead to `settle` too. A run
 * that loses its connection retries by itself until it is halted or meets an error that waiting
 * won't cure.
 */
import type {
  PortForwardAction,
  PortForwardForm,
  PortForwardReply,
  PortForwardRule,
} from '../../../src/shell/bridge'
import { actionOf, type Fields, fields, filled, flag, hostName, portNumber, whole } from '../arguments'
import { within } from '../connectors'
import { Failure, failureDetails, lineFailure } from '../failure'
import type { Family, Ground } from '../family'
import { kept, newId, rowsOf, withRow } from '../kept'
import { needsUser, retryDelay } from '../logins'
import type { Listener, Machine } from '../platform'
import { type Server, sameLogin } from '../server-store'

interface Rule extends PortForwardForm {
  id: string
  profile: string
  enabled: boolean
  expiresAt?: number
}

/** A rule at work. */
interface Run {
  state: 'connecting' | 'reconnecting' | 'listening' | 'failed'
  error: string
  listener?: Listener
  retry?: ReturnType<typeof setTimeout>
}

type Extra = Omit<PortForwardReply, 'rules'>

const temporaryLife = 10 * 60_000
/** A page that reloads is gone for a moment: that pauses nothing. */
const reloadTime = 2_000
/** A reply waits this long for a forward to come up. After that it says "connecting". */
const startTime = 2_000
/** What a server forbids, it refuses at once. */
const refusalTime = 10_000

export function forwards({ servers, logins, platform, pages }: Ground): Family {
  const sound = rowsOf({ id: 'string', profile: 'string', remoteHost: 'string', remotePort: 'number' })
  const rules = kept<Rule[]>(platform, 'forwards', [], sound, all =>
    all.filter(rule => !rule.expiresAt && servers.lasts(rule.profile)),
  )
  // By rule id. A failed run keeps its entry, which stops `settle` from trying it again; `halt`
  // has to remove it first.
  const runs = new Map<string, Run>()
  /** An open tab in the browser goes on working, where a rule without a port of its own gets the same again. */
  const lastPorts = new Map<string, number>()
  /** A page is open. It need not be visible: opening a forward's address hides it. */
  let foreground = false
  // Set while the last page has gone and the pause is still to come.
  let leaving: ReturnType<typeof setTimeout> | undefined

  const expired = ({ expiresAt }: Rule) => expiresAt !== undefined && expiresAt <= Date.now()
  // Without `background`, a rule works only while a page is open.
  const wanted = (rule: Rule) => rule.enabled && !expired(rule) && (rule.background || foreground)

  /** Stops what should not run, and starts what should. */
  function settle(): Promise<unknown> {
    for (const id of runs.keys()) if (!rules.value.some(rule => rule.id === id && wanted(rule))) halt(id)
    // `start` enters its run before its first await, so a second `settle` that comes meanwhile
    // finds it and starts no twin.
    return Promise.all(
      rules.value.filter(rule => wanted(rule) && !runs.has(rule.id)).map(rule => start(rule)),
    )
  }

  // Removing the entry also calls off a `start` that is still waiting: its `current()` turns
  // false, and it gives up at its next check.
  function halt(id: string): void {
    clearTimeout(runs.get(id)?.retry)
    runs.get(id)?.listener?.close()
    runs.delete(id)
  }

  // Retries pass the same `run` object on. `current()` compares by identity, so a run that was
  // halted and replaced under the same rule id knows that it is no longer the one.
  async function start(rule: Rule, run: Run = { state: 'connecting', error: '' }, tries = 0): Promise<void> {
    runs.set(rule.id, run)
    const current = () => runs.get(rule.id) === run
    // A lost connection counts from 0 and the next attempt gets `tries` 1; if that fails too, the
    // delay is `retryDelay(1)`, then `retryDelay(2)`. The listener is closed first, so its port
    // can be had again.
    const again = (error: string, tries: number) => {
      run.listener?.close()
      Object.assign(run, { state: 'reconnecting', error, listener: undefined })
      run.retry = setTimeout(() => start(rule, run, tries + 1), retryDelay(tries))
    }
    try {
      await logins.shared(servers.get(rule.profile), async machine => {
        if (!current()) return
        if (await forbids(machine, rule)) throw lineFailure('forwarding')
        if (!current()) return
        const listener = await listen(machine, rule)
        // `halt` came while the port was being opened and could not see this listener, so it is
        // closed here or nobody would.
        if (!current()) return listener.close()
        Object.assign(run, { state: 'listening', error: '', listener })
        lastPorts.set(rule.id, listener.port)
        // Not awaited, so the work on the shared login ends here while the listener stays. A
        // halted run ignores the news.
        void machine.closed.then(() => current() && again('', 0))
      })
    } catch (error) {
      if (!current()) return
      const { message, exception } = failureDetails(error)
      // Waiting cures none of these: the user must act, the local port can't be had, or the server
      // forbids it. No timer is set, so the run stays failed until `halt` clears it.
      if (needsUser(error) || ['LocalPort', 'forwarding'].includes(exception))
        Object.assign(run, { state: 'failed', error: message })
      else again(message, tries)
    }
  }

  function listen(machine: Machine, { id, localPort, remoteHost, remotePort }: Rule): Promise<Listener> {
    const on = (port: number) => machine.forward(port, remoteHost, remotePort)
    // A fixed port has no substitute, and its error goes to `start`. Otherwise the last port is
    // tried, then 0, and `listener.port` tells which one it became.
    return localPort ? on(localPort) : on(lastPorts.get(id) ?? 0).catch(() => on(0))
  }

  // The profile must match as well, so an id that belongs to another server counts as not found.
  function ruleOf(server: Server, id: unknown): Rule {
    const rule = rules.value.find(rule => rule.id === id && rule.profile === server.id)
    if (!rule) throw new Failure('转发规则不存在，请刷新列表')
    return rule
  }

  /** Stores a rule, which then begins anew. */
  function put(rule: Rule): Extra {
    rules.set(withRow(rules.value, rule))
    // The run still holds the old ports and target. With its entry gone, the next `settle` starts
    // the new rule, or leaves it stopped if it is disabled.
    halt(rule.id)
    if (rule.enabled) logins.wake(servers.get(rule.profile))
    return {}
  }

  // Takes only the rules away. Their runs end in the `settle` that follows.
  function drop(gone: (rule: Rule) => boolean): Extra {
    rules.set(rules.value.filter(rule => !gone(rule)))
    return {}
  }

  const newRule = (server: Server) => ({ id: newId(), profile: server.id, enabled: true })

  const actions: Record<PortForwardAction, (server: Server, body: Fields) => Extra | Promise<Extra>> = {
    list: () => ({}),
    // The form is spread last, over the stored rule. Its id, `enabled` and `expiresAt` survive, so
    // editing a stopped rule does not start it.
    save: (server, body) =>
      put({ ...(body.id ? ruleOf(server, body.id) : newRule(server)), ...formOf(body) }),
    stop: (server, { id }) => put({ ...ruleOf(server, id), enabled: false }),
    delete: (server, { id }) => drop(rule => rule.id === id && rule.profile === server.id),

    start(server, { id }) {
      const rule = ruleOf(server, id)
      if (expired(rule)) throw new Failure('临时转发已到期，请转为长期转发或重新创建')
      return put({ ...rule, enabled: true })
    },

    temporary(server, body) {
      // The form is checked before anything is dropped, so a bad one changes nothing.
      const rule = { ...newRule(server), ...formOf(body), expiresAt: Date.now() + temporaryLife }
      // Clears expired rules of all servers, not just this one.
      drop(expired)
      put(rule)
      // Nothing else ends the run on time: at 600,100 ms the rule counts as expired, and `settle`
      // halts it.
      setTimeout(settle, temporaryLife + 100) // timers and the clock may differ by a little
      return { createdId: rule.id }
    },

    promote(server, { id }) {
      // Goes round `put` so that a working listener is not interrupted. A rule that has expired
      // but is still enabled becomes wanted again and starts.
      rules.set(withRow(rules.value, { ...ruleOf(server, id), expiresAt: undefined }))
      return {}
    },

    async test(server, { id }) {
      const rule = ruleOf(server, id)
      if (runs.get(rule.id)?.state !== 'listening') throw new Failure('请先开启转发，再检测目标服务')
      const target = `${rule.remoteHost}:${rule.remotePort}`
      // An unreachable target is an answer, not an error, so both outcomes become a message. A
      // failing login still fails the call.
      const message = await logins.shared(server, machine =>
        within(15_000, () => machine.reach(rule.remoteHost, rule.remotePort)).then(
          () => `目标 ${target} 可以连接`,
          error => `目标 ${target} 无法连接：${failureDetails(error).message}`,
        ),
      )
      return { test: { message } }
    },
  }

  function reportOf(rule: Rule): PortForwardRule {
    const { id, name, enabled, background, https, remoteHost, remotePort, localPort, expiresAt } = rule
    const run = runs.get(id)
    const boundPort = run?.listener?.port ?? 0
    // Until a listener is up, the rule's own port stands in. A rule with `localPort` 0 then has no
    // address, and `url` is empty.
    const port = boundPort || localPort
    // Expiry outranks a stop, and a stop outranks the run. An enabled rule without a run is
    // `paused`, as when it needs a page and none is open.
    return {
      ...{ id, name, background, https, remoteHost, remotePort, localPort, expiresAt, boundPort },
      enabled: enabled && !expired(rule),
      state: expired(rule) ? 'expired' : !enabled ? 'stopped' : (run?.state ?? 'paused'),
      url: port ? `${https ? 'https' : 'http'}://127.0.0.1:${port}/` : '',
      error: run?.error ?? '',
    }
  }

  servers.watch((before, after) => {
    // Collected before `drop`, which needs the list to know what belonged to the removed server.
    // `after` is absent when the server is gone.
    const own = rules.value.filter(({ profile }) => profile === before.id)
    // One that has failed may work with the new password or the trusted key.
    const affected = ({ id }: Rule) => !after || !sameLogin(before, after) || runs.get(id)?.state === 'failed'
    for (const rule of own.filter(affected)) halt(rule.id)
    if (!after) drop(rule => own.includes(rule))
    queueMicrotask(settle) // once the old login has been ended
  })
  // No page counts as open yet, so this starts the background rules alone.
  void settle()

  return {
    calls: {
      async portForward(_caller, profile, action, body) {
        const server = servers.get(profile)
        const extra = await actionOf(actions, action)(server, fields(body))
        // The wait has a limit, and running into it is no error: the reply reports each rule as it
        // stands.
        await within(startTime, settle).catch(() => {})
        return { rules: rules.value.filter(rule => rule.profile === server.id).map(reportOf), ...extra }
      },
    },

    // A new page counts at once, and the last one to leave only after two seconds. `look` reads
    // `pages` when it runs, so it judges by what is true then.
    pagesChanged() {
      const look = () => {
        foreground = pages.size > 0
        void settle()
      }
      clearTimeout(leaving)
      if (pages.size) look()
      else leaving = setTimeout(look, reloadTime)
    },

    close() {
      clearTimeout(leaving)
      for (const id of runs.keys()) halt(id)
    },
  }
}

/**
 * A server may forbid all forwards, or all but some. The target itself is asked for last: there are services that
 * end with their first connection.
 */
async function forbids(machine: Machine, { remoteHost, remotePort }: Rule): Promise<boolean> {
  const refused = (host: string, port: number) =>
    // A target that takes its time is not forbidden.
    within(refusalTime, () => machine.reach(host, port)).then(
      () => false,
      error => failureDetails(error).exception === 'forwarding',
    )
  // Port 1 on the server is asked first. Any outcome but `forwarding`, a refused connection
  // included, shows that forwards are allowed, and the target is left alone. If that is forbidden,
  // the target may still be among the exceptions, so it is asked too.
  return (await refused('127.0.0.1', 1)) && refused(remoteHost, remotePort)
}

/**
 * Only these fields are taken from the page, so it can't set an id, a profile or an expiry. A
 * `localPort` of 0, the default, means that the rule has no port of its own.
 */
function formOf(body: Fields): PortForwardForm {
  return {
    name: filled(body.name, '名称', 80),
    remoteHost: hostName(body.remoteHost, '远端目标地址'),
    remotePort: portNumber(body.remotePort, '远端端口'),
    localPort: whole(body.localPort ?? 0, '本机端口', 0, 65_535),
    background: flag(body.background ?? true),
    https: flag(body.https ?? false),
  }
}
