# The native Windows forms of the remote setup actions; the deploy is in remote_windows_deploy.py.
#
# The native part puts both files ahead of its host setup script (desktop/node/host_setup/) and runs them
# as one program. So the top level only defines things, and that script's names (`run`, `require`, `HOME`…)
# are used inside functions alone.

import base64
import json
import os
import platform
import re
import time
from pathlib import Path

# Left alone, PowerShell goes on after a failed cmdlet and ends with status 0, writes progress and errors
# as XML, and prints in the system's code page.
WINDOWS_SCRIPT = '''$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
try {{
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
{}
}} catch {{
[Console]::Error.WriteLine($_.Exception.Message)
exit 1
}}
'''

WINDOWS_SEARCH_PATH = '''
$machine = [Environment]::GetEnvironmentVariable('Path', 'Machine')
$user = [Environment]::GetEnvironmentVariable('Path', 'User')
ConvertTo-Json -InputObject ([Environment]::ExpandEnvironmentVariables($machine + ';' + $user))
'''

WINDOWS_PERFORMANCE = '''
$system = Get-CimInstance Win32_OperatingSystem
$load = Get-CimInstance Win32_Processor | Measure-Object -Property LoadPercentage -Average
$drives = Get-CimInstance Win32_LogicalDisk -Filter 'DriveType=3'
ConvertTo-Json -Depth 3 -Compress -InputObject @{
  load = $load.Average
  visible = $system.TotalVisibleMemorySize
  free = $system.FreePhysicalMemory
  uptime = ((Get-Date) - $system.LastBootUpTime).TotalSeconds
  drives = @($drives | Select-Object -Property @('DeviceID', 'Size', 'FreeSpace'))
}
'''


def windows_dispatch(body):
    action = body.get('action')
    if action == 'detect':
        return windows_detect(body.get('_agentPort', 18866))
    if action == 'install':
        return windows_install(body.get('tool'))
    if action == 'deploy':
        return windows_deploy(body)
    if action == 'configure-codex':
        return configure_codex(body)
    if action == 'performance':
        return windows_performance()
    if action == 'docker':
        require(body.get('operation') != 'daemon', 'Windows Docker 服务请在 Docker Desktop 管理')
        return docker_manage(body)
    raise SetupError('此操作在 Windows 原生暂不可用，请使用 WSL2')


def windows_detect(port):
    checked_port(port)
    names = ('codex', 'claude', 'cc-switch', 'node', 'npm', 'docker')
    tools = {name: windows_version(name) for name in names}
    tools['tmux'] = {'installed': False, 'supported': False, 'version': 'WSL2'}
    tools['python'] = python_status()
    tools['cc-switch']['supported'] = False
    daemon = tools['docker']['installed'] and docker_answers([windows_cli('docker')])
    tools['docker'].update(daemon=daemon, access='direct' if daemon else 'unavailable')
    return {
        'ok': True,
        'system': system_record('Windows', os.environ.get('USERNAME', '')),
        'tools': tools,
        'providers': providers(),
        'codex': codex_parameters(),
        'service': dict(connector_health(port), installed=windows_python().exists()),
    }


def windows_performance():
    sample = json.loads(windows_powershell(WINDOWS_PERFORMANCE, 30))

    def disk(drive):
        total, free = drive['Size'] or 0, drive['FreeSpace'] or 0  # a locked drive tells neither
        return {'path': drive['DeviceID'], 'totalBytes': total, 'freeBytes': free, 'usedBytes': total - free}

    total, free = sample['visible'] * 1024, sample['free'] * 1024
    return {'ok': True, 'performance': {
        'sampledAt': int(time.time()),
        'cores': os.cpu_count(),
        'cpuPercent': sample['load'],
        'loadAverage': [],
        'uptimeSeconds': int(sample['uptime']),
        'memory': {'totalBytes': total, 'usedBytes': total - free},
        'swap': {'totalBytes': 0, 'usedBytes': 0},
        'disks': [disk(drive) for drive in sample['drives']],
        'network': [],
    }}


def windows_install(tool):
    if tool == 'python':
        python = python_status()
        require(python['installed'], '需要 Python 3.10+ 和 venv，请通过安装入口修复')
        return {'ok': True, 'tool': tool, 'message': 'Python / venv 已验证', 'version': python['version']}
    if tool in ('tmux', 'cc-switch'):
        raise SetupError('此组件请在 WSL2 安装；Windows 原生不使用 tmux，CC Switch 可手动安装后检测')
    if tool in ('codex', 'claude'):
        return windows_install_agent(tool)
    if tool == 'docker':
        windows_winget('Docker.DockerDesktop')
        return {'ok': True, 'tool': tool, 'message': 'Docker Desktop 已安装；请在 Windows 启动并完成初始化后重新检测'}
    require(tool == 'node', '安装组件无效')
    windows_winget('OpenJS.NodeJS.LTS')
    windows_refresh_path()
    require(windows_has_node(), 'Node.js 安装后仍无法找到 node/npm，请查看安装日志和远端安装目录')
    windows_call(windows_cli('node'), ['--version'], 30)
    return {'ok': True, 'tool': tool, 'message': 'Node.js 已安装并刷新环境，继续安装'}


def windows_install_agent(tool):
    status = windows_version(tool)
    if is_working(status):
        return dict(status, ok=True, tool=tool, reused=True)
    if not windows_has_node():
        windows_refresh_path()  # the SSH service keeps the search path that it was started with
    if not windows_has_node():
        windows_install('node')
    windows_call_by_powershell(windows_cli('npm'), npm_install_words(tool), 360)
    return verified(tool, windows_version(tool))


def windows_has_node():
    return windows_cli('node') and windows_cli('npm')


def windows_winget(package):
    winget = windows_cli('winget')
    require(winget, '缺少 winget，请先安装 App Installer 或手动安装此组件')
    run([winget, 'install', '--id', package, '--exact', '--silent', '--accept-package-agreements',
         '--accept-source-agreements', '--disable-interactivity'], 600)


def windows_refresh_path():
    try:
        fetched = json.loads(windows_powershell(WINDOWS_SEARCH_PATH, 30))
    except ValueError:
        fetched = None
    usable = isinstance(fetched, str) and len(fetched) <= 131072 and '\0' not in fetched
    require(usable, '无法刷新 Windows 工具路径')
    folders = {}
    for folder in [str(HOME / '.local')] + windows_list(os.environ.get('PATH', '') + ';' + fetched):
        folders.setdefault(folder.lower(), folder)
    os.environ['PATH'] = ';'.join(folders.values())


def windows_list(text):
    return [entry.strip() for entry in text.split(';') if entry.strip()]


def windows_version(name):
    path = windows_cli(name)
    if not path:
        return {'installed': False, 'version': '', 'supported': name != 'tmux'}
    return installed_tool(lambda: windows_call(path, ['--version'], 15))


def windows_cli(name):
    # Not shutil.which: on Windows it looks into the working folder first, and some versions take the
    # `sh` script without an ending that npm puts beside each shim.
    endings = windows_list(os.environ.get('PATHEXT', '.com;.exe;.bat;.cmd').lower())
    folders = windows_list(os.environ.get('PATH', ''))
    path = windows_first_file(Path(folder.strip('"'), name + end) for folder in folders for end in endings)
    if name == 'codex' and path and windows_is_shim(path):
        return windows_native_codex(Path(path).parent)
    return path


def windows_native_codex(shim_folder):
    """The program behind npm's shim: the connector must start it, and end it, without a shell in between."""
    if platform.machine().lower() in ('arm64', 'aarch64'):
        triplet, package = 'aarch64-pc-windows-msvc', 'codex-win32-arm64'
    else:
        triplet, package = 'x86_64-pc-windows-msvc', 'codex-win32-x64'
    scope = shim_folder / 'node_modules' / '@openai'
    packages = (scope / package, scope / 'codex' / 'node_modules' / '@openai' / package, scope / 'codex')
    vendors = (folder / 'vendor' / triplet for folder in packages)
    return windows_first_file(vendor / sub / 'codex.exe' for vendor in vendors for sub in ('bin', 'codex'))


def windows_first_file(paths):
    return next((str(path) for path in paths if os.path.isfile(path)), None)


def windows_is_shim(path):
    return path.lower().endswith(('.cmd', '.ps1', '.bat'))


def windows_call(program, words, timeout):
    if windows_is_shim(program):
        return windows_call_by_powershell(program, words, timeout)
    return run([program] + words, timeout)


def windows_call_by_powershell(program, words, timeout):
    call = ' '.join(windows_quote(word) for word in [program] + words)
    # A warning on standard error must not end the call. A program that is missing still does.
    return windows_powershell(f"$ErrorActionPreference = 'Continue'\n& {call}\nexit $LASTEXITCODE", timeout)


def windows_powershell(script, timeout=180, **values):
    """Runs a script, with `values` as its variables, and gives its output."""
    variables = [f'${name} = {windows_quote(value)}' for name, value in values.items()]
    script = '\n'.join(variables + [script.strip()])
    encoded = base64.b64encode(WINDOWS_SCRIPT.format(script).encode('utf-16-le')).decode()
    command = ['powershell.exe', '-NoLogo', '-NoProfile', '-NonInteractive', '-EncodedCommand', encoded]
    return run(command, timeout, shown=script).strip()


def windows_quote(value):
    """PowerShell takes the four typographic single quotes for the plain one, so they are doubled too."""
    return "'" + re.sub("(['\u2018-\u201b])", r'\1\1', str(value)) + "'"
