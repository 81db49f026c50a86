import { listOf } from '../../shell/border'
import type { SshKeyAction, SshKeyBodies, SshKeyReply } from '../../shell/bridge'
import { nativeCall } from '../../shell/transport'
import { takeProfiles } from '../profiles'

export async function keyAction<Action extends SshKeyAction>(
  action: Action,
  body: SshKeyBodies[Action],
): Promise<SshKeyReply> {
  return taken(await nativeCall('sshKeys', action, JSON.stringify(body)))
}

/** The user picks the file. */
export async function importKey(name: string, passphrase: string): Promise<SshKeyReply> {
  return taken(await nativeCall('sshKeyImport', name, passphrase))
}

/** A server may log in with another key now. */
function taken(reply: SshKeyReply): SshKeyReply {
  if (reply.profiles) takeProfiles(reply.profiles)
  return { ...reply, keys: listOf(reply.keys) }
}
