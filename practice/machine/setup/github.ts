import type { SetupBody, SetupReply } from '../../../src/shell/bridge'
import { madeUpFingerprint } from '../seed'
import { check, type Run, unixTime } from './records'

type Reply = SetupReply<'github-status'>

const keyPath = '/home/deploy/.ssh/vantle_github_ed25519'

export async function githubStatus(run: Run): Promise<Reply> {
  await run.command('git config --global --list')
  return status(run)
}

export async function githubIdentity(
  run: Run,
  { name, email }: SetupBody<'github-identity'>,
): Promise<Reply> {
  check(name.trim(), 'Git 用户名无效')
  await run.command(`git config --global user.name '${name.trim()}'`)
  Object.assign(run.records.github, { name: name.trim(), email: email.trim() })
  return status(run)
}

export async function githubKeygen(run: Run): Promise<Reply> {
  const { github } = run.records
  if (!github.publicKey) await run.command(`ssh-keygen -t ed25519 -f ${keyPath}`, '', 700)
  github.publicKey ||= madeUpKey(String(Math.random()))
  return status(run)
}

export async function githubApply(run: Run, port: number): Promise<Reply> {
  check(run.records.github.publicKey, '请先生成 GitHub 专用密钥')
  await run.command('tee ~/.ssh/config')
  Object.assign(run.records.github, { configured: true, port })
  return status(run)
}

export async function githubTest(run: Run, port: number): Promise<Reply> {
  const { github } = run.records
  const { account, publicKey } = github
  check(publicKey, '请先生成 GitHub 专用密钥')
  const greeting = account
    ? `Hi ${account}! You've successfully authenticated.`
    : 'Permission denied (publickey).'
  await run.command(`ssh -T -p ${port} git@github.com`, greeting, 1_200)
  github.connection = { ok: !!account, account, port, checkedAt: unixTime() }
  if (account) return status(run)
  return { ...status(run), ok: false, error: 'GitHub 不认识这把密钥，请先把公钥添加到 GitHub 账号' }
}

/** Looks like a public key. It is none, so that nobody can add it to a real account. */
export function madeUpKey(text: string): string {
  return `ssh-ed25519 PRACTICE${madeUpFingerprint(text).slice('SHA256:'.length)} vantle-agent`
}

function status({ records }: Run): Reply {
  const { account: _, ...github } = records.github
  const fingerprint = github.publicKey && madeUpFingerprint(github.publicKey)
  const programs = { gitInstalled: true, sshInstalled: true, keygenInstalled: true }
  return { ok: true, github: { ...github, ...programs, fingerprint, keyPath } }
}
