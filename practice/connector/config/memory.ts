/*
 * Serves a project's memory files and its two memory switches from state held in memory. Files are
 * found by id and guarded by a revision number, whereas a switch is guarded by the value that the
 * caller believes it has. The catalog lists what there is without any text; reading a file brings
 * its content together with the revision that saving it requires.
 */
import type { MemoryCatalog } from '../../../src/agent-config/instructions/records'
import { Refusal } from '../world'
import type { Memory, MemoryFile } from '../worlds/claude/instructions'
import { type ClaudeCall, checkRevision, claudeAnswers } from './claude-calls'

export const memoryAnswers = claudeAnswers({
  'native-memory': ({ project }) => catalog(project.memory),

  'memory-read': call => {
    const file = memoryFile(call)
    const name = file.path.split('/').at(-1)
    return {
      ...facts(call, file),
      kind: 'text',
      name,
      content: file.content ?? '',
      editable: true,
      truncated: false,
    }
  },

  'memory-save': call => {
    const file = memoryFile(call)
    checkRevision(file.revision, call.body.revision, '文件', '请复制你的改动后重新打开')
    // Writing into the found object changes the project itself. A file that could only be created
    // has content from here on and so counts as existing.
    Object.assign(file, { content: call.body.content, revision: file.revision + 1 })
    return { ...facts(call, file), reloadRequired: true }
  },

  'memory-setting': ({ project: { memory }, body }) => {
    const key: keyof Memory['settings'] = body.key
    if (memory.fixed) throw new Refusal(403, '管理策略不允许修改这个开关')
    // A caller that saw true sends true as expected; if the switch has become false meanwhile, it
    // is refused rather than overwritten.
    if (memory.settings[key] !== body.expected) throw new Refusal(409, '这个开关已在别处改动，请刷新后重试')
    memory.settings[key] = body.enabled
    return { memory: catalog(memory), applied: true }
  },
})

function memoryFile({ project, body }: ClaudeCall): MemoryFile {
  const file = project.memory.files.find(({ id }) => id === body.id)
  // Undefined content means that the file does not exist yet. It can still be opened, as empty
  // text, if it may be created. An empty string is an existing, empty file.
  if (!file || (file.content === undefined && !file.creatable)) throw new Refusal(404, '没有这个记忆文件')
  return file
}

function facts({ world }: ClaudeCall, { path, content = '', revision }: MemoryFile) {
  // Counts UTF-8 bytes, not characters: "记忆" has 2 characters and a size of 6.
  const size = new TextEncoder().encode(content).length
  // The time is that of the reply, in whole seconds, and not a stored time of the last change.
  return { path, size, modified: Math.floor(world.now() / 1_000), revision: String(revision) }
}

function catalog({ files, folder, settings, fixed }: Memory): MemoryCatalog {
  // Splits the one file list by tab, and replaces the content with a mere sign of whether the file
  // exists.
  const rows = (wanted: MemoryFile['tab']) =>
    files
      .filter(({ tab }) => tab === wanted)
      .map(({ tab, content, revision, ...entry }) => ({ ...entry, exists: content !== undefined }))
  // A fixed policy locks both switches and hides the folder. The dream switch is shown only while
  // automatic memory is on.
  return {
    auto_memory: {
      enabled: settings.autoMemoryEnabled,
      toggleable: !fixed,
      status: fixed ? '已由管理策略关闭' : undefined,
    },
    auto_dream: {
      shown: settings.autoMemoryEnabled,
      enabled: settings.autoDreamEnabled,
      toggleable: !fixed,
      status: settings.autoDreamEnabled ? '已开启' : '未开启',
      detail: '空闲时合并重复的记忆，删去过时的。',
    },
    files: rows('files'),
    memories: rows('memories'),
    folders: fixed ? [] : [{ label: '项目记忆', kind: 'project', path: folder }],
    truncated: false,
  }
}
