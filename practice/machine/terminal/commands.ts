/*
 * Turns a typed line into the lines to print. The line is split into words, the command reads the
 * disk as it is at that moment, and control characters are removed from the result. The one state
 * is `folder`, which `cd` sets and which the prompt and relative paths use. A failing command
 * doesn't reject: its error becomes a printed line.
 */
import { type Disk, normalPath } from '../../connector/disk/disk'
import { printable } from './keys'

const home = '/home/deploy'
const longestSequence = 20_000
const help = [
  '这是模拟的 shell，不会执行任何真实命令。它认识：',
  'help、ls、cd、cat、seq、clear、exit',
  'tmux 会话请从“连接 SSH”里的“tmux 连接”进入。',
]

export interface Commands {
  prompt(): string
  /** The lines that a command prints. */
  run(line: string): Promise<string[]>
}

/** The few commands of a made-up shell, over the machine's one tree of files. */
export function commandsOn(disk: () => Disk, host: string): Commands {
  let folder = home
  const pathOf = (word: string) =>
    normalPath(
      word.startsWith('/') ? word : word.startsWith('~') ? home + word.slice(1) : `${folder}/${word}`,
    )

  async function run([command, ...words]: string[]): Promise<string[]> {
    // Options are dropped, so `ls -la src` lists `src`.
    const [first, second] = words.filter(word => !word.startsWith('-'))
    switch (command) {
      case undefined:
        return []
      case 'help':
        return help
      case 'ls':
        return disk()
          .list(pathOf(first ?? '.'))
          .map(([name, { kind }]) => name + (kind === 'directory' ? '/' : kind === 'link' ? '@' : ''))
      case 'cd':
        disk().list(pathOf(first ?? '~')) // refuses what is no folder, or a forbidden one
        folder = pathOf(first ?? '~')
        return []
      case 'cat':
        return new TextDecoder()
          .decode(await disk().read(pathOf(first ?? '')))
          .trimEnd()
          .split('\n')
      case 'seq': {
        // `seq 3` counts from 1 to 3, and `seq 3 5` gives 5 - 3 + 1 = 3 numbers. A backward range
        // or a word that is no number prints nothing.
        const [from, to] = second ? [Number(first), Number(second)] : [1, Number(first)]
        return Array.from({ length: Math.min(to - from + 1, longestSequence) }, (_, at) => String(from + at))
      }
      default:
        throw new Error('练习终端没有这个命令，输入 help 查看可用的命令')
    }
  }

  return {
    prompt: () => `deploy@${host}:${folder.replace(home, '~')}$ `,
    run(line) {
      const words = wordsOf(line)
      return run(words).then(
        lines => lines.map(printable),
        error => [`${words[0]}: ${error.message}`],
      )
    },
  }
}

/** Blanks part the words, except in quotes or after a backslash. */
function wordsOf(line: string): string[] {
  // Quoted and escaped pieces that touch form one word: `'a b'\ c` matches as a whole and becomes
  // "a b c".
  const words = line.match(/(?:'[^']*'|"[^"]*"|\\.|[^\s'"\\])+/g) ?? []
  return words.map(word => word.replace(/'([^']*)'|"([^"]*)"|\\(.)/g, '$1$2$3'))
}
