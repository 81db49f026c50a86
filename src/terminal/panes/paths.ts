export const join = (directory: string, name: string) => `${directory.replace(/\/$/, '')}/${name}`

/** SFTP has one word for the home folder, in which it begins. */
export const fromHome = (typed: string) => typed.replace(/^~(?=\/|$)/, '.')

/** A name for one entry of a folder, taken as it is typed. */
export function isEntryName(name: string): boolean {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
  return !['', '.', '..'].includes(name) && !/[\\/\x00-\x1f]/.test(name)
}

/**
 * What puts a path on a command line and runs nothing. A name such as "a;reboot" is quoted, except on Windows,
 * whose shells read quotes each in its own way.
 */
export function pastedPath(path: string, windows: boolean): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they would end the paste, or the line
  const plain = path.replace(/[\x00-\x1f\x7f]/g, '')
  const bare = windows || /^[\p{L}\p{N}_./+,@:%=-]*$/u.test(plain)
  return `\x1b[200~${bare ? plain : `'${plain.replaceAll("'", "'\\''")}'`}\x1b[201~`
}
