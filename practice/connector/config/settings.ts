import { type Answers, sessionOf } from '../world'
import { codexModels } from '../worlds/models'
import { cancelSettings, saveSettings } from './held-settings'

export const settingsAnswers: Answers = {
  'POST /sessions/:sid/config': (world, { params, body }) =>
    saveSettings(world, sessionOf(world, params.sid), body),

  'GET /sessions/:sid/pending-config': (world, { params }) => ({
    pendingConfig: sessionOf(world, params.sid).state.pending_config ?? null,
  }),

  'DELETE /sessions/:sid/pending-config': (world, { params, query }) => {
    cancelSettings(world, sessionOf(world, params.sid), query.get('expected_revision'))
    return {}
  },

  'POST /sessions/:sid/models': () => ({
    data: codexModels,
    provider: 'practice',
    providerName: '练习供应商',
    sessionProvider: 'practice',
  }),
}
