# "deploy" on native Windows: installs the connector as a scheduled task of the user's, finds it again,
# updates it file by file, or gives it back a task that has gone. No path touches a service that it does
# not know for its own. Joined with remote_windows.py, and under the same rules.

import contextlib
import filecmp
import glob
import hashlib
import json
import os
import re
import secrets
import shutil
import socket
import subprocess
import tempfile
import time
from pathlib import Path

WINDOWS_PORT_TAKEN = 'Agent 端口已被其他服务使用，未替换任何现有服务'
WINDOWS_NOT_STARTED = '连接服务启动验证失败'

# A later deploy knows the launcher by the beginning of its last line, and by its one port setting.
WINDOWS_LAUNCHER_MARK = "uvicorn.run('api:app',host='127.0.0.1'"
WINDOWS_LAUNCHER = '''import json
import os
import sys
from pathlib import Path

root = Path(__file__).resolve().parent
os.environ.update(json.loads((root / 'environment.json').read_text(encoding='utf-8')))
sys.path.insert(0, str(root / 'server'))
sys.stdout = sys.stderr = open(root / 'connector.log', 'a', encoding='utf-8', buffering=1)

import uvicorn

''' + WINDOWS_LAUNCHER_MARK + ',port={})\n'

WINDOWS_IMPORT_TEST = '''import os, sys
os.environ['VANTLE_DATA'] = sys.argv[2]
sys.path.insert(0, sys.argv[1])
import api'''

WINDOWS_REGISTER_TASK = '''
$user = [Security.Principal.WindowsIdentity]::GetCurrent()
$rights = New-Object Security.Principal.WindowsPrincipal $user
$logon = 'Interactive'
$triggers = @(New-ScheduledTaskTrigger -AtLogOn -User $user.Name)
if ($rights.IsInRole([Security.Principal.WindowsBuiltInRole]::Administrator)) {
  $logon = 'S4U'
  $triggers += New-ScheduledTaskTrigger -AtStartup
}
$limits = @{
  ExecutionTimeLimit = [TimeSpan]::Zero
  RestartCount = 999
  RestartInterval = [TimeSpan]::FromMinutes(1)
  AllowStartIfOnBatteries = $true
  DontStopIfGoingOnBatteries = $true
}
$definition = @{
  Action = New-ScheduledTaskAction -Execute $python -Argument $arguments -WorkingDirectory $root
  Principal = New-ScheduledTaskPrincipal -UserId $user.Name -LogonType $logon -RunLevel Limited
  Settings = New-ScheduledTaskSettingsSet @limits
  Trigger = $triggers
}
Register-ScheduledTask -TaskName $name -Force @definition | Out-Null
Start-ScheduledTask -TaskName $name
'''

# Among all tasks: asked by its name, a missing task and a failed query would be the same error.
WINDOWS_FIND_TASK = '''
$found = @(Get-ScheduledTask | Where-Object { $_.TaskName -eq $name })
if ($found.Count -eq 0) { 'missing' } else { 'present' }
'''

WINDOWS_CHECK_TASK = '''
$task = Get-ScheduledTask -TaskName $name
$actions = @($task.Actions)
if ($actions.Count -ne 1 -or $actions[0].Execute -ne $python -or $actions[0].Arguments -ne $arguments) {
  throw 'Unmanaged connector task'
}
'''

# By the port, not by stopping the task: that would take the agents' detached workers along. The listeners
# are filtered here, because asking for a port on which nothing listens is an error.
WINDOWS_STOP_LISTENERS = '''
$listeners = Get-NetTCPConnection -State Listen | Where-Object { $_.LocalPort -eq [int]$port }
$owners = @($listeners | Select-Object -ExpandProperty OwningProcess -Unique)
foreach ($owner in $owners) {
  $process = Get-CimInstance Win32_Process -Filter "ProcessId=$owner"
  $ours = $process.ExecutablePath -eq $python -or $process.ExecutablePath -eq $base
  $line = [string]$process.CommandLine
  if (-not $ours -or $line.IndexOf($launcher, [StringComparison]::OrdinalIgnoreCase) -lt 0) {
    throw 'Unmanaged connector process'
  }
}
foreach ($owner in $owners) { Stop-Process -Id $owner -Force }
'''

WINDOWS_START_TASK = '''
for ($waited = 0; $waited -lt 30; $waited++) {
  if ((Get-ScheduledTask -TaskName $name).State -ne 'Running') { break }
  Start-Sleep -Seconds 1
}
Start-ScheduledTask -TaskName $name
'''

WINDOWS_COPY_RIGHTS = '''
$files = Get-Content -LiteralPath $list -Raw -Encoding UTF8 | ConvertFrom-Json
foreach ($file in $files) {
  Set-Acl -LiteralPath $file.target -AclObject (Get-Acl -LiteralPath $file.source)
}
'''


def windows_deploy(body):
    has_agent = body.get('standalone') is True or windows_cli('codex') or windows_cli('claude')
    require(has_agent, '请先安装并登录 Codex CLI 或 Claude Code CLI')
    port = agent_port(body)
    managed = windows_managed_installation(port)

    def verify():
        return connector_version(port)

    if windows_listens(port):
        version = windows_running_version(verify)
        if body.get('update') is True:
            return windows_update(body, port, verify)
        return deploy_reply(port, version, reused=True)
    if managed:
        return windows_recover_missing_task(port, verify)
    return windows_fresh_install(body, port, verify)


def windows_running_version(verify):
    """The version of what listens on the port, which must be our connector."""
    require(token_file().exists(), WINDOWS_PORT_TAKEN)
    try:
        version = verify()
    except ConnectorRefusal as refusal:
        require(refusal.status not in (401, 403), '现有连接服务认证失败，请核对已保存的连接凭据')
        raise SetupError(f'现有连接服务检查失败（HTTP {refusal.status}），未执行更新')
    except (OSError, ValueError):
        raise SetupError('现有连接服务响应超时或返回无效，未执行更新；请稍后检验连接后重试')
    require(version, WINDOWS_PORT_TAKEN)
    return version


def windows_managed_installation(port):
    paths = (windows_launcher(), ROOT / 'environment.json')
    if not any(os.path.lexists(path) for path in paths):
        return False

    def read(path):
        with open(path, encoding='utf-8') as file:
            text = file.read(65537)
        if len(text) > 65536:
            raise ValueError('too long')
        return text

    try:
        launcher, environment = read(paths[0]), json.loads(read(paths[1]))
        same_data = Path(environment['VANTLE_DATA']).resolve() == (ROOT / 'data').resolve()
        recognised = same_data and WINDOWS_LAUNCHER_MARK in launcher
    except (OSError, ValueError, KeyError, TypeError):
        recognised = False
    require(recognised, '现有连接服务配置无法确认，已保留原服务；请检查安装与连接配置')
    ports = [int(number) for number in re.findall(r'\bport=(\d+)', launcher)]
    require(ports == [port], '现有连接服务端口与所选端口不一致，已保留原服务；请核对连接配置')
    return True


# A fresh install, and a task that has gone


def windows_fresh_install(body, port, verify):
    ROOT.mkdir(parents=True, exist_ok=True)
    sid = windows_powershell('[Security.Principal.WindowsIdentity]::GetCurrent().User.Value')
    require(re.fullmatch(r'S-1-[0-9-]+', sid), '无法确认 Windows 用户 SID')
    grants = [f'*{who}:(OI)(CI)F' for who in (sid, 'S-1-5-18')]
    run(['icacls', ROOT, '/inheritance:r', '/grant:r'] + grants, 60, private_output=True)

    setup_progress(25, '正在解压连接服务')
    with windows_setup_lock():
        # Another installer may have finished between the first look and the lock.
        require(not windows_managed_installation(port), '连接服务状态已变化，请重新检测后连接；已保留原服务')
        require(not windows_listens(port), WINDOWS_PORT_TAKEN)
        version = connector_bundle(body, ROOT)
        setup_progress(40, '正在安装 Python 运行环境与依赖')
        windows_install_dependencies()
        windows_write_configuration(port)
        task = windows_register_connector_task()
        failure = '计划任务未就绪，请检查任务计划程序和 connector.log；非管理员用户需保持 Windows 登录'
        windows_wait_for_version(verify, version, failure, web_port=port)
    return deploy_reply(port, version, taskName=task, message='Windows 计划任务与 SSH 加密转发已验证')


def windows_install_dependencies():
    try:
        ensure_venv_pip(ROOT / 'venv')
        quiet = ['--disable-pip-version-check', '--no-input', '--progress-bar', 'off']
        network = ['--timeout', '20', '--retries', '1']
        pip = [windows_python(), '-I', '-m', 'pip']
        run([*pip, 'install', *quiet, *network, '-r', ROOT / 'requirements.lock'], 420)
    except SetupError:
        raise SetupError('连接服务的 Python 依赖安装失败或下载超时，尚未注册启动任务；'
                         '请展开执行日志检查失败的依赖及下载源，修复网络后可重试安装')


def windows_write_configuration(port):
    if not token_file().exists():
        atomic_write(token_file(), secrets.token_urlsafe(32) + '\n')
    if not (ROOT / 'environment.json').exists():
        atomic_write(ROOT / 'environment.json', json.dumps({
            'PYTHONUTF8': '1',
            'VANTLE_DATA': str(ROOT / 'data'),
            'VANTLE_PROJECT_ROOTS': str(HOME),
            'CODEX_HOME': str(codex_home()),
            'CODEX_BIN': windows_cli('codex') or 'codex.exe',
            'CLAUDE_BIN': windows_cli('claude') or 'claude.exe',
            'PATH': os.environ.get('PATH', ''),
        }, indent=2))
    atomic_write(windows_launcher(), WINDOWS_LAUNCHER.format(port))


def windows_recover_missing_task(port, verify):
    with windows_setup_lock():
        require(windows_managed_installation(port), '连接服务配置已变化，请重新检测；已保留原服务')
        require(windows_task(WINDOWS_FIND_TASK) == 'missing',
                '现有连接服务启动任务仍存在或状态无法确认；已保留原服务，请检查任务状态和 connector.log')
        require(not windows_listens(port), '服务端口状态已变化，已保留原服务；请重新检测后连接')
        require(windows_python().exists() and token_file().exists(),
                '安装环境不完整，未注册启动任务；请检查 Python 环境和连接凭据')
        # Not the connector's own module: importing that would open its data.
        run([windows_python(), '-c', 'import uvicorn, fastapi, psutil'], 30)
        setup_progress(65, '正在恢复缺失的 Windows 启动任务')
        task = windows_register_connector_task()
        failure = '启动任务已恢复但服务未就绪，请查看 connector.log；原配置和数据保留'
        version = windows_wait_for_version(verify, None, failure, web_port=port)
    message = '已恢复缺失的启动任务并验证连接；原配置和数据保留，请检测是否需要更新'
    return deploy_reply(port, version, recovered=True, taskName=task, message=message)


def windows_register_connector_task():
    setup_progress(65, '正在注册并启动 Windows 常驻服务')
    windows_task(WINDOWS_REGISTER_TASK, 60, root=ROOT)
    return windows_task_name()


# An update


def windows_update(body, port, verify):
    began = time.monotonic()
    windows_task(WINDOWS_CHECK_TASK)
    # An environment's python.exe only starts its base interpreter, and that is the one that listens.
    question = 'import json, sys; print(json.dumps(sys._base_executable))'
    base = json.loads(run([windows_python(), '-c', question], 15))

    def stop():
        windows_stop_connector(port, base, verify)

    with windows_setup_lock():
        # Not mkdtemp: on Windows it may give the folder rights of its own, instead of those of ROOT.
        stage = ROOT / f'update-{secrets.token_hex(6)}'
        (stage / 'backup').mkdir(parents=True)
        setup_progress(25, '正在校验连接服务安装包')
        version = connector_bundle(body, stage)
        old_version = windows_running_version(verify)
        require(version_numbers(old_version), '无法识别远端版本，请重新检测')
        require(version_numbers(old_version) <= version_numbers(version), '远端连接服务版本较新，请先更新客户端')

        setup_progress(40, '正在检查 Python 运行环境')
        with tempfile.TemporaryDirectory() as data:
            run([windows_python(), '-X', 'utf8', '-c', WINDOWS_IMPORT_TEST, stage / 'server', data], 60)
        changes, unchanged = windows_compare(stage)

        setup_progress(55, f'正在准备 {len(changes)} 个变更文件，跳过 {unchanged} 个未变化文件')
        with windows_prepared([(source, target) for source, target, _ in changes], stage) as put_in_place:
            setup_progress(65, '正在重启连接服务，会话数据已保留')
            try:
                stop()
            except SetupError:
                # It may have been ended before the stop failed, and must not stay so.
                if not windows_listens(port):
                    windows_task(WINDOWS_START_TASK)
                raise
            try:
                put_in_place()
                windows_task(WINDOWS_START_TASK)
                setup_progress(85, '正在验证远端版本与连接')
                windows_wait_for_version(verify, version, WINDOWS_NOT_STARTED)
                verify_connector_web(port, stage / 'server')
                failure = None
            except Exception as error:
                failure = error
        if failure:
            note(f'新版本未能启动：{failure}')
            windows_roll_back(changes, stage, stop, verify, old_version)
            raise SetupError('更新失败，已恢复原连接服务')
        shutil.rmtree(stage, ignore_errors=True)

    return deploy_reply(
        port, version, updated=True, updatedFiles=len(changes), unchangedFiles=unchanged,
        durationMs=round((time.monotonic() - began) * 1000),
        message=f'连接服务已更新：替换 {len(changes)} 个文件，复用 {unchanged} 个未变化文件；配置与会话已保留')


def windows_compare(stage):
    """Each change as (source, target, its backup or None for a new file), and the number of equal files."""
    changes, unchanged = [], 0
    for source in sorted((stage / 'server').rglob('*')):
        relative = source.relative_to(stage / 'server')
        if not source.is_file() or '__pycache__' in relative.parts:
            continue
        target, backup = ROOT / 'server' / relative, stage / 'backup' / relative
        if not target.exists():
            changes.append((source, target, None))
        elif filecmp.cmp(source, target, shallow=False):
            unchanged += 1
        else:
            backup.parent.mkdir(parents=True, exist_ok=True)
            shutil.copy2(target, backup)
            changes.append((source, target, backup))
    return changes, unchanged


def windows_roll_back(changes, stage, stop, verify, old_version):
    try:
        stop()
        backups = [(backup, target) for _, target, backup in changes if backup]
        with windows_prepared(backups, stage) as put_back:
            put_back()
        for _, target, backup in changes:
            if not backup:
                windows_remove(target, *windows_cached_copies(target))
        windows_task(WINDOWS_START_TASK)
        windows_wait_for_version(verify, old_version, WINDOWS_NOT_STARTED)
    except Exception as error:
        note(f'恢复未完成：{error}\n原文件的备份在 {stage / "backup"}')
        raise SetupError('更新失败，自动恢复未完成，请检查 connector.log')


@contextlib.contextmanager
def windows_prepared(pairs, stage):
    """Copies each source next to its target, with the target's rights, and gives the function that moves
    them over their targets. Whatever has not been moved is removed at the end."""
    drafts = {target: target.with_name(target.name + '.update') for _, target in pairs}

    def put_in_place():
        for target, draft in drafts.items():
            # Python would run the cached copy of a file that has kept its size and time.
            windows_remove(*windows_cached_copies(target))
            os.replace(draft, target)

    try:
        for source, target in pairs:
            target.parent.mkdir(parents=True, exist_ok=True)
            shutil.copy2(source, drafts[target])
        notes = [{'source': str(old), 'target': str(draft)} for old, draft in drafts.items() if old.exists()]
        if notes:
            atomic_write(stage / 'acl-files.json', json.dumps(notes))
            windows_powershell(WINDOWS_COPY_RIGHTS, list=stage / 'acl-files.json')
        yield put_in_place
    finally:
        # A leftover that can't be removed must not keep a rollback from starting.
        for draft in drafts.values():
            with contextlib.suppress(OSError):
                draft.unlink()


def windows_cached_copies(path):
    return list((path.parent / '__pycache__').glob(glob.escape(path.stem) + '.*.pyc'))


def windows_remove(*paths):
    for path in paths:
        with contextlib.suppress(FileNotFoundError):
            path.unlink()


def windows_stop_connector(port, base, verify):
    script = WINDOWS_CHECK_TASK + WINDOWS_STOP_LISTENERS
    windows_task(script, port=port, base=base, launcher=windows_launcher())
    for _ in range(30):
        try:
            verify()
        except ConnectorRefusal:
            pass  # a refusal is an answer too
        except (OSError, ValueError):
            return
        time.sleep(1)
    raise SetupError('连接服务未停止，已保留原文件')


# What all paths share


def windows_wait_for_version(verify, expected, failure, web_port=None):
    """Waits for the expected version (any, for None) and, given a port, for the web check to pass."""
    for _ in range(45):
        with contextlib.suppress(*CONNECTOR_FAILURES):
            version = verify()
            if version and expected in (None, version):
                if web_port:
                    verify_connector_web(web_port, ROOT / 'server')
                return version
        time.sleep(1)
    raise SetupError(failure)


@contextlib.contextmanager
def windows_setup_lock():
    import msvcrt

    with open(ROOT / 'setup.lock', 'a+b') as file:
        file.seek(0)
        try:
            msvcrt.locking(file.fileno(), msvcrt.LK_NBLCK, 1)
        except OSError:
            raise SetupError('另一项部署正在进行')
        yield


def windows_listens(port):
    # Windows takes about 2 s to refuse a connection to itself, so a time-out is a free port as well.
    try:
        socket.create_connection(('127.0.0.1', port), 1).close()
    except OSError:
        return False
    return True


def windows_task(script, timeout=180, **values):
    """Runs a script about the connector's task, which it knows as $name, $python and $arguments."""
    task = {
        'name': windows_task_name(),
        'python': windows_python(),
        'arguments': subprocess.list2cmdline([str(windows_launcher())]),
    }
    return windows_powershell(script, timeout, **task, **values)


def windows_task_name():
    return 'VantleAgentConnector-' + hashlib.sha256(str(ROOT).encode('utf-8')).hexdigest()[:12]


def windows_python():
    return venv_python(ROOT / 'venv')


def windows_launcher():
    return ROOT / 'run-connector.py'
