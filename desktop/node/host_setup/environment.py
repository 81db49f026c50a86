# "detect": what the host has.

import getpass
import importlib.util
import platform
import re
import shutil
import sys
from concurrent.futures import ThreadPoolExecutor

VERSION_UNKNOWN = '版本检测失败'


def detect(body):
    port = agent_port(body)
    names = ['tmux', 'codex', 'claude', 'cc-switch', 'node', 'npm']
    with ThreadPoolExecutor(len(names) + 1) as pool:
        docker = pool.submit(docker_status)
        tools = dict(zip(names, pool.map(tool_status, names)))
    service = connector_health(port)
    return {
        'ok': True,
        'system': system_record(platform.system(), getpass.getuser()),
        'tools': dict(tools, python=python_status(), docker=docker.result()),
        'service': dict(service, installed=service['online'] or token_file().exists()),
        'codex': codex_parameters(),
        'tmux': tmux_options(),
        'providers': providers(),
    }


def system_record(name, user):
    return {'name': name, 'arch': platform.machine(), 'user': user, 'python': platform.python_version()}


def python_status():
    # Debian ships `venv` without `ensurepip`, and without that it builds no environment.
    complete = all(importlib.util.find_spec(module) for module in ('venv', 'ensurepip'))
    return {'installed': sys.version_info >= (3, 10) and complete, 'version': platform.python_version()}


def tool_status(name):
    path = shutil.which(name)
    if not path:
        return {'installed': False, 'version': ''}
    return installed_tool(lambda: run([path, '-V' if name == 'tmux' else '--version'], 15))


def installed_tool(ask_version):
    """The record of a tool that is there, from whatever it says about itself."""
    try:
        found = re.search(r'\d+(\.\d+)+([-+][\w.]+)?', ask_version())
    except SetupError:
        return {'installed': True, 'version': VERSION_UNKNOWN}
    return {'installed': True, 'version': found.group() if found else '已安装'}


def is_working(tool):
    return tool['installed'] and tool['version'] != VERSION_UNKNOWN
