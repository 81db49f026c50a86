// What is typed into a shell to get into tmux. A name stands there in single quotes, which the rule keeps whole.

export const isTmuxName = (name: string) => /^[\p{L}\p{N}_-]{1,64}$/u.test(name)
const isTmuxId = (name: string) => /^\$\d+$/.test(name)

/** The target of a session that has this name or id. A bare "new" would ask for a fresh one. */
export const existingTarget = (name: string) => (name === 'new' ? 'named:new' : name)

/** The name or id that a target means: "new", "named:<name>", a name, or "$" and digits. */
export function resolveTarget(target: string, freshId: () => string): string {
  if (target === 'new') return `vantle-ssh-${freshId().replaceAll('-', '')}`
  return target.replace(/^named:/, '')
}

/** An id is only attached to; a name is created where it is missing. "=" asks for the whole name. */
export function attachCommand(name: string): string {
  if (isTmuxId(name)) return `tmux set-option -t '${name}' mouse on && tmux attach-session -t '${name}'\n`
  if (!isTmuxName(name)) throw new Error('tmux 目标无效')
  return (
    'if command -v tmux >/dev/null 2>&1; then ' +
    `tmux has-session -t '=${name}' 2>/dev/null || tmux new-session -d -s '${name}'; ` +
    `tmux set-option -t '${name}' mouse on; tmux attach-session -t '=${name}'; ` +
    "else printf '\\r\\n[tmux 未安装，请在服务器环境页安装]\\r\\n'; fi\n"
  )
}

/** Into the tmux session that the host has named for a session's agent, if it is that session's. */
export function workViewCommand(sid: string, name: unknown): string {
  if (name !== `vantle-ui-${sid}` || !/^[0-9a-f]{32}$/.test(sid)) throw new Error('会话终端目标无效')
  return `tmux set-option -t '${name}' mouse on && tmux attach-session -t '=${name}'\n`
}
