# "install": one tool a run. Python itself is installed by `remote_python`, since this script needs it.

import contextlib
import os
import re
import shutil

NPM_PACKAGES = {'codex': '@openai/codex', 'claude': '@anthropic-ai/claude-code@2.1.303'}

PACKAGE_MANAGERS = {
    'apt-get': ['env', 'DEBIAN_FRONTEND=noninteractive', 'apt-get', 'install', '-y'],
    'dnf': ['dnf', 'install', '-y'],
    'yum': ['yum', 'install', '-y'],
    'apk': ['apk', 'add'],
    'pacman': ['pacman', '-S', '--needed', '--noconfirm'],
    'zypper': ['zypper', '--non-interactive', 'install'],
}

PACKAGE_FACTS = {
    'apt-get': ['apt-cache', 'show', '--no-all-versions'],
    'dnf': ['dnf', 'info'],
    'yum': ['yum', 'info'],
    'pacman': ['pacman', '-Si'],
    'zypper': ['zypper', 'info'],
}


def install(body):
    tool = body.get('tool')
    require(tool != 'cc-switch', 'CC Switch 请手动安装后重新检测')
    require(tool in ('tmux', 'docker', 'codex', 'claude'), '安装组件无效')
    wait_for_other_installs()
    status = tool_status(tool)
    if is_working(status):
        return dict(status, ok=True, tool=tool, reused=True)
    if tool == 'tmux':
        install_packages('tmux')
    elif tool == 'docker':
        install_docker()
    else:
        if not (shutil.which('node') and shutil.which('npm')):
            install_packages('nodejs', 'npm')
        run(['npm'] + npm_install_words(tool), 360)
    return verified(tool, tool_status(tool))


def wait_for_other_installs():
    """An install goes on when its line is lost. Whoever asks again waits for it, and then finds the tool."""
    import fcntl  # Windows has none
    with contextlib.suppress(OSError):  # some network disks know no locks
        fcntl.flock(os.open(HOME, os.O_RDONLY), fcntl.LOCK_EX)  # until this script ends


def npm_install_words(tool):
    return ['install', '--global', '--prefix', HOME / '.local', NPM_PACKAGES[tool]]


def verified(tool, status):
    require(is_working(status), '安装后版本验证失败')
    return dict(status, ok=True, tool=tool)


def install_docker():
    install_packages('docker.io' if package_manager() == 'apt-get' else 'docker')
    # Not every system starts it by itself. If it won't start, the report says so and the log says why.
    attempt(as_root(service_command('start')), 120)


def install_packages(*names):
    run(package_installer() + list(names), 600)


def package_installer():
    """The command that installs the packages named after it, ready to run."""
    manager = package_manager()
    require(manager, '未找到支持的软件包管理器，请手动安装后重新检测')
    command = as_root(PACKAGE_MANAGERS[manager])
    if manager == 'apt-get':
        # One dead source fails the refresh, and need not fail the install.
        attempt(as_root(['apt-get', 'update']), 300)
    return command


def offered_version(name):
    """The first number of the version that would be installed; 0 where that is not known."""
    ask = PACKAGE_FACTS.get(package_manager())
    facts = attempt(['env', 'LC_ALL=C'] + ask + [name], 60).output if ask else ''
    found = re.search(r'^Version *: *(?:\d+:)?(\d+)', facts, re.M)
    return int(found.group(1)) if found else 0


def package_manager():
    return next((name for name in PACKAGE_MANAGERS if shutil.which(name)), None)


def as_root(command):
    require(may_be_root(), '此操作需要 root 或免密 sudo 权限')
    return command if os.geteuid() == 0 else ['sudo', '-n'] + command


def may_be_root():
    return os.geteuid() == 0 or execute(['sudo', '-n', 'true'], 15).code == 0
