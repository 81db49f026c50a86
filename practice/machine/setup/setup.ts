import type { Machine, MachineReply } from '../../../desktop/core/platform'
import type { ManagementJob, SetupAction, SetupCommandLog } from '../../../src/shell/bridge'
import { pause } from '../../../src/shell/pause'
import { connectorVersion } from '../../connector/system'
import type { MadeUpMachine } from '../machine'
import type { ServerSeed } from '../seed'
import { deploy, endUpdate } from './deploy'
import { docker } from './docker'
import { configureCodex, configureTmux, detect, install, performance } from './environment'
import { githubApply, githubIdentity, githubKeygen, githubStatus, githubTest } from './github'
import { cancelJob, jobOf, listJobs } from './jobs'
import { check, plainRecords, practiceLog, type Run, type SetupRecords, SetupRefusal } from './records'

/** Remote setup on a made-up machine. It changes records in memory, and nothing else. */
export interface MadeUpSetup {
  records: SetupRecords
  /** The version that a deploy puts on the machine. */
  carried: string
  /** Commands take their time, and a background update ends by itself. Not so in a test. */
  lifelike: boolean
  /** Lets every run stick in its next command, until the returned function is called. */
  hold(): () => void
  /** Ends the update that the machine has answered with `pending`. */
  endUpdate(status?: Exclude<ManagementJob['status'], 'queued' | 'running'>): void
  run: Machine['setup']
}

export function madeUpSetup(seed: ServerSeed, machine: () => MadeUpMachine): MadeUpSetup {
  let held: Promise<void> | undefined
  const setup: MadeUpSetup = {
    records: { ...plainRecords(), ...copy(seed.setup ?? {}) },
    carried: connectorVersion,
    lifelike: true,
    hold() {
      let release = () => {}
      held = new Promise(resolve => (release = resolve))
      return release
    },
    endUpdate: (status = 'completed') => endUpdate(machine(), status),

    async run(action, body, progress) {
      const logs: SetupCommandLog[] = []
      async function command(command: string, output?: string, ms = 300) {
        if (setup.lifelike) await pause(ms)
        await held
        logs.push(practiceLog(command, output, ms))
      }
      const run = { records: setup.records, windows: seed.system === 'windows', command, progress }
      try {
        return copy({ ...(await answer(machine(), run, action, body)), logs })
      } catch (error) {
        if (error instanceof SetupRefusal) return { ok: false, error: error.message, logs }
        throw error
      }
    },
  }
  return setup
}

async function answer(
  machine: MadeUpMachine,
  run: Run,
  action: SetupAction,
  // biome-ignore lint/suspicious/noExplicitAny: each action has a body of its own, typed where it is answered
  body: any,
): Promise<MachineReply> {
  const { records, windows } = run
  check(!windows || !/^github-|^configure-tmux/.test(action), '此操作在 Windows 原生暂不可用，请使用 WSL2')
  const needsPython = !/^detect|^management-/.test(action) && body.tool !== 'python'
  if (needsPython && !records.tools.python) {
    const advice = '远端没有 Python 3，请先安装“Python 3 / venv”'
    return action === 'docker' ? { ok: true, needsPython, message: advice } : { ok: false, error: advice }
  }

  switch (action) {
    case 'detect': {
      const version = machine.connector?.world.version
      return detect(run, { installed: !!version, online: !!version, port: body._agentPort, version })
    }
    case 'performance':
      return performance(run)
    case 'install':
      return install(run, body.tool)
    case 'deploy':
      return deploy(machine, run, body)
    case 'configure-codex':
      return configureCodex(run, body)
    case 'configure-tmux':
      return configureTmux(run, body)
    case 'docker':
      return docker(run, body)
    case 'github-status':
      return githubStatus(run)
    case 'github-identity':
      return githubIdentity(run, body)
    case 'github-keygen':
      return githubKeygen(run)
    case 'github-apply':
      return githubApply(run, body.port)
    case 'github-test':
      return githubTest(run, body.port)
    case 'management-jobs':
      return listJobs(records, body.before)
    case 'management-job':
      return { ok: true, managementJob: jobOf(records, body.id) }
    case 'management-cancel':
      return cancelJob(records, body.id)
    case 'management-sync':
      return { ok: true }
  }
}

/** As over a wire: no machine shares a record with its seed, or with a reply. */
function copy<T>(value: T): T {
  return JSON.parse(JSON.stringify(value))
}
