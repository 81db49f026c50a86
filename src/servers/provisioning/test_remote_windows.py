import json

from stand_ins.windows_host import WindowsTest

ARM = "platform.machine = lambda: 'ARM64'"
INTEL = "platform.machine = lambda: 'AMD64'"


class WindowsActions(WindowsTest):
    def ask(self, expression, prelude=''):
        """The value of an expression inside the running program."""
        return self.act('ask', f"{prelude}\ndispatch = lambda body: {{'value': {expression}}}")['value']

    def test_detect_reports_what_each_tool_says(self):
        for name in ('node.exe', 'npm', 'npm.cmd', 'claude.exe', 'cc-switch.exe', 'docker.exe', 'codex.cmd'):
            self.add_program(name)
        self.play('node.exe --version', 'node v22.1.0-rc.1 (x64)')
        self.play("npm.cmd' '--version'", '10.8.2')
        self.play('claude.exe --version', error='crashed')
        self.play('docker.exe --version', 'Docker version 27.3.1, build ce12230')
        self.play('docker.exe info', error='the pipe is not open')

        reply = self.act('detect')

        self.assertHolds(reply['system'], name='Windows', user='明')
        self.assertEqual(reply['service'], {'installed': False, 'online': False, 'port': self.port})
        self.assertHolds(reply['tools'], **{
            'node': {'installed': True, 'version': '22.1.0-rc.1'},
            'npm': {'installed': True, 'version': '10.8.2'},
            'claude': {'installed': True, 'version': '版本检测失败'},
            'codex': {'installed': False, 'version': '', 'supported': True},  # a shim with nothing behind it
            'cc-switch': {'installed': True, 'version': '已安装', 'supported': False},
            'tmux': {'installed': False, 'version': 'WSL2', 'supported': False},
            'docker': {'installed': True, 'version': '27.3.1', 'daemon': False, 'access': 'unavailable'},
        })
        self.play('docker.exe info', '27.3.1')
        self.assertHolds(self.act('detect')['tools']['docker'], daemon=True, access='direct')

    def test_the_program_behind_a_codex_shim_is_that_of_the_processor(self):
        self.add_program('codex.cmd')
        scope = self.programs / 'node_modules' / '@openai'
        for folder in ('codex/vendor/x86_64-pc-windows-msvc/codex',
                       'codex/node_modules/@openai/codex-win32-x64/vendor/x86_64-pc-windows-msvc/codex',
                       'codex-win32-x64/vendor/x86_64-pc-windows-msvc/codex',
                       'codex-win32-x64/vendor/x86_64-pc-windows-msvc/bin'):
            better = self.add_program('codex.exe', scope / folder)
            self.assertEqual(self.ask("windows_cli('codex')", INTEL), str(better))
        self.assertIsNone(self.ask("windows_cli('codex')", ARM))
        arm = self.add_program('codex.exe', scope / 'codex-win32-arm64/vendor/aarch64-pc-windows-msvc/bin')
        self.assertEqual(self.ask("windows_cli('codex')", ARM), str(arm))

    def test_an_agent_brings_node_along_and_is_installed_once(self):
        node = self.state / 'Program Files' / 'nodejs'
        self.play("'Machine'", json.dumps(f'C:\\Windows; ;{node}'))
        self.assertRefused(self.act('install', tool='claude'), '缺少 winget，请先安装 App Installer 或手动安装此组件')

        self.add_program('winget.exe')
        self.assertRefused(
            self.act('install', tool='claude'), 'Node.js 安装后仍无法找到 node/npm，请查看安装日志和远端安装目录')

        self.play('install --id OpenJS.NodeJS.LTS --exact', makes=[node / 'node.exe', node / 'npm.cmd'])
        self.assertRefused(self.act('install', tool='claude'), '安装后版本验证失败')

        prefix = str(self.home / '.local').replace('’', '’’')
        npm = f"npm.cmd' 'install' '--global' '--prefix' '{prefix}' '@anthropic-ai/claude-code@2.1.303'"
        self.play(npm, makes=[self.home / '.local' / 'claude.cmd'])
        self.play("claude.cmd' '--version'", '2.1.303 (Claude Code)')
        self.assertHolds(self.act('install', tool='claude'), ok=True, version='2.1.303', reused=None)
        self.assertHolds(self.act('install', tool='claude'), ok=True, reused=True)
        self.assertEqual((len(self.calls('winget')), len(self.calls(npm))), (2, 2))

    def test_the_refreshed_search_path_names_each_folder_once(self):
        self.play("'Machine'", json.dumps(f' C:\\Tools ;;c:\\tools;{str(self.programs).upper()};D:\\明'))
        folders = self.ask("windows_refresh_path() or os.environ['PATH']").split(';')
        local = self.home / '.local'
        self.assertEqual(folders, [str(local), str(self.programs), str(local / 'bin'), 'C:\\Tools', 'D:\\明'])

        for answer in ('null', 'no JSON', json.dumps('a\0b'), json.dumps('a' * 131073)):
            self.play("'Machine'", answer)
            self.assertRefused(self.act('install', tool='codex'), '无法刷新 Windows 工具路径')

    def test_no_quote_ends_a_quoted_value(self):
        self.assertEqual(self.ask('''windows_quote("a'b‘c’d‚e‛f")'''), "'a''b‘‘c’’d‚‚e‛‛f'")

    def test_performance(self):
        drives = [{'DeviceID': 'C:', 'Size': 1000, 'FreeSpace': 300},
                  {'DeviceID': 'E:', 'Size': None, 'FreeSpace': None}]
        sample = {'load': 12.5, 'visible': 8, 'free': 2, 'uptime': 90061.7, 'drives': drives}
        self.play('Win32_OperatingSystem', json.dumps(sample))
        self.assertHolds(
            self.act('performance')['performance'], cpuPercent=12.5, uptimeSeconds=90061, network=[],
            memory={'totalBytes': 8192, 'usedBytes': 6144},
            disks=[{'path': 'C:', 'totalBytes': 1000, 'freeBytes': 300, 'usedBytes': 700},
                   {'path': 'E:', 'totalBytes': 0, 'freeBytes': 0, 'usedBytes': 0}])

    def test_codex_and_docker_are_the_host_scripts(self):
        reply = self.act('configure-codex', model='gpt-5', effort='high', permission='read-only')
        self.assertEqual(self.act('detect')['codex'], reply['codex'])
        self.assertHolds(self.act('docker')['docker'], containers=[], canInstall=False)

    def test_refusals(self):
        elsewhere = '此操作在 Windows 原生暂不可用，请使用 WSL2'
        cases = [
            ('configure-tmux', {}, elsewhere),
            ('github-status', {}, elsewhere),
            ('management-jobs', {}, elsewhere),
            ('docker', {'operation': 'daemon', 'verb': 'stop'}, 'Windows Docker 服务请在 Docker Desktop 管理'),
            ('install', {'tool': 'tmux'}, '此组件请在 WSL2 安装；Windows 原生不使用 tmux，CC Switch 可手动安装后检测'),
            ('install', {'tool': 'vim'}, '安装组件无效'),
            ('detect', {'_agentPort': 65536}, 'Agent 端口无效'),
            ('detect', {'_agentPort': True}, 'Agent 端口无效'),
        ]
        for action, body, error in cases:
            with self.subTest(action=action, body=body):
                self.assertRefused(self.act(action, **body), error)
        self.assertEqual(self.calls(), [])
