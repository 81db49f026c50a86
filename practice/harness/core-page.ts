import type { Core } from '../../desktop/core/core'
import { failureOf } from '../../desktop/core/failure'
import { Output } from '../../desktop/core/output'
import type { CoreCalls, CoreCommands, Outcome, ToPage } from '../../desktop/core/wire'
import type { Getters, Parsed, ProfileForm, SshChannelInfo } from '../../src/shell/bridge'

/** A record may stand where the wire has its JSON text. */
type Loose<Args> = { [Index in keyof Args]: Args[Index] | object }

/** A page as the core meets it, for tests that need no browser. */
export function corePage(core: Core) {
  const waiting = new Map<string, (outcome: Outcome) => void>()
  const outputs = new Map<string, Output>()
  const heard: ToPage[] = []
  const state = { behind: false }
  const line = core.join({
    behind: () => state.behind,
    send(sent) {
      const message: ToPage = JSON.parse(JSON.stringify(sent))
      heard.push(message)
      if ('reply' in message) waiting.get(message.reply)?.(message)
      if ('output' in message) outputs.get(message.channel)?.take(message.output)
    },
  })

  const page = {
    state,
    /** All that the core has sent. */
    heard,
    leave: line.leave,

    call<Name extends keyof CoreCalls>(call: Name, ...loose: Loose<Parameters<CoreCalls[Name]>>) {
      const args = (loose as unknown[]).map(value =>
        typeof value === 'object' ? JSON.stringify(value) : value,
      )
      const id = String(waiting.size)
      return new Promise<ReturnType<CoreCalls[Name]>>((resolve, reject) => {
        waiting.set(id, ({ value, error }) => (error ? reject(failureOf(error)) : resolve(value as never)))
        line.receive({ call, id, args })
      })
    },

    command: <Name extends keyof CoreCommands>(command: Name, ...args: Parameters<CoreCommands[Name]>) =>
      line.receive({ command, args }),

    /** From the last copy that this page was sent. */
    get: <Name extends keyof Getters>(getter: Name) =>
      heard.findLast(message => 'copy' in message)?.copy.getters[getter] as Parsed<ReturnType<Getters[Name]>>,

    /** Saves a server, or changes some fields of one. Gives its id. */
    async save(fields: Partial<ProfileForm>): Promise<string> {
      const before = (await page.call('profiles', 'list', {})).profiles.find(({ id }) => id === fields.id)
      const form = { name: '测试', port: 22, username: 'me', auth: 'password', ...before, ...fields }
      const { profiles } = await page.call('profiles', 'save', form)
      return fields.id ?? profiles.at(-1)!.id
    },

    /** Trusts whatever key the server shows. */
    async trust(profile: string): Promise<void> {
      const prompt = await page.call('sshTmux', profile, 'list', '')
      if ('needsTrust' in prompt) await page.call('sshTrust', profile, prompt.fingerprint)
    },

    async terminal(profile: string) {
      const { id } = (await page.call('sshConnect', profile, 100, 30)) as SshChannelInfo
      return page.follow(id)
    },

    follow(id: string) {
      const output = new Output()
      outputs.set(id, output)
      page.command('followOutput', id, 0)
      return {
        id,
        output,
        type: (text: string) => page.command('sshInput', id, text),
        text: (from = 0) => output.after(from).text,
        info: () => page.get('sshSessions').find(info => info.id === id),
      }
    },
  }
  return page
}

/** For `expect.poll`: a busy machine is slow, not wrong. */
export const patiently = { timeout: 60_000, interval: 20 }
