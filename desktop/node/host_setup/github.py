# The server's Git identity, and an SSH key of its own for GitHub.

import base64
import hashlib
import json
import re
import shutil
import time

GITHUB_HOSTS = {22: 'github.com', 443: 'ssh.github.com'}

# As GitHub publishes it (SHA256:+DiY3wvvV6TuJJhbpZisF/zLDA0zPMSvHdkr4UvCOqU): nobody is there to compare a
# fingerprint when an agent pushes. Should it ever change, the new one in the user's known_hosts counts too.
GITHUB_HOST_KEY = 'ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAIOMqqnkVzrm0SdG6UOoqKLsabgH5C9okWi0dh2l9GKJl'


def github_status(body=None):
    git = bool(shutil.which('git'))
    public_key = read_text(github_file('ed25519.pub')).strip() if github_file('ed25519').exists() else ''
    applied = re.search(r'^\s*Port (\d+)', split_block(ssh_folder() / 'config')[0], re.M)
    status = {
        'gitInstalled': git,
        'name': git_setting('user.name') if git else '',
        'email': git_setting('user.email') if git else '',
        'sshInstalled': bool(shutil.which('ssh')),
        'keygenInstalled': bool(shutil.which('ssh-keygen')),
        'publicKey': public_key,
        'fingerprint': key_fingerprint(public_key),
        'keyPath': str(github_file('ed25519')),
        'configured': bool(applied),
        'port': int(applied.group(1)) if applied else 22,
    }
    try:
        status['connection'] = json.loads(read_text(github_file('test.json')))
    except ValueError:
        pass  # never tested
    return {'ok': True, 'github': status}


def github_identity(body):
    require(shutil.which('git'), '服务器未安装 Git')
    name, email = (str(body.get(field) or '').strip() for field in ('name', 'email'))
    require(0 < len(name) <= 320 and not re.search(r'[\x00-\x1f<>]', name), 'Git 用户名无效')
    require(len(email) <= 320 and re.fullmatch(r'[^\x00-\x20<>@]+@[^\x00-\x20<>@]+', email), 'Git 邮箱无效')
    for key, value in (('user.name', name), ('user.email', email)):
        run(['git', 'config', '--global', '--replace-all', '--', key, value], 15)
    return github_status()


def github_keygen(body):
    require(shutil.which('ssh') and shutil.which('ssh-keygen'), '缺少 OpenSSH（ssh / ssh-keygen）')
    key, public_key = github_file('ed25519'), github_file('ed25519.pub')
    ssh_folder().mkdir(mode=0o700, exist_ok=True)
    if not key.exists():
        run(['ssh-keygen', '-q', '-t', 'ed25519', '-N', '', '-C', 'vantle-agent', '-f', key], 30)
        atomic_write(github_file('test.json'), '')  # an earlier test was of another key
    elif not public_key.exists():
        atomic_write(public_key, run(['ssh-keygen', '-y', '-P', '', '-f', key], 30))
    return github_status()


def github_apply(body):
    options = [f'  {name} {value}' for name, value in github_options(github_port(body))]
    # ssh takes the first value that it finds. "Host *" gives the user's own first lines back to all hosts.
    write_block(ssh_folder() / 'config', ['Host github.com'] + options + ['Host *'], at_top=True)
    wrote(ssh_folder() / 'config')
    return github_status()


def github_test(body):
    chosen = port = github_port(body)
    answer = greet_github(port)
    if not re.search(r'successfully authenticated|Permission denied|Host key verification failed', answer):
        # GitHub was not reached. Many networks close one of its two ports.
        other = 443 if chosen == 22 else 22
        second = greet_github(other)
        if 'successfully authenticated' in second:
            port, answer = other, second
    greeting = re.search(r"Hi (\S+)! You've successfully authenticated", answer)
    account = greeting.group(1) if greeting else ''
    connection = {'ok': bool(account), 'account': account, 'port': port, 'checkedAt': int(time.time())}
    atomic_write(github_file('test.json'), json.dumps(connection))
    reply = github_status()
    if not account:
        return dict(reply, ok=False, error=github_refusal(answer))
    if port != chosen:
        reply['message'] = f'{chosen} 端口不通，已通过 {port} 端口验证；请应用密钥以使用该端口'
    return reply


def greet_github(port):
    """What GitHub says to our key. It ends with status 1 even when it knows the key."""
    options = github_options(port) + [('BatchMode', 'yes'), ('ConnectTimeout', 10), ('ControlPath', 'none')]
    outcome = attempt(['ssh', '-T'] + [f'-o{name}={value}' for name, value in options] + ['github.com'], 30)
    return outcome.output + outcome.errors


def github_refusal(answer):
    if 'Permission denied' in answer:
        return 'GitHub 不认识这把密钥，请先把公钥添加到 GitHub 账号'
    if 'Host key verification failed' in answer:
        return 'GitHub 的主机指纹不符，已停止连接；请检查服务器的网络与代理'
    return '无法连接 GitHub，请检查服务器的网络'


def github_options(port):
    """How ssh reaches GitHub, for the test and for the configuration alike."""
    require(github_file('ed25519').exists(), '请先生成 GitHub 专用密钥')
    atomic_write(github_file('known_hosts'), f'github.com {GITHUB_HOST_KEY}\n')
    return [
        ('HostName', GITHUB_HOSTS[port]),
        ('Port', port),
        ('User', 'git'),
        ('IdentityFile', f'~/.ssh/{github_file("ed25519").name}'),
        ('IdentitiesOnly', 'yes'),
        ('HostKeyAlias', 'github.com'),
        ('UserKnownHostsFile', f'~/.ssh/known_hosts ~/.ssh/{github_file("known_hosts").name}'),
        ('StrictHostKeyChecking', 'yes'),
    ]


def github_port(body):
    port = body.get('port', 22)
    require(type(port) is int and port in GITHUB_HOSTS, 'GitHub SSH 端口只能是 22 或 443')
    return port


def git_setting(key):
    return execute(['git', 'config', '--global', '--get', key], 15).output.strip()


def key_fingerprint(public_key):
    try:
        digest = hashlib.sha256(base64.b64decode(public_key.split()[1])).digest()
    except (IndexError, ValueError):
        return ''
    return 'SHA256:' + base64.b64encode(digest).decode().rstrip('=')


def ssh_folder():
    return HOME / '.ssh'


def github_file(ending):
    return ssh_folder() / f'vantle_github_{ending}'
