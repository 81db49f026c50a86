# Running commands, and telling the native part about them.

import collections
import contextlib
import json
import os
import re
import shlex
import signal
import subprocess
import tempfile
import time

LOG_LIMIT = 64 * 1024
LOGS = []

# `code` is None when the command could not be started or ran out of time.
Outcome = collections.namedtuple('Outcome', 'code output errors')


class SetupError(Exception):
    """Ends the action. Its message is for the user."""


def require(condition, message):
    if not condition:
        raise SetupError(message)


def on_windows():
    """The Windows module is put ahead of this script for native Windows hosts, and for no others."""
    return 'windows_dispatch' in globals()


def run(command, timeout=60, private_output=False, shown=None):
    """The output of a command that must succeed."""
    outcome = attempt(command, timeout, private_output, shown)
    if outcome.code == 0:
        return outcome.output
    # Docker tells why, and then names the container once more.
    errors = re.sub(r'\nError: failed to start containers: .*', '', outcome.errors)
    last_words = '' if private_output else last_line(errors) or last_line(outcome.output)
    raise SetupError(f'命令执行失败：{last_words[:300]}' if last_words else '命令执行失败，请查看执行日志')


def attempt(command, timeout=60, private_output=False, shown=None):
    """Runs a command that may fail, and logs it: under `shown`, if its own words would tell nothing."""
    command = [str(word) for word in command]
    entry = {'command': shown or ' '.join(shlex.quote(word) for word in command)}
    LOGS.append(entry)
    began = time.monotonic()
    outcome = execute(command, timeout)
    entry['durationMs'] = round((time.monotonic() - began) * 1000)
    entry['output'] = '（输出不予记录）' if private_output else shortened(outcome.output + outcome.errors)
    if outcome.code is not None:
        entry['exitCode'] = outcome.code
    return outcome


def execute(command, timeout, program=None):
    """`program` is what runs where the command's first word is only the name that it gets."""
    # Files, not pipes: a daemon that the command leaves behind would keep a pipe open for ever.
    with output_file() as output, output_file() as errors:
        try:
            process = subprocess.Popen(
                command, executable=program, stdin=subprocess.DEVNULL, stdout=output, stderr=errors,
                start_new_session=True)
        except OSError as error:
            return Outcome(None, '', f'无法运行 {command[0]}：{error.strerror}')
        try:
            code, overdue = process.wait(timeout), ''
        except subprocess.TimeoutExpired:
            code, overdue = None, f'\n超过 {timeout} 秒仍未结束'
            with contextlib.suppress(OSError):  # what runs under sudo is not ours to end
                if os.name == 'nt':
                    process.kill()
                else:
                    os.killpg(process.pid, signal.SIGKILL)
        output.seek(0)
        errors.seek(0)
        return Outcome(code, decoded(output.read()), decoded(errors.read()) + overdue)


def output_file():
    # In memory where that can be: one asks most about a host whose disk is full.
    with contextlib.suppress(OSError):
        return tempfile.TemporaryFile(dir='/dev/shm')
    return tempfile.TemporaryFile()


def note(text):
    """Logs a step that is no command."""
    LOGS.append({'output': shortened(text)})


def wrote(path):
    """Logs a file that has been written."""
    LOGS.append({'output': f'已写入 {path}', 'exitCode': 0})


def setup_progress(percent, label):
    emit(progress={'percent': percent, 'label': label})


def emit(**message):
    # A lost line must not stop an update halfway. The line break ahead ends a login banner that has none.
    with contextlib.suppress(OSError):
        print('\n@@vantle ' + json.dumps(message), flush=True)


def shortened(text):
    """The beginning and, at greater length, the end: that is where a command says what went wrong."""
    data = text.strip().encode('utf-8', 'replace')
    if len(data) <= LOG_LIMIT:
        return decoded(data)
    gap = '\n…（中间的输出已省略）…\n'.encode('utf-8')
    head = LOG_LIMIT // 4
    return (data[:head] + gap + data[head + len(gap) - LOG_LIMIT:]).decode('utf-8', 'ignore')


def decoded(data):
    return data.decode('utf-8', 'replace')


def last_line(text):
    return text.strip().rpartition('\n')[2].strip()
