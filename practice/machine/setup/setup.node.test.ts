/*
 * Runs calls through a real core against machines held in memory, and checks the replies, the
 * server snapshot and the core's task list. `practise` builds a fresh machine and core for its
 * caller, so no test sees another's records. Within a test the order counts, since each step works
 * on what the earlier ones left. Where no call can bring about a state, the test reaches past the
 * core into `machine.setup`, to make an install fail or to end an update.
 */
import { expect, onTestFinished, test } from 'vitest'
import { createCore } from '../../../desktop/core/core'
import type { Outcome } from '../../../desktop/core/wire'
import type { RemoteSetupReply, ServerSnapshot, ServerTask, SetupAction } from '../../../src/shell/bridge'
import { connectorVersion } from '../../connector/system'
import { startHost } from '../../host'
import { madeUpMachine } from '../machine'
import { memoryPlatform, withMadeUpMachines } from '../platform'
import { profileOf, type ServerSeed } from '../seed'
import { bareServer, practiceServer, windowsServer } from '../seeds'

/** One seed's machine behind the real core, as a page meets it. */
function practise(seed: ServerSeed) {
  // The empty session list comes first in the spread, so sessions that the seed brings replace it.
  const machine = madeUpMachine(seed, options => startHost({ sessions: [], ...options }))
  // Without this each command would pause (300 ms by default), and a background update would end
  // by itself, before a test could look at the pending state.
  machine.setup.lifelike = false
  const app = { info: { version: '0.1.0', connectorVersion }, openData() {}, quit() {} }
  const core = createCore(withMadeUpMachines(memoryPlatform(), [machine]), app, [profileOf(seed)])
  onTestFinished(core.close)

  // An error reply rejects. A refusal by remote setup doesn't: it resolves with `ok: false`, which
  // is why the tests look at `ok` there and at a rejection for `sharingConfig`.
  async function call<T>(call: string, ...args: unknown[]): Promise<T> {
    const { value, error } = await new Promise<Outcome>(resolve => {
      // Each call joins as a page of its own, so the first message with a `reply` must be the
      // answer to it. That is why the call's name will do as its id.
      const page = core.join({
        send: message => void ('reply' in message && resolve(message)),
        behind: () => false,
      })
      page.receive({ call, id: call, args: [seed.id, ...args] })
    })
    if (error) throw new Error(error.message)
    return value as T
  }
  return {
    machine,
    call,
    // The body travels as JSON text, and an action without one sends `{}`.
    setup: (action: SetupAction, body = {}) =>
      call<RemoteSetupReply>('remoteSetup', action, JSON.stringify(body)),
    probe: () => call<ServerSnapshot>('serverProbe'),
    lastTask: () => (core.begin().copy.getters.globalServerTasks as ServerTask[]).at(-1),
  }
}

test('the bare server becomes a paired one', async () => {
  // The steps follow the order that a new server forces: trust its key, install Python, then
  // deploy. Without Python, `docker` still answers `ok` with `needsPython`, while `deploy` is
  // refused.
  const { machine, call, setup, probe } = practise(bareServer)
  const { needsTrust, fingerprint } = await setup('detect')
  expect(needsTrust).toBe(true)
  await call('sshTrust', fingerprint)
  expect((await setup('docker')).needsPython).toBe(true)
  expect((await setup('deploy', { update: true })).ok).toBe(false)

  // A run reads the records at the time of the call, so this takes effect in the very next
  // install.
  machine.setup.records.failingInstalls.tmux = 'Unable to locate package'
  // The failure of tmux must not stop the others: a success stands on either side of it.
  expect(await setup('install', { tools: ['codex', 'tmux', 'python'] })).toMatchObject({
    ok: false,
    toolResults: [{ ok: true }, { tool: 'tmux', ok: false }, { ok: true }],
    tools: { codex: { installed: true }, tmux: { installed: false } },
    service: { installed: false },
  })
  expect(await setup('deploy', { update: true })).toMatchObject({
    ok: true,
    version: connectorVersion,
    profiles: { profiles: [{ projectRoot: '/home/deploy' }] },
  })
  expect((await probe()).agent).toBe('online')
})

test('the Windows host updates in the background, and its receipt tells how that ended', async () => {
  const { machine, setup, probe, lastTask } = practise(windowsServer)
  expect((await probe()).sessions?.[0]?.completion_seq).toBeGreaterThan(0)
  // Both rounds use one machine, so the failure has to come first: it must leave 1.2.6 in place,
  // which could not be told once an update had succeeded.
  for (const [end, version] of [
    ['failed', '1.2.6'],
    ['completed', connectorVersion],
  ] as const) {
    expect((await setup('deploy', { update: true })).pending).toBe(true)
    // This sync finds the job unfinished, so the task stays `remotePending`. Only the sync after
    // `endUpdate` can bring the outcome.
    await setup('management-sync')
    expect(lastTask()?.status).toBe('remotePending')
    machine.setup.endUpdate(end)
    await setup('management-sync')
    expect([lastTask()?.status, (await probe()).status?.version]).toEqual([end, version])
  }
})

test('a saved Compose file decides what a deploy creates', async () => {
  const { setup } = practise(practiceServer)
  const docker = (operation: string, body = {}) => setup('docker', { operation, project: 'acme', ...body })
  const { files, services } = (await docker('project-detail')).composeDetail!
  expect(services).toEqual(['web', 'db', 'worker'])

  const document = (await docker('read', { path: files[0] })).composeDocument!
  // The new lines end in CRLF while the rest may not, so reading the services has to cope with
  // both. The two leading blanks make `cache` a sibling of `worker`.
  const content = document.content.replace('  worker:', '  cache:\r\n    image: valkey:8\r\n  worker:')
  expect((await docker('save', { ...document, content })).ok).toBe(true)
  // `document` still describes the file as it was before the save above, so this second save is
  // refused as out of date.
  expect((await docker('save', document)).error).toContain('已在服务器上被修改')
  const { docker: report } = await docker('project', { service: 'cache', verb: 'up' })
  expect(report?.containers.at(-1)).toMatchObject({
    Names: 'acme-cache-1',
    Image: 'valkey:8',
    State: 'running',
  })
  // Of the four services now in the file, three run: starting `cache` alone creates no container
  // for `worker`.
  expect(report?.projects[0]?.Status).toBe('running(3)')
})

test('jobs come in pages, and only a queued one can be cancelled', async () => {
  const { setup } = practise(practiceServer)
  const first = await setup('management-jobs')
  const second = await setup('management-jobs', { before: first.managementNext })
  const jobs = [...first.managementJobs!, ...second.managementJobs!]
  // The set counts distinct ids, so a job lost between the pages would give fewer than 27. The
  // empty cursor says that no third page follows.
  expect([new Set(jobs.map(job => job.id)).size, second.managementNext]).toEqual([27, ''])

  const { id } = jobs.find(job => job.status === 'queued')!
  expect((await setup('management-cancel', { id })).ok).toBe(true)
  // The first cancel has taken the job out of the queue, so the same request is now refused.
  expect((await setup('management-cancel', { id })).ok).toBe(false)
})

test('a sharing address is saved only over the one that was read', async () => {
  const { call } = practise(practiceServer)
  // Every save claims that the address read was empty. This holds until one succeeds: the refused
  // first attempt stores nothing, the second stores an address, and the third therefore conflicts.
  const save = (public_url: string) =>
    call('sharingConfig', 'PUT', JSON.stringify({ public_url, expected_public_url: '' }))
  await expect(save('agent.example.com')).rejects.toThrow('https://')
  expect(await save('https://agent.example.com/team/')).toMatchObject({
    publicUrl: 'https://agent.example.com/team',
  })
  await expect(save('')).rejects.toThrow('已在别处修改')
})
