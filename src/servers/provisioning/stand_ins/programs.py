"""Every program of the made-up Windows. Each records its call, and does what the test has told it to.
Left alone, PowerShell plays the task scheduler, and the two Pythons do all but build and download."""

import base64
import json
import os
import re
import shlex
import signal
import socket
import subprocess
import sys
import time
from pathlib import Path

QUOTE = "['\u2018-\u201b]"
VARIABLE = re.compile(rf"^\$(\w+) = '((?:(?!{QUOTE}).|{QUOTE}{{2}})*)'$", re.M)


def make_program(path):
    path.parent.mkdir(parents=True, exist_ok=True)
    command = shlex.join([sys.executable, '-S', '-B', __file__, path.name])
    path.write_text(f'#!/bin/sh\nexec {command} "$@"\n')
    path.chmod(0o755)
    return path


def main(name, *words):
    is_powershell = name == 'powershell.exe'
    if is_powershell:
        assert words[:-1] == ('-NoLogo', '-NoProfile', '-NonInteractive', '-EncodedCommand')
    call = base64.b64decode(words[-1]).decode('utf-16-le') if is_powershell else ' '.join([name, *words])
    with open(STATE / 'calls', 'a+') as record:
        record.seek(0)
        earlier = [json.loads(line) for line in record]
        print(json.dumps(call), file=record)

    for play in json.loads((STATE / 'plays').read_text()):
        if play['words'] in call and sum(play['words'] in old for old in earlier) >= play['after']:
            for path in play['makes']:
                make_program(Path(path))
            print(play['output'])
            return fail(play['error'], call) if play['error'] else None
    if is_powershell:
        powershell(call)
    elif name == 'base-python':
        make_program(Path(words[-1], 'Scripts', 'python.exe'))
    elif name == 'python.exe' and words[1:3] != ('-m', 'pip'):
        os.execv(sys.executable, [sys.executable, '-S', '-B', *words])


def fail(message, call):
    print(message, file=sys.stderr)
    # A failed cmdlet ends a script only if the script has asked for that.
    goes_on = sys.argv[1] == 'powershell.exe' and not call.startswith("$ErrorActionPreference = 'Stop'")
    sys.exit(0 if goes_on else 1)


def powershell(script):
    values = {name: re.sub(f'{QUOTE}({QUOTE})', r'\1', text) for name, text in VARIABLE.findall(script)}
    task_file, pid_file = STATE / 'task', STATE / 'pid'
    if 'Register-ScheduledTask' in script:
        task_file.write_text(json.dumps(values))
    task = json.loads(task_file.read_text()) if task_file.exists() else None

    if '.User.Value' in script:
        print('S-1-5-21-1-2-3-1001')
    if "'missing'" in script:
        print('present' if task else 'missing')
    if 'Unmanaged connector task' in script:
        if not task:
            fail('No MSFT_ScheduledTask objects found', script)
        if any(task[field] != values[field] for field in ('name', 'python', 'arguments')):
            fail('Unmanaged connector task', script)
    if 'Set-Acl' in script:
        for pair in json.loads(Path(values['list']).read_text()):
            os.chmod(pair['target'], os.stat(pair['source']).st_mode)
    if 'Stop-Process' in script and pid_file.exists():
        os.kill(int(pid_file.read_text()), signal.SIGKILL)
        pid_file.unlink()
        while listens(task):
            time.sleep(0.01)
    if 'Start-ScheduledTask' in script:
        command = [task['python'], *shlex.split(task['arguments'])]
        process = subprocess.Popen(command, cwd=task['root'], start_new_session=True)
        # The module's own waits are shortened, so this one takes as long as the machine needs.
        while process.poll() is None and not listens(task):
            time.sleep(0.01)
        if process.returncode is None:
            pid_file.write_text(str(process.pid))


def listens(task):
    port = re.search(r'port=(\d+)', Path(task['root'], 'run-connector.py').read_text()).group(1)
    with socket.socket() as probe:
        return probe.connect_ex(('127.0.0.1', int(port))) == 0


if __name__ == '__main__':
    STATE = Path(os.environ['STAND_INS'])
    main(*sys.argv[1:])
