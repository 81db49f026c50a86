import { icon } from '../shell/frame/icons'
import type { GroupMember } from './types'

/** The host stores these values, so they are no tokens. */
export const groupRoleColors = {
  '#5285df': '蓝色',
  '#bd70d5': '紫色',
  '#269b86': '青绿',
  '#d18a39': '琥珀',
  '#d36b84': '玫红',
  '#7082c4': '靛蓝',
  '#749d3e': '草绿',
  '#339dbb': '湖蓝',
}

/** The member's own colour, else one that its id gives: the same on every device. */
export function groupRoleColor({ id, color = '' }: Pick<GroupMember, 'id' | 'color'>): string {
  if (/^#[0-9a-f]{6}$/i.test(color)) return color
  const hash = [...id].reduce((sum, character) => (sum * 31 + character.charCodeAt(0)) % 2 ** 32, 0)
  return Object.keys(groupRoleColors)[hash % 8]!
}

export function agentGlyph(agent?: string) {
  return icon(agent === 'claude' ? 'agent-claude' : agent === 'codex' ? 'agent-codex' : 'sparkles')
}
