import { Failure } from '../core/failure'
import { lastLine } from './host-setup'
import type { Ran } from './tmux-commands'

/** Lets a key log in as this user. It needs no SFTP, and the key gets a line of its own, once. */
export async function installKey(sh: (script: string) => Promise<Ran>, publicKey: string): Promise<void> {
  const { code, stderr } = await sh(`umask 077
    file="$HOME/.ssh/authorized_keys"
    [ -d "$HOME/.ssh" ] || mkdir "$HOME/.ssh" || exit
    grep -v '^[[:space:]]*#' "$file" 2>/dev/null | grep -qF '${publicKey}' && exit
    [ -z "$(tail -c 1 "$file" 2>/dev/null)" ] || echo >>"$file"
    echo '${publicKey} vantle-agent' >>"$file"\n`)
  if (code !== 0) throw new Failure(`公钥未能写入：${lastLine(stderr) || '请检查主目录的权限'}`, 'NotAllowed')
}
