# "configure-tmux": a marked block at the end of tmux's configuration, where it has the last word.

import os
from pathlib import Path

import re

TMUX_OPTION = re.compile(r'^\s*set(?:-option)?\s+-g\s+(history-limit|mouse|status|prefix)\s+["\']?([\w-]+)', re.M)


def configure_tmux(body):
    history, prefix = body.get('history'), body.get('prefix')
    require(type(history) is int and 1000 <= history <= 200000, '历史行数应在 1000 到 200000 之间')
    require(prefix in ('C-b', 'C-a'), 'tmux 前缀无效')
    require(all(isinstance(body.get(switch), bool) for switch in ('mouse', 'status')), 'tmux 参数无效')
    lines = [
        f'set -g history-limit {history}',
        f'set -g mouse {"on" if body["mouse"] else "off"}',
        f'set -g status {"on" if body["status"] else "off"}',
        f'set -g prefix {prefix}',
        f'bind {prefix} send-prefix',
    ]
    for path in tmux_configs():
        write_block(path, lines)
        wrote(path)
    # A tmux that runs reads no file again. It gets our lines alone: the user's may not bear repeating.
    if execute(['tmux', 'has-session'], 15).code == 0:
        run(['tmux'] + ' ; '.join(lines).split(), 15)
    return {'ok': True}


def tmux_options():
    """What the user's files say of the same options. A damaged one is no reason to fail a whole report."""
    found = {}
    for path in tmux_configs():
        try:
            found.update(TMUX_OPTION.findall(read_text(path)))
        except (SetupError, OSError):
            pass
    options = {name: found[name] != 'off' for name in ('mouse', 'status') if name in found}
    if found.get('history-limit', '').isdigit():
        options['history'] = int(found['history-limit'])
    if found.get('prefix') in ('C-b', 'C-a'):
        options['prefix'] = found['prefix']
    return options


def tmux_configs():
    """The user's files, in tmux's order. It reads each that is there, and older versions only the first name."""
    homes = dict.fromkeys([os.environ.get('XDG_CONFIG_HOME'), str(HOME / '.config')])
    files = [HOME / '.tmux.conf'] + [Path(home, 'tmux', 'tmux.conf') for home in homes if home]
    return [path for path in files if path.exists()] or files[:1]
