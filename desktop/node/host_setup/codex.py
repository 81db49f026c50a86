# Codex's defaults in its config.toml. Python can write no TOML, and before 3.11 read none: the file is cut
# into statements, and every one that is not ours stays as it is, comments and all.

import json
import os
import re
from pathlib import Path

CODEX_KEYS = ('model', 'model_reasoning_effort', 'sandbox_mode')
CODEX_EFFORTS = ('low', 'medium', 'high', 'xhigh', 'max', 'ultra')
CODEX_PERMISSIONS = ('read-only', 'workspace-write', 'danger-full-access')

TOML_TEXT = r'"(?:[^"\\\n]|\\.)*"|' r"'[^'\n]*'"
TOML_LONG_TEXT = r'"""(?:[^\\]|\\.)*?"{3,5}|' r"'''.*?'{3,5}"
TOML_TOKEN = re.compile(rf'{TOML_LONG_TEXT}|{TOML_TEXT}|#[^\n]*|[][{{}}\n]', re.S)


def configure_codex(body):
    model = body.get('model')
    require(isinstance(model, str) and len(model) <= 160 and model.isprintable(), '模型名称无效')
    require(body.get('effort') in CODEX_EFFORTS, '推理强度无效')
    require(body.get('permission') in CODEX_PERMISSIONS, '权限无效')
    wanted = dict(zip(CODEX_KEYS, (model.strip(), body['effort'], body['permission'])))

    text = read_text(codex_config())
    newline = '\r\n' if '\r\n' in text else '\n'
    top, tables = toml_statements(text)

    def assignment(key):
        value = wanted.pop(key)
        # Without a model of its own, Codex takes its default.
        return f'{key} = {json.dumps(value, ensure_ascii=False)}{newline}' if value else ''

    top = [assignment(toml_key(line)) if toml_key(line) in wanted else line for line in top]
    added = [assignment(key) for key in list(wanted)]
    # Above a "#:schema" line they would switch it off.
    at = 1 if top and top[0].startswith('#:') and top[0].endswith('\n') else 0
    atomic_write(codex_config(), ''.join(top[:at] + added + top[at:] + tables))
    wrote(codex_config())
    return {'ok': True, 'codex': codex_parameters()}


def codex_parameters():
    values = dict.fromkeys(CODEX_KEYS, '')
    for line in readable_codex_config()[0]:
        text = re.match(rf'[^=]*=\s*({TOML_TEXT})', line)
        if text and toml_key(line) in values:
            values[toml_key(line)] = re.sub(r'\\(["\\])', r'\1', text.group(1)[1:-1])
    return values


def providers():
    """The model suppliers that Codex knows, by id alone: their tables may hold keys."""
    heading = re.compile(r'\s*\[model_providers\.["\']?([\w-]+)["\']?\]')
    return [{'id': found.group(1)} for found in map(heading.match, readable_codex_config()[1]) if found]


def codex_home():
    return Path(os.environ.get('CODEX_HOME') or HOME / '.codex')


def codex_config():
    return codex_home() / 'config.toml'


def readable_codex_config():
    """A damaged file is no reason to fail a whole report."""
    try:
        return toml_statements(read_text(codex_config()))
    except (SetupError, OSError):
        return [], []


def toml_statements(text):
    """The statements above the first table, and those from there on. Joined, they are the text again."""
    text = text.lstrip('\ufeff')
    statements, begin, depth = [], 0, 0
    for token in TOML_TOKEN.finditer(text):
        depth += {'[': 1, '{': 1, ']': -1, '}': -1}.get(token.group(), 0)
        if token.group() == '\n' and depth == 0:
            statements.append(text[begin:token.end()])
            begin = token.end()
    require(depth == 0, 'Codex 的 config.toml 格式有误，未做任何更改；请先在服务器上修正')
    statements.append(text[begin:])
    first_table = next((at for at, line in enumerate(statements) if line.lstrip().startswith('[')), None)
    return (statements, []) if first_table is None else (statements[:first_table], statements[first_table:])


def toml_key(statement):
    found = re.match(r'\s*(["\']?)(\w+)\1\s*=', statement)
    return found and found.group(2)
