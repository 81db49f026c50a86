import contextlib
import fcntl
import hashlib
import json
import re
import socket
import socketserver
import threading
import time

from stand_ins.windows_host import WindowsTest, package

PORT_TAKEN = 'Agent 端口已被其他服务使用，未替换任何现有服务'
BUSY = '另一项部署正在进行'
# It can be imported, as the import test does, but ends when it is started to serve.
DIES_AT_START = "\nimport sys\nif 'uvicorn' in sys.modules: sys.exit(1)\n"


class DeployTest(WindowsTest):
    def deploy(self, bundle=package('1.2.0'), update=True, standalone=True, **body):
        return self.act('deploy', _bundle=bundle, update=update, standalone=standalone, **body)

    def install(self, **files):
        reply = self.deploy(package('1.2.0', **files))
        self.assertHolds(reply, ok=True, version='1.2.0')
        return reply

    def files(self):
        """What is installed, but for caches, logs and the stages of updates."""
        paths = (path.relative_to(self.root) for path in self.root.rglob('*') if path.is_file())
        kept = (path for path in paths if not re.search(r'^update-|\.(pyc|log|lock)$', str(path)))
        return {str(path): (self.root / path).read_bytes() for path in kept}

    def running_version(self):
        return self.act('detect')['service'].get('version')

    def pid(self):
        return (self.state / 'pid').read_text()

    def stop_connector(self):
        self.kill_connector()
        while True:
            with socket.socket() as probe:
                if probe.connect_ex(('127.0.0.1', self.port)):
                    return
            time.sleep(0.01)

    @contextlib.contextmanager
    def another_deploy(self):
        self.root.mkdir(parents=True, exist_ok=True)
        with open(self.root / 'setup.lock', 'a') as lock:
            fcntl.flock(lock, fcntl.LOCK_EX)
            yield

    @contextlib.contextmanager
    def stranger(self, answer):
        """Another program on the connector's port."""
        class Handler(socketserver.StreamRequestHandler):
            def handle(self):
                if any(list(iter(lambda: self.rfile.readline().strip(), b''))):
                    self.wfile.write(answer)

        class Server(socketserver.TCPServer):
            allow_reuse_address = True

        with Server(('127.0.0.1', self.port), Handler) as server:
            threading.Thread(target=server.serve_forever, args=[0.01]).start()
            try:
                yield
            finally:
                server.shutdown()


class FreshInstall(DeployTest):
    def test_a_bare_host_gets_a_connector_that_a_second_deploy_reuses(self):
        self.assertRefused(self.deploy(standalone=False), '请先安装并登录 Codex CLI 或 Claude Code CLI')
        claude = self.add_program('claude.exe')

        reply = self.deploy(standalone=False)

        task = 'VantleAgentConnector-' + hashlib.sha256(str(self.root).encode()).hexdigest()[:12]
        self.assertHolds(reply, ok=True, version='1.2.0', port=self.port, taskName=task, home=str(self.home))
        self.assertEqual(self.progress, [25, 40, 65])
        self.assertRegex(reply['token'], r'^[\w-]{43}$')
        self.assertNotIn(reply['token'], json.dumps([reply['logs'], self.calls()]))
        rights = '/inheritance:r /grant:r *S-1-5-21-1-2-3-1001:(OI)(CI)F *S-1-5-18:(OI)(CI)F'
        self.assertEqual(self.calls('icacls'), [f'icacls {self.root} {rights}'])
        self.assertIn(f'-r {self.root}/requirements.lock', self.calls('pip install')[0])
        environment = json.loads(self.files()['environment.json'])
        self.assertHolds(environment, CLAUDE_BIN=str(claude), CODEX_BIN='codex.exe')
        self.assertHolds(self.act('detect')['service'], installed=True, online=True, version='1.2.0')

        before = self.pid(), self.files()
        again = self.deploy(package('1.3.0'), update=False)
        self.assertHolds(again, ok=True, reused=True, version='1.2.0', token=reply['token'])
        self.assertEqual((self.pid(), self.files()), before)

        self.stop_connector()
        (self.root / 'run-connector.py').unlink()
        (self.root / 'environment.json').unlink()
        self.assertHolds(self.deploy(), ok=True, taskName=task, token=reply['token'])

    def test_no_task_is_registered_before_all_is_in_place(self):
        with self.another_deploy():
            self.assertRefused(self.deploy(), BUSY)
        self.assertRefused(self.deploy({**package('1.2.0'), 'sha256': '0' * 64}), '连接服务安装包校验失败，请重试')
        for name in ('../../evil.py', '..\\evil.py', 'C:/evil.py'):
            self.assertRefused(self.deploy(package('1.2.0', **{name: ''})), '连接服务安装包含有不安全的路径')
        self.assertEqual(self.files(), {})

        self.play('pip install', error='No matching distribution')
        reply = self.deploy()
        self.assertIn('尚未注册启动任务', reply['error'])
        self.assertIn('No matching distribution', reply['logs'][-1]['output'])
        self.play('.User.Value', 'S-1-5 /grant Everyone')
        self.assertRefused(self.deploy(), '无法确认 Windows 用户 SID')
        self.assertEqual(self.calls('Register-ScheduledTask'), [])

    def test_the_checks_are_repeated_under_the_lock(self):
        def just_before_the_lock(code):
            return f'def windows_setup_lock(lock=windows_setup_lock):\n    {code}\n    return lock()'

        listener = f"globals()['other'] = socket.create_server(('127.0.0.1', {self.port}))"
        self.assertRefused(self.deploy(prelude=just_before_the_lock(listener)), PORT_TAKEN)
        installer = just_before_the_lock(f'windows_write_configuration({self.port})')
        self.assertRefused(self.deploy(prelude=installer), '连接服务状态已变化，请重新检测后连接；已保留原服务')
        self.assertFalse((self.root / 'server').exists())

    def test_a_connector_that_does_not_come_up_is_no_success(self):
        reply = self.deploy(package('1.2.0', DIES_AT_START))
        self.assertRefused(reply, '计划任务未就绪，请检查任务计划程序和 connector.log；非管理员用户需保持 Windows 登录')


class OtherPeoplesServices(DeployTest):
    def test_whatever_else_listens_on_the_port_is_left_alone(self):
        with self.stranger(b'HTTP/1.0 200 OK\r\n\r\n{"version": "1.0.0"}'):
            self.assertRefused(self.deploy(), PORT_TAKEN)

        (self.root / 'data').mkdir(parents=True)
        (self.root / 'data' / 'access-token').write_text('secret\n')
        invalid = '现有连接服务响应超时或返回无效，未执行更新；请稍后检验连接后重试'
        cases = [
            (b'HTTP/1.0 200 OK\r\n\r\n{}', PORT_TAKEN),
            (b'HTTP/1.0 403 No\r\n\r\n', '现有连接服务认证失败，请核对已保存的连接凭据'),
            (b'HTTP/1.0 500 Oh\r\n\r\n', '现有连接服务检查失败（HTTP 500），未执行更新'),
            (b'HTTP/1.0 302 Go\r\nLocation: http://127.0.0.1:9/\r\n\r\n', '现有连接服务检查失败（HTTP 302），未执行更新'),
            (b'HTTP/1.0 200 OK\r\n\r\n<html>', invalid),
            (b'HTTP/1.0 200 OK\r\n\r\n[]', invalid),
            (b'SSH-2.0-OpenSSH\r\n', invalid),
        ]
        for answer, error in cases:
            with self.subTest(answer=answer), self.stranger(answer):
                self.assertRefused(self.deploy(), error)
                self.assertHolds(self.act('detect')['service'], online=False)
        self.assertEqual((self.calls(), list(self.files())), ([], ['data/access-token']))

    def test_an_installation_that_is_not_quite_ours_is_left_alone(self):
        self.install()
        pid, unknown = self.pid(), '现有连接服务配置无法确认，已保留原服务；请检查安装与连接配置'
        other_port = '现有连接服务端口与所选端口不一致，已保留原服务；请核对连接配置'
        self.assertRefused(self.deploy(_agentPort=self.port - 1), other_port)
        cases = [
            ('run-connector.py', lambda text: text + f'# port={self.port}\n', other_port),
            ('run-connector.py', lambda text: text.replace('127.0.0.1', '0.0.0.0'), unknown),
            ('run-connector.py', lambda text: text + '#' * 65536, unknown),
            ('environment.json', lambda text: json.dumps({'VANTLE_DATA': str(self.home)}), unknown),
            ('environment.json', lambda text: '[]', unknown),
            ('environment.json', lambda text: text[:-1], unknown),
        ]
        for at, (name, change, error) in enumerate(cases):
            with self.subTest(at):
                text = (self.root / name).read_text()
                (self.root / name).write_text(change(text))
                self.assertRefused(self.deploy(), error)
                (self.root / name).write_text(text)
        self.assertEqual(self.pid(), pid)


class Recovery(DeployTest):
    def test_only_a_task_that_is_surely_missing_is_made_again(self):
        token = self.install()['token']
        self.stop_connector()
        before = self.files()
        self.assertRefused(
            self.deploy(), '现有连接服务启动任务仍存在或状态无法确认；已保留原服务，请检查任务状态和 connector.log')

        (self.state / 'task').unlink()
        with self.another_deploy():
            self.assertRefused(self.deploy(), BUSY)
        (self.root / 'venv').rename(self.root / 'away')
        self.assertRefused(self.deploy(), '安装环境不完整，未注册启动任务；请检查 Python 环境和连接凭据')
        (self.root / 'away').rename(self.root / 'venv')
        for words, output in (('import uvicorn, fastapi, psutil', ''), ("'missing'", 'missing')):
            self.play(words, output, error='It went wrong')
            self.assertRefused(self.deploy(), '命令执行失败：It went wrong')
            self.plays.clear()
        self.assertEqual(len(self.calls('Register-ScheduledTask')), 1)

        self.assertHolds(self.deploy(package('1.3.0')), ok=True, recovered=True, version='1.2.0', token=token)
        self.assertEqual((self.progress, self.files()), ([65, 65], before))


class UpdateTest(DeployTest):
    def setUp(self):
        super().setUp()
        self.token = self.install(**{'same.py': 'a', 'changed.py': 'old', 'dropped.py': ''})['token']
        self.before, self.old_pid = self.files(), self.pid()

    def newer(self, more_api=''):
        files = {'same.py': 'a', 'changed.py': 'new', 'more/added.py': '', '__pycache__/x.pyc': ''}
        return package('1.10.0', more_api, **files)


class Update(UpdateTest):
    def test_only_what_differs_is_replaced(self):
        (self.root / 'server' / 'changed.py').chmod(0o640)

        reply = self.deploy(self.newer())

        message = '连接服务已更新：替换 3 个文件，复用 1 个未变化文件；配置与会话已保留'
        self.assertHolds(reply, ok=True, updated=True, version='1.10.0', token=self.token, message=message)
        self.assertEqual(self.progress, [25, 40, 55, 65, 85])
        self.assertEqual(self.running_version(), '1.10.0')
        changed = {name for name, _ in self.files().items() ^ self.before.items()}
        self.assertEqual(changed, {'server/api.py', 'server/changed.py', 'server/more/added.py'})
        self.assertEqual((self.root / 'server' / 'changed.py').stat().st_mode & 0o777, 0o640)
        self.assertEqual((len(self.calls('Set-Acl')), list(self.root.glob('update-*'))), (1, []))

        pid = self.pid()
        self.assertHolds(self.deploy(self.newer()), ok=True, updatedFiles=0, unchangedFiles=4)
        self.assertNotEqual(self.pid(), pid)

    def test_a_refused_update_leaves_the_connector_running(self):
        with self.another_deploy():
            self.assertRefused(self.deploy(self.newer()), BUSY)
        self.assertRefused(self.deploy(package('1.1.9')), '远端连接服务版本较新，请先更新客户端')
        self.assertIn("No module named 'absent'", self.deploy(self.newer('import absent\n'))['error'])
        for words, error in (('Set-Acl', 'Access denied'), ('Stop-Process', 'Unmanaged connector process')):
            self.play(words, error=error)
            self.assertIn(error, self.deploy(self.newer())['error'])
            self.plays.clear()
        self.play('Stop-Process')
        self.assertRefused(self.deploy(self.newer()), '连接服务未停止，已保留原文件')
        task = json.loads((self.state / 'task').read_text())
        (self.state / 'task').write_text(json.dumps({**task, 'arguments': 'other.py'}))
        self.assertIn('Unmanaged connector task', self.deploy(self.newer())['error'])

        self.assertEqual(self.pid(), self.old_pid)
        self.assertEqual((self.running_version(), self.files()), ('1.2.0', self.before))


class Rollback(UpdateTest):
    def test_an_update_that_fails_brings_the_old_connector_back(self):
        unhealthy = "\napp = lambda path, key, app=app: (200, {}) if path == '/health' else app(path, key)\n"
        for fault in (DIES_AT_START, "\nVERSION = '9.9.9'\n", unhealthy):
            with self.subTest(fault):
                self.assertRefused(self.deploy(self.newer(fault)), '更新失败，已恢复原连接服务')
                self.assertEqual((self.running_version(), self.files()), ('1.2.0', self.before))

    def test_a_file_that_cannot_be_replaced_is_rolled_back_too(self):
        in_use = ("def replace(draft, target, replace=os.replace):\n"
                  "    if str(target).endswith('added.py'): raise PermissionError('in use')\n"
                  "    replace(draft, target)\n"
                  "os.replace = replace")
        self.assertRefused(self.deploy(self.newer(), prelude=in_use), '更新失败，已恢复原连接服务')
        self.assertEqual((self.running_version(), self.files()), ('1.2.0', self.before))

    def test_a_stop_that_fails_after_it_has_ended_the_connector_starts_it_again(self):
        late = ("def windows_stop_connector(*what, stop=windows_stop_connector):\n"
                "    stop(*what)\n"
                "    raise SetupError('too late')")
        self.assertRefused(self.deploy(self.newer(), prelude=late), 'too late')
        self.assertEqual((self.running_version(), self.files()), ('1.2.0', self.before))

    def test_a_rollback_that_fails_says_so_and_keeps_the_backup(self):
        self.play('Stop-Process', error='Access is denied', after=1)
        self.assertRefused(self.deploy(self.newer(DIES_AT_START)), '更新失败，自动恢复未完成，请检查 connector.log')
        self.assertEqual([path.read_text() for path in self.root.glob('update-*/backup/changed.py')], ['old'])
