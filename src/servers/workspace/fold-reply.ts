/*
 * Works a host's reply into the workspace state and returns how the run ended. Reports are taken
 * first, whatever the outcome; then a reply that needs trust or is still pending leaves early, and
 * one that is not ok counts as failed. Only a finished run goes on to takeResult, which applies
 * what its action has achieved. Drawing is left to the caller.
 */
import type { DockerReport, EnvironmentReport, RemoteSetupReply } from '../../shell/bridge'
import { pendingMessage, toolNames } from './labels'
import type { ServerWorkspace, SetupRun } from './state'

/** Docker is managed through Python: a host without it can say no more than this. */
const withoutPython: DockerReport = {
  status: {},
  containers: [],
  projects: [],
  requirements: [{ id: 'python', name: toolNames.python, ready: false }],
  needsPython: true,
  canInstall: true,
}

/**
 * Takes a host's reply into its workspace, and into nothing else.
 * What it reports counts also where it failed.
 */
export function foldReply(
  state: ServerWorkspace,
  run: SetupRun,
  reply: RemoteSetupReply,
): 'done' | 'failed' | 'pending' {
  takeReports(state, run, reply)
  if (reply.needsTrust) {
    Object.assign(state, { trust: reply, message: '等待确认 SSH 主机' })
    return 'pending'
  }
  if (reply.pending) {
    // The command id and the action are kept so that the task's outcome can still be matched to
    // what was started.
    state.remotePending = true
    state.managementCommandId = reply.managementCommandId
    state.pendingAction = run.action
    state.message = reply.message || pendingMessage(run.action)
    return 'pending'
  }
  // Anything but a plain true is a failure, a missing ok included.
  if (reply.ok !== true) return 'failed'
  takeResult(state, run, reply)
  return 'done'
}

function takeReports(state: ServerWorkspace, { action, body }: SetupRun, reply: RemoteSetupReply): void {
  const { managementJobs, github, docker } = reply
  if (action === 'install') {
    state.installToolResults = reply.toolResults
    // One tool may have failed while the others were installed.
    if ('tools' in body && reply.tools) state.environment = environmentOf(reply)
  }
  // Written on every deploy reply, so that an offer from an earlier attempt does not linger.
  if (action === 'deploy') state.sshUpdateFallback = reply.canRetryViaSsh === true
  if (managementJobs) {
    // A request with "before" asks for older jobs, which are added to those held; any other list
    // replaces them. Of two with the same id the first stays: ids 5, 4, 3 followed by 3, 2 give 5,
    // 4, 3, 2, with the held copy of 3.
    const jobs = [...('before' in body ? (state.managementJobs ?? []) : []), ...managementJobs]
    state.managementJobs = jobs.filter((job, index) => jobs.findIndex(({ id }) => id === job.id) === index)
    state.managementNext = reply.managementNext
    state.managementError = ''
  }
  if (github) {
    state.github = github
    const { connection } = github
    // Only a test that got through may change the port; a failed one leaves the last working
    // choice.
    if (action === 'github-test' && connection?.ok) state.githubPort = connection.port
  }
  if (action === 'docker' && reply.needsPython) state.docker = withoutPython
  if (action === 'docker' && docker) Object.assign(state, { docker, composeDetail: undefined })
}

function takeResult(state: ServerWorkspace, { action, body }: SetupRun, reply: RemoteSetupReply): void {
  const { environment } = state
  switch (action) {
    case 'detect':
      state.environment = environmentOf(reply)
      state.connectionStale = false
      state.connectorVersion = reply.service?.version ?? ''
      break
    case 'deploy':
      state.connectionStale = false
      state.connectorVersion = reply.version ?? ''
      // A deployment tells about the service alone. It is merged into an environment already
      // detected; without one nothing is made up, since the tools would be unknown.
      if (environment) {
        const service = { installed: true, online: true, port: reply.port, version: state.connectorVersion }
        state.environment = { ...environment, service }
      }
      break
    case 'performance':
      state.performance = reply.performance
      break
    case 'configure-codex':
      if (reply.codex && environment) state.environment = { ...environment, codex: reply.codex }
      break
    case 'configure-tmux':
      // The settings that were sent become the known ones, once the host has accepted them.
      if (environment && 'history' in body) state.environment = { ...environment, tmux: body }
      break
    case 'docker':
      // takeReports has already cleared the detail if a new report came, so one in the same reply
      // must be set here. A reply with neither, such as a file that was read, keeps the project
      // open behind the editor.
      state.composeDetail = reply.composeDetail ?? state.composeDetail
      if (reply.composeDocument && 'project' in body) {
        state.composeDocument = { ...reply.composeDocument, project: body.project }
        // The draft was typed over the earlier text and would otherwise cover the one just
        // received.
        state.composeDraft = undefined
      }
  }
}

function environmentOf(reply: RemoteSetupReply): EnvironmentReport {
  const { ok, system, tools = {}, service = {}, codex, tmux } = reply
  const { name = '', arch = '', user = '', python = '' } = system ?? {}
  return { ok, system: { name, arch, user, python }, tools, service, codex, tmux }
}
