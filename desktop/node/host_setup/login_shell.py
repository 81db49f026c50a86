# What the user's own login shell knows, and SSH does not give.

import contextlib
import os
import re
import signal
from pathlib import Path

LOGIN_LIMIT = 30
BECOME_SUBREAPER = 36


def enter_login_environment():
    """The user's own tools, and their settings, lie where their login shell would look."""
    if on_windows():
        separator, more = ';', [HOME / '.local', HOME / '.local' / 'bin']
    else:
        found = login_settings()
        separator, more = ':', [HOME / '.local' / 'bin', found.pop('PATH', None)]
        os.environ.update(found)
    os.environ['PATH'] = separator.join(str(part) for part in [os.environ.get('PATH')] + more if part)


def login_settings():
    shell = os.environ.get('SHELL', '/bin/sh')
    # The dash makes any kind of shell a login shell. Interactive too: that is where nvm and its kind set themselves up.
    command = ['-' + os.path.basename(shell), '-i', '-c', 'env']
    with ending_new_agents():
        outcome = execute(command, LOGIN_LIMIT, program=shell)
    if outcome.code is None:
        note(f'登录 shell 没有就绪，只在默认路径中查找工具：{last_line(outcome.errors)}')
    settings = re.findall(r'^(PATH|CODEX_HOME|XDG_CONFIG_HOME)=(.+)$', outcome.output, re.M)
    # An old Python without a locale takes no other letters than its own form of them.
    return {name: os.fsdecode(value.encode('utf-8')) for name, value in settings}


@contextlib.contextmanager
def ending_new_agents():
    """Many start files begin an ssh-agent, which would outlive us. It becomes our child, as the user's own never does."""
    adopt_orphans(True)
    try:
        yield
    finally:
        for process in Path('/proc').glob('[0-9]*/stat'):
            with contextlib.suppress(OSError):  # it has just ended
                found = re.match(r'(\d+) \(ssh-agent\) \S (\d+)', process.read_text())
                if found and int(found.group(2)) == os.getpid():
                    os.kill(int(found.group(1)), signal.SIGTERM)
        adopt_orphans(False)


def adopt_orphans(wanted):
    with contextlib.suppress(ImportError, OSError, AttributeError):  # Linux alone knows it
        import ctypes
        ctypes.CDLL(None).prctl(BECOME_SUBREAPER, int(wanted), 0, 0, 0)
