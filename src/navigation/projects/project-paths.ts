/** A path as the host writes it: on a drive or a network share of Windows, with backslashes throughout. */
export function normalizeProjectPath(path?: string): string {
  const text = (path ?? '').trim()
  return /^([a-z]:[\\/]|\\\\)/i.test(text) ? text.replaceAll('/', '\\') : text
}

/** The folder that a new project will get; empty while its name or its parent is missing. */
export function projectDestination(parentPath: string, name: string): string {
  const parent = normalizeProjectPath(parentPath)
  if (!parent || !name.trim()) return ''
  return withoutEnd(parent) + (parent.includes('\\') ? '\\' : '/') + name.trim()
}

/** Whether a path is the Windows folder `root` or lies in it. */
export function liesWithin(path: string, root: string): boolean {
  const plain = (text: string) => withoutEnd(normalizeProjectPath(text)).toLowerCase()
  return plain(root) !== '' && `${plain(path)}\\`.startsWith(`${plain(root)}\\`)
}

const withoutEnd = (path: string) => path.replace(/[\\/]+$/, '')
