# Docker Compose projects, and their files.

import hashlib
import json
import os
import re
from pathlib import Path

COMPOSE_FILE_LIMIT = 1024 * 1024


def compose_manage(docker, operation, body):
    project = next((row for row in compose_projects(docker) if row['Name'] == body.get('project')), None)
    require(project, '编排不存在，请刷新 Docker 状态')
    # Another folder's may have taken the name since.
    shown = body.get('files')
    require(shown is None or set(shown) == set(compose_files(project)), '编排已变化，请刷新 Docker 状态')
    if operation == 'project-detail':
        return {'ok': True, 'composeDetail': compose_detail(docker, project)}
    if operation == 'project':
        return drive_project(docker, project, body)

    require(body.get('path') in compose_files(project), '只能编辑此编排自己的 Compose 文件')
    document = compose_document(body['path'])
    if operation == 'read':
        return {'ok': True, 'composeDocument': document}
    content = body.get('content')
    require(isinstance(content, str), 'Compose 文件内容无效')
    require(len(content.encode('utf-8')) <= COMPOSE_FILE_LIMIT, 'Compose 文件不能超过 1 MB')
    require(body.get('revision') == document['revision'], '文件已在服务器上被修改，未保存；请复制草稿后重新打开')
    atomic_write(body['path'], content)
    wrote(body['path'])
    return {'ok': True, 'message': '已保存，重新部署后生效', 'composeDocument': compose_document(body['path'])}


def drive_project(docker, project, body):
    service = body.get('service')
    verb = checked_verb(body, 'up', 'stop', 'restart', *([] if service else ['down']))
    require(not service or service in compose_detail(docker, project)['services'], '此编排没有这个服务')
    named = [service] if service else []
    reply = {'ok': True, 'message': ''}
    before = last_ends(docker, project_containers(docker, project))
    if verb == 'up':
        reply['message'] = deploy_project(docker, project, named)
    elif verb == 'stop':
        words = compose_by_name(project, 'stop', named)
        reply['message'] = stop_containers(docker, words, f'label=com.docker.compose.project={project["Name"]}')
    else:
        at_work = named if service or verb == 'down' else services_at_work(docker, project)
        docker.run(compose_by_name(project, verb, at_work), 900)
    if verb in ('up', 'restart'):
        own = [row for row in project_containers(docker, project) if not service or row['Service'] == service]
        reply.update(outcome_of_start(docker, own, before, reply['message']))
    reply['docker'] = docker.report()
    if verb != 'down':
        reply['composeDetail'] = compose_detail(docker, project)
    return reply


def deploy_project(docker, project, named):
    """Deploys a project, or one service, as it was started. What it lacks for that is told, and its containers only
    started: Compose would make them anew with blank values, and so without their passwords and their data."""
    containers = project_containers(docker, project)
    require(containers, '编排已没有容器，请刷新 Docker 状态')
    if not on_windows():
        os.environ['PWD'] = containers[0]['Folder']  # a file may ask for it, and that is where the user stood
    words = compose_words(project, containers)
    check = attempt(docker.command + words + ['config', '--quiet'], 60)
    missing = several_folders(containers) or missing_settings(check.errors, containers)
    if missing:
        own = [row['ID'] for row in containers if row['Service'] in named and row['OneOff'] != 'True']
        require(own or not named, f'没有部署，此服务还没有容器。{missing}')
        if start_containers(docker, own or stopped_containers(docker, containers)):
            return f'没有重新部署，只按原样启动了现有容器。{missing}'
        return f'没有重新部署，现有容器保持原样。{missing}'
    require(check.code == 0, f'没有部署，Compose 文件未通过检查：{last_line(check.errors)[:300]}')
    services = json.loads(docker.run(words + ['config', '--format', 'json'], 60, True))['services']
    docker.run(words + ['up', '--detach'] + scale_words(services, containers, named) + service_words(named), 900)
    if not named:
        # Compose leaves those of a profile alone, unless the profile is named again. What the file no longer has stays
        # as it is: a database that got another name would run twice on its data.
        whole = words + ['--profile', '*', 'config', '--no-interpolate', '--services']
        declared = list(services) + attempt(docker.command + whole, 60).output.split()
        rows = [row for row in project_containers(docker, project) if row['Service'] in declared]
        start_containers(docker, stopped_containers(docker, rows))
    return ''


def several_folders(containers):
    """Compose takes folders of one name for one project. Deployed together, one would get the other's data."""
    folders = sorted(distinct_paths(row['Folder'] for row in containers))
    return f'多个目录使用了同一个编排名称：{"、".join(folders)}。请在服务器上分别部署' if len(folders) > 1 else ''


def distinct_paths(paths):
    """One path to each file or folder: links may lead to it, too."""
    found = {}
    for path in paths:
        found.setdefault(os.path.realpath(path), path)
    return list(found.values())


def scale_words(services, containers, named):
    """As many of each as there are, where the file names no number: Compose would remove all but one. It takes them
    only for what it is to start."""
    meant = list(named or services)
    for name in meant:
        meant += [other for other in services.get(name, {}).get('depends_on') or [] if other not in meant]
    words = []
    for name in meant:
        service = services.get(name, {})
        count = sum(row['Service'] == name and row['OneOff'] != 'True' for row in containers)
        if count > 1 and 'scale' not in service and 'replicas' not in (service.get('deploy') or {}):
            words += ['--scale', f'{name}={count}']
    return words


def services_at_work(docker, project):
    """Those to restart, with what our stop has ended. Compose itself would also start each job that is done."""
    containers = project_containers(docker, project)
    stopped = stopped_containers(docker, containers)
    services = {row['Service'] for row in containers if row['State'] in AT_WORK or row['ID'] in stopped}
    require(services, '没有正在运行的容器，请使用“部署 / 启动”')
    return sorted(services)


def missing_settings(warnings, containers):
    """What Compose misses of the settings that the user had given it, and where they belong."""
    files = re.findall(r'env file:? (.+?)(?: not found.*)?$', warnings, re.M)
    if files:
        return f'缺少文件 {"、".join(files)}，请放回后再部署'
    names = re.findall(r'(?:The |required variable )\W*(\w+)\W* (?:variable is not set|is missing)', warnings)
    if names:
        place = (env_files(containers) or [str(Path(containers[0]['Folder'], '.env'))])[-1]
        return f'缺少变量 {"、".join(dict.fromkeys(names))}，请写入 {place} 后再部署'


def compose_by_name(project, verb, services):
    """By name alone, so that a project whose file is broken or gone can still be stopped."""
    return ['compose', '--project-name', project['Name'], verb] + service_words(services)


def service_words(services):
    return ['--'] + services if services else []


def compose_projects(docker):
    try:
        rows = json.loads(docker.run(['compose', 'ls', '--all', '--format', 'json'])) or []
    except ValueError:
        raise SetupError('无法读取 Compose 编排列表，请查看执行日志')
    for row in rows:
        # A file that Compose is given twice adds to itself.
        row['ConfigFiles'] = ','.join(distinct_paths(row.get('ConfigFiles', '').split(',')))
    return [{field: row.get(field, '') for field in ('Name', 'Status', 'ConfigFiles')} for row in rows]


def compose_detail(docker, project):
    containers = project_containers(docker, project)
    # A file with a mistake names no services. The detail opens all the same: it is the way to the editor.
    declared = attempt(docker.command + compose_words(project, containers) + ['config', '--services'], 30)
    services = declared.output.split() if declared.code == 0 else []
    return {
        'name': project['Name'],
        'files': compose_files(project),
        'services': sorted(set(services + [row['Service'] for row in containers])),
        'containers': containers,
    }


def compose_document(path):
    require(Path(path).is_file(), 'Compose 文件已不存在')
    require(Path(path).stat().st_size <= COMPOSE_FILE_LIMIT, 'Compose 文件不能超过 1 MB')
    content = read_text(Path(path))
    return {'path': path, 'content': content, 'revision': hashlib.sha256(content.encode('utf-8')).hexdigest()}


def compose_words(project, containers):
    """Names a project as it was started last: its relative paths and its .env depend on the folder."""
    words = ['compose', '--project-name', project['Name']]
    for path in env_files(containers):
        words += ['--env-file', path]
    if containers and containers[0]['Folder']:
        words += ['--project-directory', containers[0]['Folder']]
    for path in compose_files(project):
        words += ['--file', path]
    return words


def compose_files(project):
    return [path for path in project['ConfigFiles'].split(',') if path]


def env_files(containers):
    # Docker lists the newest container first. Those that a later start left alone know only the older files.
    return [path for path in containers[0]['EnvFiles'].split(',') if path] if containers else []


def project_containers(docker, project):
    return [row for row in docker.containers() if row['Project'] == project['Name']]
