import json
import shlex
import shutil
import subprocess
import sys
import tempfile
import unittest
from pathlib import Path

SCRIPT = Path(__file__).with_name('remote_python.sh').read_text()


class RemotePython(unittest.TestCase):
    def provision(self, managers, user=0, sudo=None, python='echo checked', manager_status=0):
        """Feeds the script to dash as SSH does. Its PATH holds stand-ins alone: the tests may run as root."""
        folder = Path(tempfile.mkdtemp())
        self.addCleanup(shutil.rmtree, folder)
        self.temporary, programs, record = folder / 'tmp', folder / 'bin', folder / 'calls'
        self.temporary.mkdir()
        programs.mkdir()
        record.touch()
        (folder / 'json.py').write_text('raise SystemExit("a file of the user, and no module")')
        (programs / 'env').symlink_to(shutil.which('env'))

        def stand_in(name, body):
            (programs / name).write_text(f'#!/bin/sh\n{body}\n')
            (programs / name).chmod(0o755)

        stand_in('id', f'echo {user}')
        stand_in('python3', python)
        for name in managers:
            # It reads its input to the end, as one that asks a question would.
            call = f'echo ${{SUDO:-}} ${{DEBIAN_FRONTEND:-}} {name} "$@" >>{record}'
            stand_in(name, f'{call}\nwhile read -r line; do :; done\nexit {manager_status}')
        if sudo == 'passwordless':
            stand_in('sudo', '[ "$1" = -n ] && shift && [ "$1" = true ] && exit\n'
                             'exec env -i PATH="$PATH" SUDO=sudo "$@"')
        elif sudo:
            stand_in('sudo', 'exit 1')
        # dash reads ahead. The padding puts the check beyond what it has read when the manager starts.
        script = SCRIPT.replace('\npython3 -I', '\n' + '#\n' * 10000 + 'python3 -I')
        environment = {'PATH': str(programs), 'TMPDIR': str(self.temporary)}
        result = subprocess.run(
            [shutil.which('dash'), '-s'], input=script, env=environment, cwd=folder, capture_output=True,
            text=True)
        return result, record.read_text().splitlines()

    def test_the_first_manager_installs_and_the_check_follows(self):
        cases = {
            'apt-get': ['noninteractive apt-get update',
                        'noninteractive apt-get install -y python3 python3-venv'],
            'dnf': ['dnf install -y python3 python3-pip'],
            'yum': ['yum install -y python3 python3-pip'],
            'apk': ['apk add python3 py3-pip'],
            'pacman': ['pacman -S --needed --noconfirm python python-pip'],
            'zypper': ['zypper --non-interactive install python3 python3-pip'],
        }
        for at, (manager, expected) in enumerate(cases.items()):
            for user, prefix in ((0, ''), (1000, 'sudo ')):
                with self.subTest(manager=manager, user=user):
                    result, calls = self.provision(list(cases)[at:], user, 'passwordless')
                    self.assertEqual(calls, [prefix + call for call in expected])
                    self.assertEqual((result.returncode, result.stdout), (0, 'checked\n'))

    def test_it_refuses_before_any_change(self):
        cases = [
            (['apt-get'], 1000, None, 'Python installation requires root or passwordless sudo'),
            (['apt-get'], 1000, 'asks', 'Python installation requires root or passwordless sudo'),
            ([], 0, None, 'Unsupported package manager; install Python 3.10+ with venv manually'),
        ]
        for managers, user, sudo, message in cases:
            with self.subTest(message=message, sudo=sudo):
                result, calls = self.provision(managers, user, sudo)
                self.assertEqual((result.returncode, result.stderr.strip(), calls), (1, message, []))

    def test_it_stops_at_a_failing_manager(self):
        result, calls = self.provision(['apt-get'], manager_status=100)
        self.assertEqual((result.returncode, result.stdout, len(calls)), (100, '', 1))

    def test_an_old_python_is_no_success(self):
        older = 'import sys; sys.version_info = (3, 9, 2); exec(sys.argv[3])'
        result, _ = self.provision(['dnf'], python=f'exec {shlex.quote(sys.executable)} -I -c "{older}" "$@"')
        message = 'Repository Python is older than 3.10; install a supported Python before retrying'
        self.assertEqual((result.returncode, result.stdout, result.stderr.strip()), (1, '', message))

    def test_it_builds_a_real_environment_and_leaves_nothing_behind(self):
        result, _ = self.provision(['apk'], python=f'exec {shlex.quote(sys.executable)} "$@"')
        self.assertEqual(result.returncode, 0, result.stderr)
        reply = json.loads(result.stdout.splitlines()[-1])
        self.assertEqual(reply, {'ok': True, 'message': 'Python 3 / venv verified'})
        self.assertEqual(list(self.temporary.iterdir()), [])
