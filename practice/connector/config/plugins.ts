/*
 * Answers the plugin calls of a session: listing, switching, installing, updating, removing and
 * configuring. An offer is what a marketplace has, and an installation ties one offer to a scope,
 * so the same offer can be installed several times and the scopes then decide which switch counts.
 * Installing and updating pass through withConsent, which replies with a command to confirm until
 * none is left and only then makes the change. Options belong to the offer and have a revision of
 * their own, shared by the whole project.
 */
import type {
  NativePlugin,
  PluginConfigForm,
  PluginLifecycleResult,
} from '../../../src/agent-config/plugins/records'
import { Refusal } from '../world'
import type { Installation, Offer, Plugins } from '../worlds/claude/plugins'
import { type ClaudeCall, checkRevision, claudeAnswers } from './claude-calls'

export const pluginAnswers = claudeAnswers({
  'native-plugins': ({ project }) => catalog(project.plugins),

  'plugin-toggle': call => {
    const { plugins } = call.project
    const plugin = editable(call)
    // Setting the switch to what it already is changes nothing: no revision moves and no reload is
    // held.
    const saved = plugin.enabled !== call.body.enabled
    if (saved) Object.assign(plugin, { enabled: call.body.enabled, revision: plugin.revision + 1 })
    if (saved) noteNewTools(call, plugin.offer)
    // Tells whether the switch took effect for the agent. Turning a plugin on in the user scope
    // while a local installation has it off gives false here, because the local one still decides.
    const scopeConfirmed = isEnabled(plugins, plugin.offer) === plugin.enabled
    return { saved, scopeConfirmed, refreshFailed: false, catalog: catalog(plugins) }
  },

  'plugin-details': call => {
    const { offer, version } = installation(call)
    const lines = [
      `${offer.name} ${version}`,
      offer.description,
      '',
      `命令      /${offer.name}`,
      `MCP 服务  ${offer.mcpServers?.join('、') ?? '无'}`,
      `预计用量  每轮约 ${offer.description.length * 12} token`,
    ]
    return { text: lines.join('\n'), truncated: false }
  },

  'plugin-available': ({ project: { plugins } }) => ({
    plugins: plugins.offers
      .filter(offer => !plugins.installed.some(plugin => plugin.offer === offer))
      .map(offer => {
        // Offers installed in some scope have been filtered out by now. The fixed revision "1"
        // matches the 1 that plugin-install checks against.
        const { name, marketplace, version, description } = offer
        return { key: offerKey(offer), revision: '1', name, marketplace, version, description }
      }),
    truncated: false,
  }),

  'plugin-install': (call): PluginLifecycleResult => {
    const { plugins } = call.project
    const { key, revision, scope } = call.body
    const offer = plugins.offers.find(offer => offerKey(offer) === key)
    if (!offer) throw new Refusal(404, '市场里已没有这个插件，请刷新后重试')
    checkRevision(1, revision, '插件')
    if (!scopes.includes(scope)) throw new Refusal(400, '没有这个安装来源')
    // Only the same scope is a duplicate; the offer may be installed again in another one.
    if (plugins.installed.some(plugin => plugin.offer === offer && plugin.scope === scope))
      throw new Refusal(409, '这个来源已经安装了此插件')
    // The caller repeats the whole request with each consent token, so the checks above run anew
    // each round, while the installation is added only in the last.
    return withConsent(call, 'install', offer, () => {
      plugins.installed.unshift({ offer, scope, version: offer.version, enabled: true, revision: 1 })
      noteNewTools(call, offer)
      return { saved: true, restartRequired: false, catalogConfirmed: true }
    })
  },

  'plugin-update': (call): PluginLifecycleResult => {
    const plugin = editable(call)
    // An up-to-date plugin is answered before any consent is asked for.
    if (plugin.version === plugin.offer.version) return { saved: false }
    return withConsent(call, 'update', plugin.offer, () => {
      plugin.version = plugin.offer.version
      return { saved: true, restartRequired: true, catalogConfirmed: true }
    })
  },

  'plugin-uninstall': (call): PluginLifecycleResult => {
    const { plugins } = call.project
    const plugin = editable(call)
    // Removing hands out no consent token, so one that comes with the request cannot belong to it.
    if (call.body.confirmation) throw new Refusal(409, staleConsent)
    plugins.installed = plugins.installed.filter(other => other !== plugin)
    // The inputs are stored on the offer, not on the installation. Kept ones are therefore there
    // again when the plugin is installed later.
    if (!call.body.keepData) for (const option of plugin.offer.options ?? []) option.input = ''
    return { saved: true, restartRequired: false, catalogConfirmed: true }
  },

  'plugin-config': call => optionsForm(call.project.plugins, installation(call).offer),

  'plugin-config-save': call => {
    const { plugins } = call.project
    const { offer } = installation(call)
    checkRevision(plugins.optionsRevision, call.body.configRevision, '插件配置')
    // All values are checked before the first is written, so one refused field leaves every option
    // as it was.
    const changes = Object.entries<string>(call.body.values).flatMap(([name, input]) => {
      const option = offer.options?.find(option => option.name === name && option.editable !== false)
      if (!option) throw new Refusal(400, `不能修改配置项 ${name}`)
      if (option.sensitive && !input) return [] // an empty field keeps the secret
      // An empty sensitive field has already returned above, so this refuses empty values of the
      // other required options only.
      if (option.required && !input) throw new Refusal(400, `${option.label}不能为空`)
      return input === option.input ? [] : [{ option, input }]
    })
    for (const { option, input } of changes) option.input = input
    // Sending back unchanged values keeps the revision, and other open forms stay valid.
    if (changes.length) plugins.optionsRevision++
    return { saved: changes.length > 0, refreshFailed: false, config: optionsForm(plugins, offer) }
  },
})

/** A plugin that brings MCP servers changes the agent's tools: the next reload is held. */
function noteNewTools({ session }: ClaudeCall, offer: Offer): void {
  if (offer.mcpServers) session.runtime.reloaded = false
}

/** The nearer scope decides. */
const scopes = ['local', 'project', 'user']
const staleConsent = '这次同意已经失效，请重新确认命令'

const offerKey = ({ name, marketplace }: Offer) => `${name}@${marketplace}`
/**
 * Gives for example "lint@tools:project". The scope is part of the key because one offer can have
 * a row for each scope.
 */
const keyOf = ({ offer, scope }: Installation) => `${offerKey(offer)}:${scope}`

function isEnabled({ installed }: Plugins, offer: Offer): boolean {
  // Local ranks 0 and user 2, so the local installation decides. A scope outside the list ranks -1
  // and comes before them all, which lets an installation that cannot be edited here overrule the
  // user's own. Sorting works on the filtered copy and leaves the installed order alone.
  const rank = ({ scope }: Installation) => scopes.indexOf(scope)
  const all = installed.filter(plugin => plugin.offer === offer)
  return all.sort((one, other) => rank(one) - rank(other))[0]?.enabled ?? false
}

function catalog(plugins: Plugins) {
  // enabled is the result over all scopes, the same in each row of an offer; scopeEnabled is the
  // switch of this row alone.
  const row = (plugin: Installation): NativePlugin => ({
    key: keyOf(plugin),
    revision: String(plugin.revision),
    name: plugin.offer.name,
    version: plugin.version,
    scope: plugin.scope,
    enabled: isEnabled(plugins, plugin.offer),
    scopeEnabled: plugin.enabled,
    editable: scopes.includes(plugin.scope),
  })
  return { plugins: plugins.installed.map(row), truncated: false }
}

function installation({ project, body }: ClaudeCall): Installation {
  const plugin = project.plugins.installed.find(plugin => keyOf(plugin) === body.key)
  if (!plugin) throw new Refusal(404, '这个插件已不在此来源中，请刷新后重试')
  // Every call that names an installation passes here, so even reading details or options needs
  // the current revision.
  checkRevision(plugin.revision, body.revision, '插件')
  return plugin
}

function editable(call: ClaudeCall): Installation {
  const plugin = installation(call)
  if (!scopes.includes(plugin.scope)) throw new Refusal(403, '这个插件由管理员下发，不能修改')
  return plugin
}

/** Asks for each of the plugin's commands in turn. A token serves once, and only the request that it was given for. */
function withConsent(
  { world, project, body }: ClaudeCall,
  operation: string,
  { name, commands = [] }: Offer,
  run: () => PluginLifecycleResult,
): PluginLifecycleResult {
  const { consents } = project.plugins
  // Ties a token to the operation, the key and the scope, so consent to an install cannot be spent
  // on an update.
  const request = [operation, body.key, body.scope].join(' ')
  const given = consents.get(body.confirmation)
  // The token is deleted before it is compared: one sent with the wrong request is used up too,
  // and asking starts over.
  consents.delete(body.confirmation)
  if (body.confirmation && given?.request !== request) throw new Refusal(409, staleConsent)
  // With two commands, the first request has no token and gets command 0, the second gets command
  // 1, and the third reaches step 2, finds no command and runs. A plugin without commands runs at
  // once.
  const step = given ? given.step + 1 : 0
  const command = commands[step]
  if (!command) return run()
  const token = world.id('consent')
  consents.set(token, { request, step })
  const archive = { mode: '下载并解压', archiveUrl: `https://plugins.example.net/${name}/latest.tar.gz` }
  // Where the archive comes from is told only with the first command.
  return { confirmation: { token, command, ...(step === 0 && archive) } }
}

function optionsForm({ optionsRevision }: Plugins, { name, options = [] }: Offer): PluginConfigForm {
  // The spread comes after editable, so an option can lock itself, and before input, so the stored
  // text of a sensitive option is blanked. configured still tells that there is one.
  const fields = options.map(option => ({
    editable: true,
    ...option,
    configured: Boolean(option.input),
    input: option.sensitive ? '' : option.input,
  }))
  return { label: name, revision: String(optionsRevision), fields, truncated: false }
}
