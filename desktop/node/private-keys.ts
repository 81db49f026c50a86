/*
 * Makes RSA key pairs, and reads private key text into its public half; one SSH blob gives both
 * the fingerprint and the `publicKey` line.
 */
import { createHash } from 'node:crypto'
import ssh2 from 'ssh2'
import { Failure } from '../core/failure'
import type { PublicKey } from '../core/platform'

/** As OpenSSH shows it. */
export function fingerprintOf(publicKey: Buffer): string {
  // A SHA-256 digest is 32 bytes, so 44 Base64 characters with one `=`; 43 remain.
  return `SHA256:${createHash('sha256').update(publicKey).digest('base64').replace(/=+$/, '')}`
}

export function makeKey(passphrase: string): Promise<string> {
  // An empty passphrase adds no cipher, and the private key comes out unencrypted.
  const locked = passphrase ? { passphrase, cipher: 'aes256-ctr', rounds: 16 } : {}
  return new Promise((resolve, reject) =>
    ssh2.utils.generateKeyPair('rsa', { bits: 3_072, ...locked }, (error, pair) =>
      error ? reject(error) : resolve(pair.private),
    ),
  )
}

export function unreadableKey(privateKey: string): Failure {
  // `BEGIN RSA PRIVATE KEY` and `BEGIN OPENSSH PRIVATE KEY` don't match, and get the general
  // message.
  const isPkcs8 = /^-+BEGIN (ENCRYPTED )?PRIVATE KEY-/m.test(privateKey)
  const advice = '不支持 PKCS#8 格式的私钥，请用 ssh-keygen -p -f 私钥文件 转成 OpenSSH 格式'
  return new Failure(isPkcs8 ? advice : '无法读取私钥，请核对私钥和口令', 'credentials')
}

export function readKey(privateKey: string, passphrase: string): PublicKey {
  const key = ssh2.utils.parseKey(privateKey, passphrase || undefined)
  // `parseKey` returns its error instead of throwing it, and also accepts public keys, which are
  // refused here.
  if (key instanceof Error || !key?.isPrivateKey()) throw unreadableKey(privateKey)
  const blob = key.getPublicSSH()
  return {
    type: key.type,
    fingerprint: fingerprintOf(blob),
    publicKey: `${key.type} ${blob.toString('base64')}`,
  }
}
