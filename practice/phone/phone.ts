import type { Link } from '../../desktop/page/link'
import { extended, type Operations } from '../../desktop/page/operations'
import { device } from './device'
import { downloads } from './downloads'
import type { PhoneFamily, PhoneMemory } from './family'
import { mcpOAuth } from './mcp-oauth'
import { notifications } from './notifications'
import { olderForms } from './older-forms'
import { sharedFiles } from './shared-files'
import { system } from './system'
import { updates } from './updates'

const families: PhoneFamily[] = [
  device,
  downloads,
  mcpOAuth,
  notifications,
  olderForms,
  sharedFiles,
  system,
  updates,
]

/** The desktop's operations as a phone has them, with made-up answers for what only a phone can do. It types into tmux. */
export function phoneOperations(link: Link, desktop: Operations, memory: PhoneMemory): Operations {
  const { quitDesktop: _quit, sshConnectTmux: _typed, ...calls } = desktop.calls
  const { openDesktopData: _open, ...direct } = desktop.direct
  const own = families.map(
    family => (link: Link, inherited: Operations) => family({ link, inherited, memory }),
  )
  return extended(link, { calls, direct }, own)
}
