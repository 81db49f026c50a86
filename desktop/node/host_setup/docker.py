# "docker": containers, the daemon, and what is missing for them. No word of the page's reaches a command:
# a verb comes from a fixed list, and a target from Docker's own listing.

import os
import shutil

CONTAINER_COLUMNS = {
    'ID': '.ID',
    'Names': '.Names',
    'Image': '.Image',
    'State': '.State',
    'Status': '.Status',
    'Ports': '.Ports',
    'Project': '.Label "com.docker.compose.project"',
    'Service': '.Label "com.docker.compose.service"',
    'Folder': '.Label "com.docker.compose.project.working_dir"',
    'EnvFiles': '.Label "com.docker.compose.project.environment_file"',
    'OneOff': '.Label "com.docker.compose.oneoff"',
}


def docker_manage(body):
    operation = body.get('operation') or 'list'
    reply = {'ok': True, 'message': ''}
    docker = Docker()
    if operation in ('project-detail', 'project', 'read', 'save'):
        return compose_manage(docker, operation, body)
    if operation == 'container':
        verb = checked_verb(body, 'start', 'stop', 'restart')
        container = next((row for row in docker.containers() if row['ID'] == body.get('target')), None)
        require(container, '容器不存在，请刷新 Docker 状态')
        require(body.get('name') in (None, container['Names']), '容器已改名，请刷新 Docker 状态')
        if verb == 'stop':
            reply['message'] = stop_containers(docker, [verb, body['target']], f'container={body["target"]}')
        else:
            before = last_ends(docker, [container])
            docker.run([verb, body['target']], 120)
            reply.update(outcome_of_start(docker, [container], before))
    elif operation == 'daemon':
        command = as_root(service_command(checked_verb(body, 'start', 'stop', 'restart')))
        if command[-3:-1] == ['systemctl', 'stop']:
            # Else the next question to Docker, our own report, would start it again.
            attempt(command[:-1] + ['docker.socket'])
        run(command, 180)
        docker = Docker() if body['verb'] == 'stop' else awaited_docker()
        if body['verb'] != 'stop' and not docker.status['daemon']:
            reply = {'ok': False, 'error': 'Docker 服务未能启动，请查看服务器上的 Docker 日志'}
    elif operation == 'install':
        try:
            docker = complete_docker(docker)
        except SetupError as error:
            # Docker itself may be there by now.
            return {'ok': False, 'error': str(error), 'docker': Docker().report()}
    else:
        require(operation == 'list', 'Docker 操作无效')
    return dict(reply, docker=docker.report())


def docker_status():
    return Docker().status


class Docker:
    """Docker as it is now, and the way in which this user reaches it."""

    def __init__(self):
        self.command = [shutil.which('docker')]
        self.status = dict(tool_status('docker'), daemon=False, access='unavailable')
        if not self.status['installed']:
            return
        ways = [('direct', self.command)]
        if not on_windows() and os.geteuid() != 0 and shutil.which('sudo'):
            ways.append(('sudo', ['sudo', '-n'] + self.command))
        for access, command in ways:
            if docker_answers(command):
                self.command = command
                self.status.update(daemon=True, access=access)
                return

    def run(self, words, timeout=30, private_output=False):
        require(self.status['daemon'], 'Docker 服务离线或权限不足')
        return run(self.command + words, timeout, private_output)

    def has_compose(self):
        return self.status['installed'] and attempt(self.command + ['compose', 'version'], 15).code == 0

    def containers(self):
        columns = '\t'.join('{{' + column + '}}' for column in CONTAINER_COLUMNS.values())
        lines = self.run(['ps', '--all', '--no-trunc', '--format', columns]).splitlines()
        rows = (line.split('\t') for line in lines)
        return [dict(zip(CONTAINER_COLUMNS, row)) for row in rows if len(row) == len(CONTAINER_COLUMNS)]

    def report(self):
        daemon, compose = self.status['daemon'], self.has_compose()
        projects, compose_error = [], ''
        if daemon:
            try:
                require(compose, '未安装 Docker Compose')
                projects = compose_projects(self)
            except SetupError as error:
                compose_error = str(error)
        requirements = [
            {'id': 'docker', 'name': 'Docker Engine', 'ready': self.status['installed']},
            {'id': 'compose', 'name': 'Docker Compose', 'ready': compose},
            {'id': 'daemon', 'name': 'Docker 服务', 'ready': daemon},
        ]
        obstacle = '' if daemon and compose else docker_install_obstacle()
        return {
            'status': self.status,
            'containers': self.containers() if daemon else [],
            'projects': projects,
            'composeError': compose_error,
            'requirements': requirements,
            'canInstall': not obstacle,
            'installReason': obstacle,
            'needsPython': False,
        }


def docker_answers(command):
    outcome = attempt(command + ['info', '--format', '{{.ServerVersion}}'], 15)
    # Older clients end with status 0 although no daemon has answered.
    return outcome.code == 0 and bool(outcome.output.strip())


def docker_install_obstacle():
    if on_windows():
        return '请在“安装”页安装 Docker Desktop，并在 Windows 启动后重新检测'
    if not package_manager():
        return '未找到支持的软件包管理器，请手动安装后重新检测'
    return '' if may_be_root() else '安装或启动 Docker 需要 root 或免密 sudo 权限'


def complete_docker(docker):
    obstacle = docker_install_obstacle()
    require(not obstacle, obstacle)
    if not docker.status['installed']:
        install_docker()
    elif not docker.status['daemon']:
        run(as_root(service_command('start')), 180)
    docker = awaited_docker()
    if not docker.has_compose():
        installer = package_installer()
        # Every system has its own name for it, and knows none of the others.
        names = ['docker-compose-v2', 'docker-compose-plugin', 'docker-cli-compose']
        # On many of them the plain name still means Compose 1, which Docker can't use.
        if offered_version('docker-compose') >= 2:
            names.append('docker-compose')
        for name in names:
            if attempt(installer + [name], 600).code == 0:
                break
        require(docker.has_compose(), '软件源中没有 Docker Compose v2，请手动安装后重新检测')
    require(docker.status['daemon'], 'Docker 已安装，但服务未能启动，请查看执行日志')
    return docker


def service_command(verb):
    # WSL and containers often have systemctl, but no systemd that would listen to it.
    if os.path.isdir('/run/systemd/system'):
        return ['systemctl', verb, 'docker']
    return ['rc-service' if shutil.which('rc-service') else 'service', 'docker', verb]


def checked_verb(body, *verbs):
    require(body.get('verb') in verbs, 'Docker 操作无效')
    return body['verb']
