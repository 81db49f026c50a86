# Whether what was started still runs. Docker calls a start a success, whatever happens a moment later.

import time

FIRST_LOOK = 2
DAEMON_LIMIT = 15


def last_ends(docker, containers):
    return ends_of(docker, [row['ID'] for row in containers])


def failure_after_start(docker, containers, ends_before):
    """What to answer where containers have ended with an error since `ends_before`, also if Docker started them again."""
    if not containers:
        return {}
    time.sleep(FIRST_LOOK)
    columns = '{{.Id}} {{.State.FinishedAt}}\t{{.State.ExitCode}} {{.RestartCount}}\t{{.Name}}'
    words = ['inspect', '--format', columns] + [row['ID'] for row in containers]
    rows = [line.split('\t') for line in attempt(docker.command + words, 30).output.splitlines()]
    failed = [name.lstrip('/') for end, faults, name in rows if faults != '0 0' and end not in ends_before]
    return {'ok': False, 'error': f'{"、".join(failed)} 启动后随即退出，请查看容器日志'} if failed else {}


def awaited_docker():
    """Without systemd a service starts in the background, and nobody tells when it has failed."""
    until = time.monotonic() + DAEMON_LIMIT
    docker = Docker()
    while not docker.status['daemon'] and time.monotonic() < until:
        time.sleep(1)
        docker = Docker()
    return docker
