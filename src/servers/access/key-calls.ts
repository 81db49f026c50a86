import { listOf } from '../../shell/border'
import type { SshKeyAction, SshKeyBodies, SshKeyReply } from '../../shell/bridge'
import { isCancelled } from '../../shell/errors'
import { nativeCall } from '../../shell/transport'
import { takeProfiles } from '../profiles'

export async function keyAction<Action extends SshKeyAction>(
  action: Action,
  body: SshKeyBodies[Action],
): Promise<SshKeyReply> {
  return taken(await nativeCall('sshKeys', action, JSON.stringify(body)))
}

/** The user picks the file. Nothing comes back if they pick none. */
export async function importKey(name: string, passphrase: string): Promise<SshKeyReply | undefined> {
  try {
    return taken(await nativeCall('sshKeyImport', name, passphrase))
  } catch (error) {
    if (isCancelled(error)) return undefined
    throw error
  }
}

/** A server may log in with another key now. */
function taken(reply: SshKeyReply): SshKeyReply {
  if (reply.profiles) takeProfiles(reply.profiles)
  return { ...reply, keys: listOf(reply.keys) }
}
