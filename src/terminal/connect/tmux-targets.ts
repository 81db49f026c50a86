// How a session of tmux is named, and the command that leads into it. Ids are never kept: when tmux
// restarts, it gives them to other sessions.

/** For a new session. One that is there may have any name. */
export const isTmuxName = (name: string) => /^[\p{L}\p{N}_-]{1,64}$/u.test(name)

/** The target of a session that has this name. A bare "new" would ask for a fresh one. */
export const existingTarget = (name: string) => (name === 'new' ? 'named:new' : name)

/** The name that a target means: "new", "named:<name>" or a name. */
export function resolveTarget(target: string, freshId: () => string): string {
  if (target === 'new') return `vantle-ssh-${freshId().replaceAll('-', '')}`
  return target.replace(/^named:/, '')
}

const notInstalled = 'tmux 未安装，请在服务器环境页安装'

/**
 * `sh` does it, since fish and tcsh speak languages of their own. The session is called by its id: tmux may take a
 * name for the beginning of another, and knows no "=" against that before 2.1. `settings` are for `sh`, without a single
 * quote. `client` names the client of a tmux that is open already.
 */
export function attachCommand(name: string, { create = false, settings = '', client = '' } = {}): string {
  const first = [
    '[ "$TMUX" ] || printf "\\033[H\\033[J"', // of all this, nothing is left to be seen after tmux
    `command -v tmux >/dev/null || { printf "\\r\\n[%b]\\r\\n" "${asciiOf(notInstalled)}"; exit; }`,
  ]
  const steps = [
    ...(settings ? [settings] : []),
    ...(create ? first : []),
    'n=$(printf %b "$1")',
    'f() { tmux -u list-sessions -F "#{session_id} #{session_name}" 2>/dev/null | ' +
      'while read -r i s; do [ "$s" = "$n" ] && echo "$i"; done; }',
    't=$(f)',
    create
      ? '[ "$t" ] || { tmux -u new-session -d -s "$n"; t=$(f); }'
      : '[ "$t" ] || tmux has-session -t "=$n"', // says that it is gone
    '[ "$t" ] || exit',
    'tmux set-option -t "$t" mouse on 2>/dev/null',
    `[ "$TMUX" ] && exec tmux switch-client ${client} -t "$t"`, // a start file has opened it
    'exec tmux -u attach-session -t "$t"',
  ]
  return `sh -c '${steps.join('; ')}' sh '${asciiOf(name)}'`
}

/** For `printf %b`. Without a locale, a shell's editor takes typed Chinese for commands. And no quote may end the word. */
export function asciiOf(text: string): string {
  const octal = (byte: number) => `\\0${byte.toString(8).padStart(3, '0')}`
  return text.replace(/[^\w-]+/g, others => [...new TextEncoder().encode(others)].map(octal).join(''))
}

/** The tmux session that the host has named for a session's agent, if it is that session's. */
export function workViewTarget(sid: string, name: unknown): string {
  if (name !== `vantle-ui-${sid}` || !/^[0-9a-f]{32}$/.test(sid)) throw new Error('会话终端目标无效')
  return name
}
