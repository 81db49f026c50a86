# Changing the user's files: whole or not at all, and only the part that is ours.

import contextlib
import os
import re
import shutil
import tempfile
from pathlib import Path

HOME = Path.home()
ROOT = HOME / '.local' / 'share' / 'vantle-agent'

BLOCK_BEGIN = '# >>> Vantle Agent >>>'
BLOCK_END = '# <<< Vantle Agent <<<'


def read_text(path):
    """A file's text with its own line ends; empty when there is no such file."""
    try:
        return path.read_bytes().decode('utf-8')
    except FileNotFoundError:
        return ''
    except UnicodeDecodeError:
        raise SetupError(f'{path} 不是 UTF-8 文本，未做任何更改')


def atomic_write(path, text):
    """A new file is the user's alone. An old one keeps its rights and owner, and a link to it stays one."""
    path = Path(os.path.realpath(path))
    path.parent.mkdir(parents=True, exist_ok=True)
    try:
        handle, draft = tempfile.mkstemp(dir=path.parent, prefix=f'.{path.name}.')
    except PermissionError as error:
        error.filename = str(path)  # nobody knows the draft
        raise
    try:
        with open(handle, 'wb') as file:
            file.write(text.encode('utf-8'))
            file.flush()
            os.fsync(handle)
        if path.exists() and os.name != 'nt':
            shutil.copymode(path, draft)
            with contextlib.suppress(PermissionError):
                os.chown(draft, path.stat().st_uid, path.stat().st_gid)
        os.replace(draft, path)
    except BaseException:
        os.unlink(draft)
        raise


def split_block(path):
    """Our marked block of a file, and all the rest."""
    text = read_text(path)
    begin, end = re.escape(BLOCK_BEGIN), re.escape(BLOCK_END)
    found = re.search(rf'^{begin}\r?\n((?:(?!{begin}).)*?)^{end}\r?$\n?', text, re.M | re.S)
    return (found.group(1), text[:found.start()] + text[found.end():]) if found else ('', text)


def write_block(path, lines, at_top=False):
    block = '\n'.join([BLOCK_BEGIN] + lines + [BLOCK_END, ''])
    rest = split_block(path)[1]
    if at_top:
        atomic_write(path, block + rest)
    else:
        atomic_write(path, rest + ('\n' if rest and not rest.endswith('\n') else '') + block)
