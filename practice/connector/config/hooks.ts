/*
 * Lists, reads and edits the hooks of a project. The catalog shows every hook, but only those from
 * the three settings sources can be read singly or edited. Header values stay on this side:
 * hook-read blanks them, and edited takes a blank to mean that the stored value is kept, so these
 * two must change together.
 */
import type {
  HookDefinition,
  NativeHook,
  NativeHookCatalog,
} from '../../../src/agent-config/instructions/records'
import { Refusal } from '../world'
import { type Hook, type Hooks, hookEvents } from '../worlds/claude/instructions'
import { type ClaudeCall, claudeAnswers, jsonObject } from './claude-calls'

const sources = ['userSettings', 'projectSettings', 'localSettings']

export const hookAnswers = claudeAnswers({
  'native-hooks': ({ project }) => catalog(project.hooks),

  'hook-read': (call): HookDefinition => {
    const { config, ...hook } = storedHook(call)
    if (!config.headers) return { ...hook, config }
    const headers = Object.fromEntries(Object.keys(config.headers).map(name => [name, '']))
    return { ...hook, config: { ...config, headers }, headersRedacted: true }
  },

  'hook-edit': call => {
    const { hooks } = call.project
    if (hooks.policy.managedOnly) throw new Refusal(403, '管理策略不允许修改 Hook')
    // Any `op` other than 'add' and 'remove' counts as an edit.
    if (call.body.op === 'add') hooks.list.unshift(edited(call))
    else {
      const old = storedHook(call)
      // The arguments are evaluated before splice acts, so if edited refuses the input the old
      // hook stays in the list. A replacement keeps its place.
      hooks.list.splice(hooks.list.indexOf(old), 1, ...(call.body.op === 'remove' ? [] : [edited(call, old)]))
    }
    return { catalog: catalog(hooks), catalogConfirmed: true }
  },
})

function storedHook({ project, body }: ClaudeCall): Hook {
  // A hook from another source, such as a plugin, is treated as not found.
  const hook = project.hooks.list.find(({ id, source }) => id === body.id && sources.includes(source))
  if (!hook) throw new Refusal(409, '这个 Hook 已在别处改动，请刷新后重试')
  return hook
}

/** Each version of a hook has an id of its own, so that an edit of an older one is refused. */
function edited({ world, body }: ClaudeCall, old?: Hook): Hook {
  const { source, event, matcher = '' } = body
  // The copy lets the headers be replaced below without changing the request body.
  const config: Hook['config'] = { ...jsonObject(body.config, 'Hook ') }
  if (!sources.includes(source) || !hookEvents.some(({ name }) => name === event))
    throw new Refusal(400, '没有这个来源或事件')
  if (!contentOf(config)) throw new Refusal(400, 'Hook 需要 command、url 或 prompt')
  const kept = old?.config.headers
  if (kept) {
    // With A=1 and B=2 stored, sending A blank and C=x gives A=1 and C=x, and B is dropped.
    // Sending no headers at all keeps both.
    const headers = Object.entries(config.headers ?? kept)
    config.headers = Object.fromEntries(headers.map(([name, value]) => [name, value || (kept[name] ?? '')]))
  }
  return { id: world.id('hook'), source, event, matcher, config }
}

/**
 * An empty command still hides a url, because ?? passes over only null and undefined.
 */
const contentOf = ({ command, url, prompt }: Hook['config']) => String(command ?? url ?? prompt ?? '')

function catalog({ list, policy, policyHookCount }: Hooks): NativeHookCatalog {
  // `config` is taken out of the spread, so the headers do not reach the catalog.
  const row = ({ config, ...hook }: Hook): NativeHook => ({
    ...hook,
    sourceLabel: hook.pluginName && '插件',
    editable: sources.includes(hook.source),
    disabled: policy.managedOnly,
    type: config.type,
    displayText: contentOf(config),
    contentLabel: config.url ? '请求地址' : config.prompt ? '提示词' : '命令',
    commandText: contentOf(config),
    condition: config.if as string | undefined,
    timeout: config.timeout as number | undefined,
    runsOnce: config.once === true,
    runsInBackground: config.async === true,
  })
  return { hooks: list.map(row), events: hookEvents, policy, policyHookCount, truncated: false }
}
