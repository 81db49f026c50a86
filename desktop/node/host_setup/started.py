# Whether what was started still runs. Docker calls a start a success, whatever happens a moment later.

import time

FIRST_LOOK = 2
DAEMON_LIMIT = 15
AT_WORK = ('running', 'restarting')


def last_ends(docker, containers):
    return ends_of(docker, [row['ID'] for row in containers])


def outcome_of_start(docker, containers, ends_before, message=''):
    """What to answer: `message`, and what has ended since `ends_before`. Many a service ends until its database is there:
    as long as Docker starts it again, nobody knows whether it has failed."""
    if not containers:
        return {}
    time.sleep(FIRST_LOOK)
    columns = '{{.Id}} {{.State.FinishedAt}}\t{{.State.Status}}\t{{.State.ExitCode}}\t{{.RestartCount}}\t{{.Name}}'
    words = ['inspect', '--format', columns] + [row['ID'] for row in containers]
    failed, again = [], []
    for line in attempt(docker.command + words, 30).output.strip().splitlines():
        end, state, code, restarts, name = line.split('\t')
        if end in ends_before and state != 'restarting':
            continue
        if state in AT_WORK and restarts != '0':
            again.append(name.lstrip('/'))
        elif state not in AT_WORK and code != '0':
            failed.append(name.lstrip('/'))
    told = [message] if message else []
    if failed:
        told.append(f'{"、".join(failed)} 启动后随即退出，请查看容器日志')
    if again:
        told.append(f'{"、".join(again)} 退出过，Docker 正在自动重启，请稍后刷新确认')
    return {'ok': False, 'error': '。'.join(told)} if failed else {'message': '。'.join(told)}


def awaited_docker():
    """Without systemd a service starts in the background, and nobody tells when it has failed."""
    until = time.monotonic() + DAEMON_LIMIT
    docker = Docker()
    while not docker.status['daemon'] and time.monotonic() < until:
        time.sleep(1)
        docker = Docker()
    return docker
