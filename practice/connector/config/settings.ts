/*
 * Answers the calls for a session's settings, its pending changes and the models it can use.
 * Saving and cancelling are left to the held settings, after a check here that the project permits
 * the wanted mode. Sessions of the Claude agent get a catalog built from their project, and others
 * get a fixed model list.
 */
import type { ClaudeModelCatalog, OutputStyleCatalog } from '../../../src/agent-config/session/records'
import { type Answers, type HostSession, Refusal, sessionOf } from '../world'
import type { ClaudeProject } from '../worlds/claude/project'
import { claudeModels, codexModels } from '../worlds/models'
import { claudeAnswers, claudeProjectOf } from './claude-calls'
import { cancelSettings, needsRestart, saveSettings } from './held-settings'

export const settingsAnswers: Answers = {
  'POST /sessions/:sid/config': (world, { params, body }) => {
    const session = sessionOf(world, params.sid)
    // noBypass holds the reason as text and so serves as both the condition and the message of the
    // refusal. The project is looked up only when the bypass mode is asked for, so other changes
    // do not depend on it.
    const forbidden = body.permission_mode === 'bypassPermissions' && claudeProjectOf(world, session).noBypass
    if (forbidden) throw new Refusal(403, forbidden)
    return saveSettings(world, session, body)
  },

  'GET /sessions/:sid/pending-config': (world, { params }) => ({
    pendingConfig: sessionOf(world, params.sid).state.pending_config ?? null,
  }),

  'DELETE /sessions/:sid/pending-config': (world, { params, query }) => {
    cancelSettings(world, sessionOf(world, params.sid), query.get('expected_revision'))
    return {}
  },

  'POST /sessions/:sid/models': (world, { params }) => {
    const session = sessionOf(world, params.sid)
    // The Claude project is looked up only after the agent is known; the reply for other agents
    // needs none.
    if (session.state.agent === 'claude') return claudeCatalog(session, claudeProjectOf(world, session))
    return {
      data: codexModels,
      provider: 'practice',
      providerName: '练习供应商',
      sessionProvider: 'practice',
    }
  },

  ...claudeAnswers({ 'native-output-styles': ({ session, project }) => outputStyles(session, project) }),
}

function claudeCatalog(session: HostSession, project: ClaudeProject): ClaudeModelCatalog {
  // A project that gives a reason against bypassing loses that mode from the list, and the same
  // reason is sent along in permissionModeReasons. The refusal on saving is still needed, as a
  // caller can send a mode that was not offered.
  const bypass = project.noBypass ? [] : ['bypassPermissions']
  return {
    source: 'native',
    defaultModel: 'cedar-4',
    data: claudeModels,
    autoPermission: { status: session.state.claude_permission_mode === 'auto' ? 'accepted' : 'unverified' },
    promptSuggestions: { reloadRequired: needsRestart(session) },
    outputStyles: outputStyles(session, project),
    permissionModes: ['default', 'acceptEdits', 'dontAsk', 'auto', ...bypass],
    permissionModeReasons: { bypassPermissions: project.noBypass },
  }
}

function outputStyles({ state }: HostSession, project: ClaudeProject): OutputStyleCatalog {
  // A session that has chosen no style reports "default", and both the catalog and the separate
  // styles call get it from here.
  return { current: state.output_style ?? 'default', available: project.outputStyles }
}
