/*
 * Puts the host setup through its operations against a scratch host whose programs are mostly
 * small shell scripts. A test arranges the host with `write` and `standIn`, sends an operation
 * through `host.setup`, then checks the reply, the files in the home folder and the commands
 * recorded by `host.calls`. Scripts are often replaced midway, so the order within a test matters:
 * a later call meets the host that the earlier ones left. The last two tests call `runHostSetup`
 * directly and pass it an `exec` themselves.
 */
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  lstatSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { strToU8, zipSync } from 'fflate'
import { expect, onTestFinished, test } from 'vitest'
import { findPython } from '../../scripts/programs'
import { type Exec, readConnectorPackage, runHostSetup } from './host-setup'
import { scratchHost } from './scratch-host'

async function connector(token: string): Promise<number> {
  const server = createServer((request, response) => {
    // `/health` answers anyone and all other paths want the token, so a caller can tell a
    // connector that runs from one that takes its token. The body is the same either way: only the
    // status differs.
    const allowed = request.url === '/health' || request.headers.authorization === `Bearer ${token}`
    response.writeHead(allowed ? 200 : 401).end(JSON.stringify({ ok: true, version: '1.4.0' }))
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  return (server.address() as AddressInfo).port
}

const tokenFile = '.local/share/vantle-agent/data/access-token'

test('detect finds the tools where the login shell would, and its logs are short and hold no token', async () => {
  const host = scratchHost()
  host.write(tokenFile, 'very-secret\n')
  host.write('json.py', 'raise SystemExit("a file of the user, and no module")')
  const nvm = join(host.folder, 'nvm')
  // The greeting comes before the lines that count and must be skipped. Python is moved out of
  // `bin` below, so only this answer leads to it and to `node`.
  host.standIn('login', `echo 'Last login: today'; echo PATH=${nvm}; echo ${nvm}/python3`)
  host.standIn('node', 'echo v22.1.0', nvm)
  renameSync(join(host.bin, 'python3'), join(nvm, 'python3'))
  host.standIn('codex', 'echo codex-cli 0.30.1 very-secret', join(host.home, '.local/bin'))
  // Each of these characters takes three bytes in UTF-8, so the output has about 150,000, far
  // above the 65,536 allowed below. Its last words must survive, so the cut falls at the
  // beginning. The exit code of 1 makes the version unknown but leaves the tool installed.
  host.standIn('claude', `cat '${host.write('long', '长'.repeat(50_000))}'; echo last words; exit 1`)
  host.standIn('tmux', 'cat; echo tmux 3.4')

  const report = await host.setup('detect', { _agentPort: await connector('very-secret') })

  expect(report).toMatchObject({
    ok: true,
    tools: {
      python: { installed: true },
      node: { installed: true, version: '22.1.0' },
      codex: { version: '0.30.1' },
      tmux: { version: '3.4' },
      claude: { installed: true, version: '版本检测失败' },
      docker: { installed: false, daemon: false, access: 'unavailable' },
    },
    service: { installed: true, online: true, version: '1.4.0' },
  })
  const long = report.logs!.find(log => log.exitCode === 1)!.output
  expect(Buffer.byteLength(long)).toBeLessThanOrEqual(64 * 1024)
  expect(long).toMatch(/last words$/)
  expect(JSON.stringify(report)).not.toContain('very-secret')
})

test.runIf(process.platform === 'linux')(
  'an agent that the login shell begins ends with it, and no other',
  async () => {
    const host = scratchHost(['python3', 'ssh-agent'])
    const socketIn = (said: string) => /SSH_AUTH_SOCK=([^;]+)/.exec(said)![1]!
    // This agent is the user's own and must outlive the setup. It goes into the background by
    // itself, so its process is known only from what it prints.
    const own = execFileSync('ssh-agent', { encoding: 'utf8' })
    onTestFinished(() => void process.kill(Number(/PID=(\d+)/.exec(own)![1])))
    host.standIn('login', `ssh-agent >'${host.home}/begun'; echo PATH=`)
    await host.setup('github-status')
    await expect.poll(() => existsSync(socketIn(host.read('begun'))), { timeout: 40_000 }).toBe(false)
    expect(existsSync(socketIn(own))).toBe(true)
  },
)

test.runIf(process.platform === 'linux')('a full disk stops only what needs room, and is named', async () => {
  const host = scratchHost()
  const full = 'def full(*_): raise OSError(28, os.strerror(28))'
  // Both texts run in one interpreter: the first makes asking for a temporary folder and flushing
  // a file fail as on a full disk, then the setup script comes in through standard input and meets
  // the changed functions.
  const script = host.write(
    'full.py',
    `import os, sys, tempfile\n${full}\ntempfile.gettempdir = os.fsync = full`,
  )
  host.standIn(
    'python3',
    `exec '${findPython()}' -c 'exec(open("${script}").read()); exec(sys.stdin.read())'`,
  )
  host.standIn('tmux', 'echo tmux 3.4')
  expect((await host.setup('detect')).tools?.tmux).toEqual({ installed: true, version: '3.4' })
  const options = { history: 5000, mouse: true, status: false, prefix: 'C-a' }
  expect(await host.setup('configure-tmux', options)).toMatchObject({
    ok: false,
    error: expect.stringContaining('磁盘已满'),
  })
  expect(readdirSync(host.home)).toEqual(['full.py'])
})

test.runIf(process.platform === 'linux')('performance is read from /proc', async () => {
  const { performance } = await scratchHost().setup('performance')
  const { cpuPercent, memory, disks, loadAverage } = performance!
  expect(cpuPercent ?? 0).toBeLessThanOrEqual(100)
  expect(memory.usedBytes).toBeGreaterThan(0)
  expect(memory.usedBytes).toBeLessThan(memory.totalBytes)
  expect(disks.map(disk => disk.path)).toContain('/')
  expect(loadAverage).toHaveLength(3)
})

test('a host without Python says so, and can be given one', async () => {
  const host = scratchHost(['uname', 'id'])
  expect(await host.setup('detect')).toMatchObject({
    ok: true,
    system: { name: execFileSync('uname', { encoding: 'utf8' }).trim() },
    tools: { python: { installed: false } },
  })
  expect(await host.setup('docker')).toMatchObject({ needsPython: true })
  expect((await host.setup('performance')).error).toContain('请先安装')

  host.standIn('dnf', 'echo Mirror is down >&2; exit 1')
  expect(await host.setup('install', { tool: 'python' })).toMatchObject({
    ok: false,
    error: 'Python 安装失败：Mirror is down',
  })
  // This Python lies outside the search path until `dnf` links it into `bin`. Its message can
  // reach the reply only if the setup looks for Python again after the install, and runs it.
  const python = host.standIn('python3', `echo '{"ok": true, "message": "verified"}'`, host.folder)
  host.standIn('dnf', `echo Complete; ln -s ${python} ${host.bin}`)
  expect(await host.setup('install', { tool: 'python' })).toMatchObject({ ok: true, message: 'verified' })
})

test('an install counts only when the tool answers afterwards', async () => {
  const host = scratchHost()
  const install = (tool: string) => host.setup('install', { tool })
  expect((await install('tmux')).error).toContain('未找到支持的软件包管理器')
  // It succeeds and installs nothing, so a good exit code alone must not count.
  host.standIn('apt-get')
  expect((await install('tmux')).error).toBe('安装后版本验证失败')
  expect((await install('cc-switch')).error).toBe('CC Switch 请手动安装后重新检测')
  expect((await install('tmux; reboot')).error).toBe('安装组件无效')
  expect(host.calls()).toEqual(['apt-get update', 'apt-get install -y tmux'])

  const codex = host.standIn('codex', 'echo 0.30.1', host.folder)
  const npm = host.standIn('npm', `ln -s ${codex} ${host.bin}`, host.folder)
  // The tools arrive in a chain: `apt-get install` links `npm` and `node` into `bin`, and only
  // then can `npm` link `codex`. All three scripts exist by the time this text is complete, but
  // lie in a folder that is not searched.
  host.standIn(
    'apt-get',
    `[ $1 = update ] || ln -s ${npm} ${host.standIn('node', '', host.folder)} ${host.bin}`,
  )
  const both = await Promise.all([install('codex'), install('codex')]) // the line of the first was lost
  expect(both).toMatchObject([{ version: '0.30.1' }, { version: '0.30.1' }])
  expect(host.calls(/install/)).toEqual([
    'apt-get install -y nodejs npm',
    `npm install --global --prefix ${host.home}/.local @openai/codex`,
  ])
})

test('Codex gets its three keys, and the rest of its file stays as it is', async () => {
  const host = scratchHost()
  // Lines that a search by pattern would take for the real thing: a `model` and a table header
  // inside a text of several lines, a lone bracket in an array, and a `model` that belongs to a
  // table. All must come out unchanged, line ends included.
  const rest = [
    'notes = """',
    'model = "in a text"',
    '[not.a.table]"""',
    'matrix = [',
    '  ["]"], # it\'s a row',
    ']',
    '[profiles.fast]',
    'model = "mini"',
  ].join('\r\n')
  const real = host.write('dotfiles/codex.toml', `# mine\r\n"model" = 'old' # why\r\n${rest}`, 0o640)
  host.write('.codex/other', '')
  symlinkSync(real, join(host.home, '.codex/config.toml'))
  const save = (model: string, effort = 'high') =>
    host.setup('configure-codex', { model, effort, permission: 'read-only' })

  const model = '新"\\模型'
  const { codex } = await save(model)
  expect(codex).toEqual({ model, model_reasoning_effort: 'high', sandbox_mode: 'read-only' })
  // Keys that were missing go to the very top: after `[profiles.fast]` they would belong to that
  // table. The `model` line is replaced where it stands, and loses its comment.
  const ours = 'model_reasoning_effort = "high"\r\nsandbox_mode = "read-only"\r\n'
  expect(host.read('dotfiles/codex.toml')).toBe(`${ours}# mine\r\nmodel = "新\\"\\\\模型"\r\n${rest}`)
  expect(lstatSync(join(host.home, '.codex/config.toml')).isSymbolicLink()).toBe(true)
  expect(statSync(real).mode & 0o777).toBe(0o640)

  // An empty model takes the line out and leaves the other two keys. The two refused calls after
  // it change nothing, as the comparison of the whole file shows: a line break in the name would
  // have added a key of its own.
  await save('')
  expect((await save('a\nb = 1')).error).toBe('模型名称无效')
  expect((await save('a', 'most')).error).toBe('推理强度无效')
  expect(host.read('dotfiles/codex.toml')).toBe(`${ours}# mine\r\n${rest}`)

  host.write('dotfiles/codex.toml', 'open = [\n')
  expect((await save('a')).error).toContain('未做任何更改')
  // The file under `.codex` is still broken. That this save succeeds shows that the folder named
  // by the login shell is used in its place.
  host.standIn('login', `echo 'CODEX_HOME=${host.home}/codex'`)
  await save('a')
  expect(host.read('codex/config.toml')).toContain('model = "a"')
})

test('tmux gets one block, and a running tmux the same lines', async () => {
  const host = scratchHost()
  const own = 'set -g base-index 1\nset -g mouse off\nset-option -g prefix C-Space'
  host.write('.tmux.conf', own)
  expect((await host.setup('detect')).tmux).toEqual({ mouse: false })
  const options = { history: 5000, mouse: true, status: false, prefix: 'C-a' }
  // The first write has 9000 lines of history and the second 5000. The file must end up with one
  // block, holding 5000, so a block that is there is replaced and not added to.
  await host.setup('configure-tmux', { ...options, history: 9000 })
  host.standIn('tmux')
  const written = { output: `已写入 ${host.home}/.tmux.conf`, exitCode: 0 } // without a code it counts as unfinished
  const report = await host.setup('configure-tmux', options)
  expect(report.ok).toBe(true)
  expect(report.logs).toContainEqual(written)
  for (const bad of [{ history: 999 }, { history: '5000; run x' }, { prefix: 'C-c' }, { mouse: 'on' }]) {
    expect((await host.setup('configure-tmux', { ...options, ...bad })).ok).toBe(false)
  }

  const lines = ['history-limit 5000', 'mouse on', 'status off', 'prefix C-a'].map(line => `set -g ${line}`)
  lines.push('bind C-a send-prefix')
  expect(host.read('.tmux.conf')).toBe(
    [own, '# >>> Vantle Agent >>>', ...lines, '# <<< Vantle Agent <<<', ''].join('\n'),
  )
  expect(host.calls(/ set /)).toEqual([`tmux ${lines.join(' ; ')}`])

  host.write('.config/tmux/tmux.conf', 'set -g mouse off') // tmux reads it last
  // The two files are read together: history, status and prefix come from the first, and `mouse`
  // from the later one, which wins. The next write therefore has to put its block into the later
  // file.
  expect((await host.setup('detect')).tmux).toEqual({ ...options, mouse: false })
  await host.setup('configure-tmux', options)
  expect(host.read('.config/tmux/tmux.conf')).toContain(lines.join('\n'))
  expect((await host.setup('detect')).tmux).toEqual(options)
})

test('GitHub: an identity, one key for good, a block that leaves other hosts alone, and a test', async () => {
  const host = scratchHost(['python3', 'git', 'ssh-keygen'])
  host.standIn('ssh', 'echo "git@github.com: Permission denied (publickey)." >&2; exit 255')
  // ssh keeps the first value that it finds for a setting, and this line holds for every host. The
  // block for GitHub must therefore stand above it, or port 2222 would win there too.
  const config = host.write('.ssh/config', 'Port 2222\n', 0o600)

  const identity = { name: '--unset 李明', email: 'li@example.com' }
  expect((await host.setup('github-identity', identity)).github).toMatchObject(identity)
  expect((await host.setup('github-identity', { ...identity, name: 'a\n[core]' })).ok).toBe(false)
  expect((await host.setup('github-apply', { port: 22 })).error).toBe('请先生成 GitHub 专用密钥')

  const { publicKey, fingerprint, keyPath } = (await host.setup('github-keygen')).github!
  expect(execFileSync('ssh-keygen', ['-lf', keyPath], { encoding: 'utf8' })).toContain(` ${fingerprint} `)
  // Without the public half, the same key must come back: it is drawn from the private one, and no
  // new pair is made.
  rmSync(`${keyPath}.pub`)
  expect((await host.setup('github-keygen')).github?.publicKey).toBe(publicKey)

  await host.setup('github-apply', { port: 22 })
  expect((await host.setup('github-apply', { port: 443 })).github).toMatchObject({
    configured: true,
    port: 443,
  })
  const resolved = (name: string) => execFileSync('ssh', ['-TG', '-F', config, name], { encoding: 'utf8' })
  expect(resolved('github.com')).toMatch(
    /^hostname ssh.github.com\nport 443$.*^stricthostkeychecking true$/ms,
  )
  expect(resolved('other.example')).toMatch(/^hostname other.example\nport 2222$/m)

  expect(await host.setup('github-test', { port: 22 })).toMatchObject({
    ok: false,
    error: expect.stringContaining('添加到 GitHub'),
    github: { connection: { ok: false, port: 22 } },
  })
  const greeting = `echo "Hi liming! You've successfully authenticated" >&2`
  // GitHub greets and still exits with 1, so the words decide and not the code. Port 22 times out
  // here: the test that asks for 22 succeeds by way of 443, and the status read afterwards still
  // knows that.
  host.standIn('ssh', `case "$*" in *Port=443*) ${greeting};; *) echo Connection timed out;; esac; exit 1`)
  expect((await host.setup('github-test', { port: 22 })).ok).toBe(true)
  const { github } = await host.setup('github-status')
  expect(github?.connection).toMatchObject({ ok: true, account: 'liming', port: 443 })
})

/** The script runs after something of Python's has been changed. */
const pythonWith = (change: string) =>
  `exec '${findPython()}' -c 'import sys; ${change}; exec(sys.stdin.read())'`

/**
 * A project with one container, as Docker would list it. A call that matches no case prints
 * nothing and succeeds, so `restart` or `down` leave their mark only in `host.calls`. `script` is
 * handed out so that a test can put cases of its own in front.
 */
function dockerHost() {
  const host = scratchHost()
  const file = host.write('shop/compose.yaml', 'services:\r\n  web: {}\r\n')
  const container = ['c0ffee', 'shop-web-1', 'nginx', 'running', 'Up 2 hours', '']
  const row = [...container, 'shop', 'web', '/srv/shop', '/srv/shop/a.env,/srv/b.env', 'False']
  const script = `case "$*" in
    --version | info*) echo 27.3.1;;
    ps*) echo '${row.join('\t')}';;
    'compose ls'*) echo '${JSON.stringify([{ Name: 'shop', Status: 'running(1)', ConfigFiles: file }])}';;
    *--services) echo web; echo db;;
    *'--format json') echo '{"services": {"web": {"depends_on": {"db": {}}}, "db": {}}}';;
  esac`
  host.standIn('docker', script)
  // Sleeping returns at once, and the clock moves on by one second at each reading, so a wait for
  // something that never comes runs out without taking real time.
  host.standIn(
    'python3',
    pythonWith(
      'import itertools, subprocess, time; time.sleep = str; time.monotonic = itertools.count().__next__',
    ),
  )
  return { host, file, script, docker: (body: object) => host.setup('docker', body) }
}

test('Docker does only known things to what it has listed itself', async () => {
  const { host, file, script, docker } = dockerHost()
  host.standIn('service')
  host.standIn('systemctl')
  const project = { operation: 'project', project: 'shop', target: 'shop', service: '' }
  expect((await docker({})).docker).toMatchObject({
    status: { installed: true, daemon: true, version: '27.3.1' },
    containers: [{ ID: 'c0ffee', Names: 'shop-web-1', State: 'running', Ports: '' }],
    projects: [{ Name: 'shop' }],
  })

  // They fail on the operation, the verb, the target, or a name, file or service that does not
  // match what is listed. `down` is accepted for the whole project below, and refused here for a
  // single service.
  const refused = [
    { operation: 'container', target: 'c0ffee', verb: 'rm' },
    { operation: 'container', target: '--help', verb: 'stop' },
    { operation: 'container', target: 'c0ffee', name: 'old', verb: 'stop' }, // renamed since
    { operation: 'daemon', target: 'docker', verb: 'disable' },
    { ...project, project: 'other', verb: 'stop' },
    { ...project, files: ['/srv/other/compose.yaml'], verb: 'stop' }, // of another folder by now
    { ...project, service: '--volumes', verb: 'stop' },
    { ...project, service: 'web', verb: 'down' },
    { operation: 'prune' },
  ]
  for (const body of refused) expect((await docker(body)).ok, JSON.stringify(body)).toBe(false)
  await docker({ operation: 'container', target: 'c0ffee', verb: 'restart' })
  const { composeDetail } = await docker({ ...project, service: 'db', verb: 'up' })
  await docker({ ...project, verb: 'down' })

  expect(composeDetail).toMatchObject({
    files: [file],
    services: ['db', 'web'],
    containers: [{ Service: 'web' }],
  })
  const started = `--env-file /srv/shop/a.env --env-file /srv/b.env --project-directory /srv/shop --file ${file}`
  // Calls that only ask are filtered out. Of the rest, the check with `config --quiet` must
  // precede `up`, and `--` keeps the name of a service from being read as an option.
  expect(
    host.calls(/^docker (?!--version|info|ps|inspect|compose (ls|version)|.*(--services|json)$)/),
  ).toEqual([
    'docker restart c0ffee',
    `docker compose --project-name shop ${started} config --quiet`,
    `docker compose --project-name shop ${started} up --detach -- db`,
    'docker compose --project-name shop down',
  ])

  host.standIn('docker', `[ $1 != info ] || exit 1\n${script}`)
  const reply = await docker({ operation: 'daemon', target: 'docker', verb: 'start' })
  expect(reply.error).toContain('Docker 服务未能启动')
})

test('a project is not deployed without the settings that it was started with', async () => {
  const { host, script, docker } = dockerHost()
  const unset = (name: string) => `level=warning msg="The \\"${name}\\" variable is not set. Defaulting to …"`
  // The exit code alone does not decide: the first case and the last both have 0, yet the unset
  // variables lead to a `start` of what is there and the harmless remark to an `up`. With a file
  // that cannot be parsed neither is run.
  const cases: [says: string, code: number, does: 'start' | 'up' | undefined, tells: string][] = [
    [
      `${unset('KEY')}\n${unset('DATA')}`,
      0,
      'start',
      '没有重新部署，只按原样启动了现有容器。缺少变量 KEY、DATA，',
    ],
    ['required variable KEY is missing a value: set it', 15, 'start', '缺少变量 KEY，请写入 /srv/b.env'],
    ["Couldn't find env file: /srv/b.env", 1, 'start', '缺少文件 /srv/b.env，'],
    ['env file /srv/web.env not found: stat', 14, 'start', '缺少文件 /srv/web.env，'],
    ['yaml: line 3: mapping values', 15, undefined, '没有部署，Compose 文件未通过检查：yaml: line 3'],
    ['the attribute `version` is obsolete', 0, 'up', ''],
  ]
  for (const [says, code, does, tells] of cases) {
    const complaint = host.write('complaint', says)
    host.standIn('docker', `case "$*" in *--quiet) cat '${complaint}' >&2; exit ${code};; esac\n${script}`)
    const { message, error } = await docker({
      operation: 'project',
      project: 'shop',
      service: 'web',
      verb: 'up',
    })
    expect(message ?? error ?? '').toContain(tells)
    expect(host.calls(/ (up|start)\b/)[0]?.match(/ (up|start)\b/)?.[1], says).toBe(does)
  }
})

test('what a stop has ended is started again, and a job that is done is not', async () => {
  const { host, script, docker } = dockerHost()
  const folder = host.folder
  const rows = (state: string) =>
    [
      ['worker', '', '', state, '', '', 'shop', 'worker', '/srv/shop', '', 'False'],
      ['job', '', '', 'exited', '', '', 'shop', 'reset-db', '/srv/shop', '', 'False'],
    ].map(row => `echo '${row.join('\t')}'`)
  // The file `ended` is the memory of this Docker: `stop` writes the time 12:00 into it, from then
  // on `ps` lists the worker as exited, and `inspect` gives that time. The job has exited from the
  // beginning.
  host.standIn(
    'docker',
    `case "$*" in
      ps*) if [ -e ${folder}/ended ]; then ${rows('exited').join(';')}; else ${rows('running').join(';')}; fi;;
      *'shop stop') echo 'worker 12:00' >${folder}/ended;;
      events*) echo worker;;
      *--services) echo worker;;
      inspect*State.ExitCode*) ;;
      inspect*worker*) cat ${folder}/ended;;
      *) ${script.replace(/ ps\*.*/, '')};;
    esac`,
  )
  const project = { operation: 'project', project: 'shop', service: '' }
  const driven = async (verb: string) => {
    expect(await docker({ ...project, verb })).toMatchObject({ ok: true })
    return host.calls(/ (start|restart|up)\b/).map(call => call.replace(/--file .* up/, 'up'))
  }
  await driven('stop')
  expect((await driven('up')).at(-1)).toBe('docker start worker')
  expect(await driven('restart')).toEqual(['docker compose --project-name shop restart -- worker'])
  // The time no longer equals the one from the stop, so `up` is the last call and no `start`
  // follows it.
  writeFileSync(join(folder, 'ended'), 'worker 13:00') // it has run since, and ended by itself
  expect((await driven('up')).at(-1)).toMatch(/up --detach$/)
})

const containerRow = (id: string, service: string, folder = '/srv/shop', state = 'exited') =>
  [id, id, '', state, '', '', 'shop', service, folder, '', 'False'].join('\t')

test('a deploy keeps what was scaled, leaves out what the file has lost, and tells what has ended at once', async () => {
  const { host, script, docker } = dockerHost()
  // The first matching case wins, so the `inspect` that asks for exit codes stands before the
  // plain one. `ends` is what the containers look like after the deploy; the plain one gives each
  // an end at 12:00.
  const withRows = (rows: string[], ends = '') =>
    host.standIn(
      'docker',
      `case "$*" in
        ps*) printf '%s\n' '${rows.join("' '")}';;
        inspect*State.ExitCode*) printf '${ends}';;
        inspect*) printf '%s 12:00\n' web1 web2 old;;
        *) ${script};;
      esac`,
    )
  const up = (service = '') => docker({ operation: 'project', project: 'shop', service, verb: 'up' })
  const calls = () => host.calls(/ (up|start)\b/).map(call => call.replace(/.*(?= up)/, ''))
  // Noted here are containers that a stop has ended, with the time. `old` belongs to the service
  // `database`, which the Compose file does not have, so of the two only `web1` is started again
  // by the deploy.
  host.write('.local/share/vantle-agent/stopped-containers', 'web1 12:00\nold 12:00')

  const own = [containerRow('web1', 'web'), containerRow('web2', 'web'), containerRow('old', 'database')]
  withRows(own)
  expect(await up()).toMatchObject({ ok: true })
  expect(calls()).toEqual([' up --detach --scale web=2', 'docker start web1'])
  expect(await up('db')).toMatchObject({ ok: true })
  // Each reading of the calls begins after the last one: the second deploy, for `db` alone,
  // neither scales nor starts anything.
  expect(calls()).toEqual([' up --detach -- db'])

  // The fields are the id with its last end, the state, the exit code, the number of restarts and
  // the name. An end at 13:00 is later than the 12:00 from before the deploy and therefore new. In
  // the first case `web2` still has 12:00 and goes unmentioned, though its code is 1.
  const failed = 'web1 13:00\texited\t1\t0\t/web1\n'
  const again = 'web1 13:00\trunning\t0\t1\t/web1\nweb2 12:00\trestarting\t1\t4\t/web2\n'
  const cases: [ends: string, told: object][] = [
    [
      `${failed}web2 12:00\texited\t1\t0\t/web2\n`,
      { ok: false, error: 'web1 启动后随即退出，请查看容器日志' },
    ],
    [again, { ok: true, message: 'web1、web2 退出过，Docker 正在自动重启，请稍后刷新确认' }],
    ['web1 13:00\texited\t0\t2\t/web1\n', { ok: true, message: '' }], // a job that was done at the third try
  ]
  for (const [ends, told] of cases) {
    withRows(own, ends)
    expect(await up('web')).toMatchObject(told)
  }
  // One project name now covers containers of two folders. Nothing is deployed; both containers
  // that a stop had ended are started, `old` too, and the reply tells of the folders as well as of
  // `web1`, which has ended again.
  withRows([...own, containerRow('other', 'web', '/home/shop')], failed)
  calls()
  expect((await up()).error).toMatch(/\/home\/shop、\/srv\/shop.*。web1 启动后随即退出/)
  expect(calls()).toEqual(['docker start old web1']) // as they were
})

test('a folder with two paths is one project, and a service that Docker keeps restarting can be restarted', async () => {
  const { host, file, script, docker } = dockerHost()
  const folder = join(host.home, 'shop')
  const link = join(host.home, 'link')
  symlinkSync(folder, link)
  const rows = [containerRow('web1', 'web', link, 'restarting'), containerRow('db1', 'db', folder)]
  // Docker lists the same file twice, once by way of the link, and the containers carry both
  // folders. Compared as text these would be two projects; they must come down to a single
  // `--file`.
  const projects = [{ Name: 'shop', ConfigFiles: `${file},${link}/compose.yaml` }]
  host.standIn(
    'docker',
    `case "$*" in
      ps*) printf '%s\n' '${rows.join("' '")}';;
      'compose ls'*) echo '${JSON.stringify(projects)}';;
      *) ${script};;
    esac`,
  )
  for (const verb of ['up', 'restart']) {
    expect(await docker({ operation: 'project', project: 'shop', service: '', verb })).toMatchObject({
      ok: true,
    })
  }
  expect(host.calls(/ (up|restart)\b/)).toEqual([
    `docker compose --project-name shop --project-directory ${link} --file ${file} up --detach`,
    'docker compose --project-name shop restart -- web',
  ])
})

test('an ordinary user goes through sudo where it must be, and is refused without it', async () => {
  const { host, script, docker } = dockerHost()
  // The user who runs the test may be root, so Python is told otherwise. The `docker` below
  // answers only for its version unless `SUDO` is set.
  host.standIn('python3', pythonWith('import os; os.geteuid = lambda: 1000'))
  host.standIn('docker', `[ "$SUDO" ] || [ $1 = --version ] || exit 1\n${script}`)
  // The `shift` drops `-n`. A call with `true` only asks whether sudo works, and succeeds; all
  // others run the command with the mark set.
  host.standIn('sudo', 'shift; [ $1 = true ] || SUDO=1 exec "$@"')
  host.standIn('dnf')

  const stopped = await docker({ operation: 'container', target: 'c0ffee', verb: 'stop' })
  expect(stopped.docker?.status).toMatchObject({ daemon: true, access: 'sudo' })
  await host.setup('install', { tool: 'tmux' })
  expect(host.calls(/dnf/)).toEqual(['sudo -n dnf install -y tmux', 'dnf install -y tmux'])

  host.standIn('sudo', 'echo a password is required >&2; exit 1')
  expect((await docker({})).docker).toMatchObject({ status: { access: 'unavailable' }, canInstall: false })
  expect((await host.setup('install', { tool: 'tmux' })).error).toBe('此操作需要 root 或免密 sudo 权限')
  expect(host.calls(/dnf/)).toEqual([])
})

test('a Compose file is saved only over the text that was read, and no other file is reached', async () => {
  const { host, file, docker } = dockerHost()
  const other = host.write('shop/.env', 'SECRET=1')
  const read = (path: string) => docker({ operation: 'read', project: 'shop', path })
  const document = (await read(file)).composeDocument!
  // The revision stays that of the first read. The first save of the file matches it; the next one
  // finds the text changed by that save, and is refused.
  const save = (path: string, content: string) =>
    docker({ operation: 'save', project: 'shop', path, revision: document.revision, content })

  expect(document.content).toBe('services:\r\n  web: {}\r\n')
  expect((await read(other)).ok).toBe(false)
  expect((await save(other, '')).ok).toBe(false)
  expect((await save(file, '# 新\r\n')).composeDocument?.content).toBe('# 新\r\n')
  expect((await save(file, 'stale')).error).toContain('已在服务器上被修改')
  expect(host.read('shop/compose.yaml')).toBe('# 新\r\n')
  expect(readdirSync(join(host.home, 'shop')).sort()).toEqual(['.env', 'compose.yaml'])
})

test('what Docker lacks is installed, and a Compose that does not come is no success', async () => {
  const { host, script, docker } = dockerHost()
  rmSync(join(host.bin, 'docker'))
  expect((await docker({})).docker).toMatchObject({ canInstall: false, status: { installed: false } })

  const plugin = join(host.folder, 'plugin')
  const waiting = host.standIn(
    'docker',
    `[ $1 != compose ] || [ -e ${plugin} ] || exit 1\n${script}`,
    host.folder,
  )
  host.standIn('service')
  host.standIn('systemctl')
  host.standIn('apt-get', `[ "$3" = docker.io ] && ln -s ${waiting} ${host.bin}`)
  // The package `docker-compose` exists here, but offers 1.29.2. It is left out, and the missing
  // Compose is named although Docker itself runs. With 2.26.1 further down it is installed and
  // brings the plugin.
  host.standIn('apt-cache', 'echo Version: 1.29.2-3')
  expect(await docker({ operation: 'install' })).toMatchObject({
    error: expect.stringContaining('没有 Docker Compose v2'),
    docker: { canInstall: true, status: { daemon: true }, composeError: '未安装 Docker Compose' },
  })
  expect(host.calls(/^apt-get .* docker-compose$/)).toEqual([])

  host.standIn('apt-get', `[ "$3" = docker-compose ] && echo >${plugin}`)
  host.standIn('apt-cache', 'echo Version: 2.26.1-4')
  const { requirements } = (await docker({ operation: 'install' })).docker!
  expect(requirements.map(row => row.ready)).toEqual([true, true, true])
})

test('a deploy reuses a connector that takes its token, and pretends nothing else', async () => {
  const host = scratchHost()
  const _agentPort = await connector('the-token')
  const deploy = (update: boolean) => host.setup('deploy', { update, _agentPort, _bundle: {} })
  const refusal = { ok: false, error: expect.stringContaining('未做任何更改') }

  // The port belongs to a connector that already runs. Without a stored token, or with a wrong
  // one, the deploy changes nothing. With the right one a plain deploy returns that token and the
  // running version, while an update is still refused.
  expect(await deploy(false)).toMatchObject(refusal)
  expect(readdirSync(host.home)).toEqual([])
  host.write(tokenFile, 'another\n')
  expect(await deploy(false)).toMatchObject(refusal)
  expect((await deploy(false)).error).not.toContain('重新连接') // that is what has just failed
  host.write(tokenFile, 'the-token\n')
  expect(await deploy(true)).toMatchObject(refusal)
  expect(await deploy(false)).toMatchObject({
    ok: true,
    version: '1.4.0',
    port: _agentPort,
    token: 'the-token',
  })
})

test('a Windows host gets its module, and the package only if there is one', async () => {
  const host = scratchHost([])
  symlinkSync(findPython()!, join(host.bin, 'python'))
  const path = join(host.folder, 'connector.zip')
  const files = { 'server/api.py': strToU8(''), 'requirements.lock': strToU8('') }
  writeFileSync(path, zipSync(files))
  expect(() => readConnectorPackage(path)).toThrow('不是连接服务安装包')
  writeFileSync(path, zipSync({ ...files, VERSION: strToU8('1.5.0\n') }))
  const connector = readConnectorPackage(path)
  const windows = { exec: host.exec, windows: true }

  // A `_bundle` among the options does not count as the package: that comes with the host, as
  // `connector`. With it the deploy gets further and stops at the next need, a command-line tool,
  // so the two errors show how far each came.
  const without = await runHostSetup(windows, 'deploy', { update: true, _bundle: connector }, () => {})
  expect(without.error).toContain('未做任何更改')
  const withPackage = await runHostSetup({ ...windows, connector }, 'deploy', { update: true }, () => {})
  expect([connector.version, withPackage.error]).toEqual([
    '1.5.0',
    '请先安装并登录 Codex CLI 或 Claude Code CLI',
  ])
})

test('progress is heard as it comes, and a script that ends halfway is neither success nor a leak', async () => {
  const heard: number[] = []
  // The second line is cut inside its JSON and the last never ends. `exec` expects the 25 before
  // it returns, so progress must be reported while the output arrives, once its line is whole.
  const pieces = [
    '@@vantle {"started":true}\r\n@@vantle {"progress":{"perc',
    'ent":25}}\r\n',
    '@@vantle {"reply":{"token":"secret',
  ]
  const exec: Exec = async (_command, _input, onOutput) => {
    for (const piece of pieces) onOutput?.(piece)
    expect(heard).toEqual([25])
    return { code: 137, stdout: pieces.join(''), stderr: 'Killed' }
  }
  const reply = await runHostSetup({ exec, windows: true }, 'deploy', {}, percent => heard.push(percent))
  // Only the error output is kept as a log. The half reply on standard output holds a token, and
  // must not be passed on.
  expect(reply).toMatchObject({
    ok: false,
    error: expect.stringContaining('结果未知'),
    logs: [{ output: 'Killed' }],
  })
})
