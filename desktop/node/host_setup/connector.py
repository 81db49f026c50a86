# The connector on this host: asking it, finding it again, and what an installer needs.

import base64
import contextlib
import hashlib
import http.client
import io
import json
import re
import sys
import zipfile
from pathlib import Path

CANNOT_DEPLOY = ('此客户端无法在这台主机上安装或更新连接服务，未做任何更改。'
                 '已装好的连接服务可用“重新连接”，或填写 Agent 服务地址后配对。')


class ConnectorRefusal(Exception):
    """The connector has answered, with an HTTP status that is no success."""

    def __init__(self, status):
        super().__init__(f'HTTP {status}')
        self.status = status


# Refused, not reached, or answered with something else than a JSON object.
CONNECTOR_FAILURES = (ConnectorRefusal, OSError, ValueError)


def reuse_connector(body):
    """All that a deploy can do without an installer: find a connector that runs, and hand over its token."""
    require(not body.get('update'), CANNOT_DEPLOY)
    port, version = agent_port(body), ''
    try:
        version = connector_version(port)
    except CONNECTOR_FAILURES as failure:
        note(f'未能用 {token_file()} 里的凭据连上端口 {port} 的连接服务：{failure}')
    require(version, '未能连上主机上的连接服务，未做任何更改。请确认它正在运行，或填写 Agent 服务地址后配对。')
    return deploy_reply(port, version, reused=True)


def deploy_reply(port, version, **more):
    home = str(HOME)
    return dict(more, ok=True, version=version, token=read_token(), home=home, projectRoot=home, port=port)


def agent_port(body):
    return checked_port(body.get('_agentPort', 18866))


def checked_port(port):
    require(type(port) is int and 1 <= port <= 65535, 'Agent 端口无效')
    return port


def connector_health(port):
    try:
        health = ask_connector(port, '/health', 2)
    except CONNECTOR_FAILURES:
        return {'online': False, 'port': port}
    return {'online': health.get('ok') is True, 'port': port, 'version': str(health.get('version') or '')}


def connector_version(port):
    status = ask_connector(port, '/system/status', 15, {'Authorization': f'Bearer {read_token()}'})
    return str(status.get('version') or '')


def ask_connector(port, path, timeout, headers=None):
    # Not urllib: it would hand the request, token and all, to a configured proxy, and follow redirects.
    with contextlib.closing(http.client.HTTPConnection('127.0.0.1', port, timeout=timeout)) as connection:
        try:
            connection.request('GET', path, headers=headers or {})
            response = connection.getresponse()
            data = response.read(1024 * 1024)
        except http.client.HTTPException:
            raise ValueError('the answer is no HTTP')
    if not 200 <= response.status < 300:
        raise ConnectorRefusal(response.status)
    answer = json.loads(data.decode('utf-8'))
    if not isinstance(answer, dict):
        raise ValueError('the answer is no JSON object')
    return answer


def token_file():
    return ROOT / 'data' / 'access-token'


def read_token():
    return token_file().read_text(encoding='utf-8').strip()


def without_token(logs):
    """The logs are shown and copied. No command of ours prints the token, but the connector's code might."""
    with contextlib.suppress(OSError, ValueError):
        token = read_token()
        if token:
            return [dict(entry, output=entry['output'].replace(token, '***')) for entry in logs]
    return logs


def connector_bundle(body, folder):
    """Unpacks the package that came with the body, once all of it is checked. Gives its version."""
    data = base64.b64decode(body['_bundle']['zip'])
    require(hashlib.sha256(data).hexdigest() == body['_bundle']['sha256'], '连接服务安装包校验失败，请重试')
    with zipfile.ZipFile(io.BytesIO(data)) as package:
        names = [name for name in package.namelist() if not name.endswith('/')]
        for name in names:
            inside = not re.search(r'[\\:]', name) and all(part.strip('. ') for part in name.split('/'))
            require(inside, '连接服务安装包含有不安全的路径')
        code = [name for name in names if name.startswith('server/')]
        require(code and 'requirements.lock' in names and 'VERSION' in names, '连接服务安装包不完整')
        version = decoded(package.read('VERSION')).strip()
        require(version_numbers(version), '连接服务安装包的版本号无效')
        package.extractall(folder, code + ['requirements.lock'])
    return version


def version_numbers(version):
    """[1, 12, 3] for "1.12.3"; None for anything of another form."""
    found = re.fullmatch(r'([0-9]+)\.([0-9]+)\.([0-9]+)', version)
    return found and [int(number) for number in found.groups()]


def verify_connector_web(port, server_folder):
    """The folder holds the web application, and what runs on the port says that it is healthy."""
    has_api = any(Path(server_folder, name).is_file() for name in ('api.py', 'api/__init__.py'))
    require(has_api and ask_connector(port, '/health', 15).get('ok') is True, '连接服务的健康检查未通过')


def ensure_venv_pip(folder):
    python = venv_python(folder)
    if not python.exists():
        run([sys.executable, '-I', '-m', 'venv', folder], 180)
    if attempt([python, '-I', '-m', 'pip', '--version']).code != 0:
        run([python, '-I', '-m', 'ensurepip', '--upgrade'], 180)


def venv_python(folder):
    """Where Windows has it: we install on no other system."""
    return Path(folder, 'Scripts', 'python.exe')
