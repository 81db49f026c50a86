/*
 * Makes up the permission, sandbox and diff reports of a project, and the transcript from before
 * its known conversation. Wealth picks the case: rich fills the lists, plain leaves them nearly
 * empty, and poor stands for a project under policy, with a locked sandbox, no diff and a very
 * long transcript. The diff is built from the bottom up: line markers give the counts of a file,
 * and the files give the totals.
 */
import type {
  NativeDiff,
  NativeDiffFile,
  PermissionsReport,
  SandboxReport,
} from '../../../../src/agent-config/reports/records'
import { manyNames, type Wealth } from './wealth'

export interface Reports {
  permissions: PermissionsReport
  sandbox: SandboxReport
  diff: NativeDiff
  /** What was said before the conversation that the app knows: only the export has it. */
  earlierTranscript: string
}

export function reports(wealth: Wealth, path: string): Reports {
  const chapter = (number: number) =>
    `> 校对第 ${number} 节。\n\n● 第 ${number} 节已校对：统一了术语和标点，补上了缺少的命令示例。\n\n`
  // The poor project gets 1,400 chapters, numbered from 1. For the others the array is empty and
  // joins to an empty transcript.
  const chapters = Array.from({ length: wealth === 'poor' ? 1_400 : 0 }, (_, index) => chapter(index + 1))
  return {
    permissions: permissions(wealth, path),
    sandbox: sandbox(wealth),
    diff: wealth === 'poor' ? { available: false } : diffOf(wealth === 'rich' ? changes() : []),
    earlierTranscript: chapters.join(''),
  }
}

function permissions(wealth: Wealth, path: string): PermissionsReport {
  const managed = {
    behavior: 'deny',
    source: 'policySettings',
    editability: 'readonly',
    rule: 'Read(./.env)',
  }
  // Plain and poor projects share the single managed rule and differ in managedOnly. The rich one
  // goes on to 54 rules: this one, three written out and 50 generated. Its own allow for
  // Read(./.env) is marked as not in effect because the managed deny names the same rule.
  if (wealth !== 'rich') return { originalCwd: path, managedOnly: wealth === 'poor', rules: [managed] }
  const kept = { editability: 'persistent' }
  return {
    originalCwd: path,
    managedOnly: false,
    errorCount: 1,
    directories: [
      { path: '/srv/data/incoming', source: 'projectSettings' },
      { path: '/tmp/import-runs', source: 'session' },
    ],
    rules: [
      managed,
      { ...kept, behavior: 'ask', source: 'userSettings', rule: 'Bash(git push:*)' },
      { ...kept, behavior: 'allow', source: 'localSettings', rule: 'Read(./.env)', notInEffect: true },
      { behavior: 'allow', source: 'session', editability: 'session', rule: 'Edit(docs/**)' },
      ...manyNames(50).map(name => ({
        ...kept,
        behavior: 'allow',
        source: 'projectSettings',
        rule: `Bash(make ${name}:*)`,
      })),
    ],
  }
}

function sandbox(wealth: Wealth): SandboxReport {
  // Poor is the contradictory case: the settings ask for the sandbox, yet it is disabled because a
  // program it depends on is missing.
  const poor = wealth === 'poor'
  const domains = manyNames(wealth === 'rich' ? 60 : 0).map(name => `${name}.example.net`)
  return {
    supported: true,
    enabled: !poor,
    enabled_in_settings: true,
    mode: poor ? 'disabled' : 'auto-allow',
    locked: poor,
    overrides_locked: poor,
    no_sandbox_allowed: !poor,
    unsandboxed_fallback: !poor,
    auto_allow_available: !poor,
    unavailable_reason: poor ? '缺少隔离所需的程序' : undefined,
    dependencies: { errors: { items: poor ? ['没有找到 bwrap'] : [] }, warnings: { items: [] } },
    excluded_commands: { items: ['docker'] },
    restrictions: {
      network_managed: poor,
      allow_all_unix_sockets: false,
      fs_deny_read: { items: ['~/.ssh', '/etc/shadow'] },
      fs_allow_write: { items: ['/tmp/import-runs'] },
      network_allowed_domains: { items: domains, truncated: domains.length > 0 },
    },
  }
}

/** The totals follow from the files. */
export function diffOf(files: NativeDiffFile[]): NativeDiff {
  // A file without a count adds 0. The rich list of 53 files comes to 48,422 added and 202 removed
  // lines, 48,210 of the added ones from the large CSV that has no hunks.
  const sum = (side: 'added' | 'removed') => files.reduce((total, file) => total + (file[side] ?? 0), 0)
  return {
    available: true,
    source: files.length ? { kind: 'branch', baseBranch: 'main' } : { kind: 'working-tree' },
    stats: { filesCount: files.length, linesAdded: sum('added'), linesRemoved: sum('removed') },
    files,
  }
}

export function changedFile(
  path: string,
  lines: string[],
  more: Partial<NativeDiffFile> = {},
): NativeDiffFile {
  // Counts go by the first character, so each line must carry its diff marker: plus, minus, or a
  // space for context.
  const added = lines.filter(line => line.startsWith('+')).length
  const removed = lines.filter(line => line.startsWith('-')).length
  // The old side lacks the added lines and the new side the removed ones. Three lines with one of
  // each give 2 old and 2 new.
  const hunk = { oldStart: 1, oldLines: lines.length - added, newStart: 1, newLines: lines.length - removed }
  return { path, status: 'modified', added, removed, hunks: [{ ...hunk, lines }], ...more }
}

function changes(): NativeDiffFile[] {
  // Codes run from 100 to 249 with three lines each, so this file has a hunk of 450 lines. Retry
  // is True for multiples of 3, such as 102.
  const codes = Array.from({ length: 150 }, (_, index) => 100 + index).flatMap(code => [
    ` # 第 ${code - 99} 项检查`,
    `-ERR_${code} = ${code}`,
    `+E${code} = ErrorCode(${code}, group="读取", retry=${code % 3 ? 'False' : 'True'}, doc="docs/errors.md#e${code}")`,
  ])
  const raising = [
    ' def run(rows):',
    '-    raise Exception("bad row")',
    '+    raise ImportFailure(E204, row)',
  ]
  return [
    changedFile('importer/errors.py', codes),
    changedFile('docs/errors.md', ['+| 错误码 | 含义 |', '+|---|---|', '+| E101 | 缺少列 |'], {
      status: 'added',
    }),
    changedFile('importer/csv_reader.py', raising, {
      status: 'renamed',
      previousPath: 'importer/read.py',
      newPath: 'importer/csv_reader.py',
    }),
    changedFile('importer/legacy.py', ['-def convert(row):', '-    return row'], { status: 'removed' }),
    { path: 'docs/flow.png', status: 'modified', added: 0, removed: 0, binary: true },
    { path: 'notes/todo.txt', status: 'added', added: 12, removed: 0, untracked: true },
    { path: 'fixtures/orders-2019.csv', status: 'modified', added: 48_210, removed: 3, skippedLarge: true },
    ...manyNames(46).map(name => changedFile(`importer/steps/${name.replace('-', '_')}.py`, raising)),
  ]
}
