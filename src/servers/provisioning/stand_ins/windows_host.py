"""A Windows host for the tests. Only Windows itself is made up (programs.py, PRELUDE): the files, the lock,
the port, the token, the launcher and the connector's process are real."""

import base64
import contextlib
import hashlib
import io
import json
import os
import shutil
import signal
import socket
import subprocess
import sys
import tempfile
import unittest
import zipfile
from pathlib import Path

from stand_ins.programs import make_program

HERE = Path(__file__).parent
HOST_SCRIPT = HERE.parents[3] / 'desktop' / 'node' / 'host_setup'
SOURCES = [HERE.parent / 'remote_windows.py', HERE.parent / 'remote_windows_deploy.py']
PROGRAM = '\n'.join(path.read_text('utf-8') for path in SOURCES + sorted(HOST_SCRIPT.glob('*.py')))

# Runs between the program and its call. By then `subprocess` is loaded, which takes an `msvcrt` for Windows.
PRELUDE = '''
import fcntl, types
sys.modules['msvcrt'] = types.SimpleNamespace(
    LK_NBLCK=fcntl.LOCK_EX | fcntl.LOCK_NB, locking=lambda file, mode, size: fcntl.flock(file, mode))
os.pathsep = ';'
sys.executable = os.path.join(os.environ['STAND_INS'], 'bin', 'base-python')
time.sleep = lambda seconds, sleep=time.sleep: sleep(min(seconds, 0.002))
'''

API = '''import os
from pathlib import Path

VERSION = '{version}'


def app(path, authorization):
    if path == '/health':
        return 200, {{'ok': True, 'version': VERSION}}
    token = Path(os.environ['VANTLE_DATA'], 'access-token').read_text().strip()
    return (200, {{'version': VERSION}}) if authorization == 'Bearer ' + token else (401, {{}})
'''


def package(version, more_api='', **files):
    """A tiny connector, as the native part sends it. Further files go into its server folder."""
    files = {f'server/{name}': text for name, text in files.items()}
    files.update({'server/api.py': API.format(version=version) + more_api, 'VERSION': version + '\n'})
    data = io.BytesIO()
    with zipfile.ZipFile(data, 'w') as archive:
        for name, text in {**files, 'requirements.lock': 'uvicorn==0.30.0\n'}.items():
            archive.writestr(name, text)
    data = data.getvalue()
    return {'zip': base64.b64encode(data).decode(), 'sha256': hashlib.sha256(data).hexdigest()}


class WindowsTest(unittest.TestCase):
    maxDiff = None

    @classmethod
    def setUpClass(cls):
        cls.scripts = set()

    @classmethod
    def tearDownClass(cls):
        """Whatever PowerShell was given must at least be PowerShell."""
        # Without the flag, Node spends ten seconds on optimising the grammar before it ends.
        parser = ['node', '--liftoff-only', HERE / 'parse-powershell.mjs']
        result = subprocess.run(parser, input=json.dumps(list(cls.scripts)), capture_output=True, text=True)
        assert result.returncode == 0, result.stderr

    def setUp(self):
        self.state = Path(tempfile.mkdtemp()).resolve()
        self.addCleanup(self.end)
        self.home = self.state / 'Li 明’s home'
        self.root = self.home / '.local' / 'share' / 'vantle-agent'
        self.programs = self.state / 'bin'
        self.home.mkdir()
        self.plays = []
        for name in ('powershell.exe', 'icacls', 'base-python'):
            self.add_program(name)
        with socket.socket() as free:
            free.bind(('127.0.0.1', 0))
            self.port = free.getsockname()[1]

    def end(self):
        self.scripts.update(call for call in self.calls() if call.startswith('$'))
        self.kill_connector()
        shutil.rmtree(self.state)

    def add_program(self, name, folder=None):
        return make_program((folder or self.programs) / name)

    def play(self, words, output='', error=None, after=0, makes=()):
        """What a program or script whose text holds `words` does, once it has run well `after` times."""
        makes = [str(path) for path in makes]
        self.plays.insert(0, dict(words=words, output=output, error=error, after=after, makes=makes))

    def calls(self, words=''):
        record = self.state / 'calls'
        calls = map(json.loads, record.read_text().splitlines()) if record.exists() else []
        return [call for call in calls if words in call]

    def kill_connector(self):
        with contextlib.suppress(FileNotFoundError, ProcessLookupError):
            record = self.state / 'pid'
            os.kill(int(record.read_text()), signal.SIGKILL)
            record.unlink()

    def act(self, action, prelude='', **body):
        """Runs an action as the native part does, and gives its reply. Its points are in `progress`."""
        body = json.dumps({'action': action, '_agentPort': self.port, **body})
        (self.state / 'plays').write_text(json.dumps(self.plays))
        environment = {
            'HOME': str(self.home), 'USERNAME': '明', 'LANG': 'C.UTF-8', 'STAND_INS': str(self.state),
            'PATH': f'{self.programs};', 'PYTHONPATH': str(HERE / 'site'),
            'http_proxy': 'http://127.0.0.1:9',  # no question to the connector may go there
        }
        source = f"{PROGRAM}\n{PRELUDE}\n{prelude}\nmain('{base64.b64encode(body.encode()).decode()}')\n"
        result = subprocess.run(
            [sys.executable, '-S', '-'], input=source.encode(), env=environment, capture_output=True)
        self.assertEqual(result.stderr.decode(), '')
        lines = result.stdout.decode().split('\n')
        messages = [json.loads(line.partition(' ')[2]) for line in lines if line.startswith('@@vantle ')]
        self.progress = [message['progress']['percent'] for message in messages if 'progress' in message]
        return messages[-1]['reply']

    def assertHolds(self, record, **fields):
        self.assertEqual({name: record.get(name) for name in fields}, fields, record)

    def assertRefused(self, reply, error):
        self.assertHolds(reply, ok=False, error=error)
