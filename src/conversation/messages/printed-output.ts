// biome-ignore-all lint/suspicious/noControlCharactersInRegex: a terminal is told by them

const terminalCodes = /\x1b(?:\[[0-?]*[ -/]*(?:[@-~]|$)|\][^\x07\x1b\n]*(?:\x07|\x1b\\|\x1b?$)|[ -/]*[0-~]?)/g

/**
 * What a terminal leaves of it, without codes. Whoever begins a line again replaces all of it, also by a shorter one.
 * Moves to lines above are left out: how far they lead depends on the terminal's width, and they might cost a line.
 */
export function asPrinted(output = ''): string {
  return output
    .replace(/\x1b\[[01]?G/g, '\r') // another way to the line's beginning
    .replace(/(^|\n)[^\n]*\r\x1b\[[02]?K/g, '$1') // emptied
    .replace(terminalCodes, '')
    .replace(/(^|\n)[^\n]*\r(?=[^\r\n])/g, '$1') // begun again
}
