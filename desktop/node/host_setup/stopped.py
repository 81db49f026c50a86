# Which containers our "stop" has ended. Docker itself tells them by nothing from those that have done their work,
# and a job that is done must not run again: it may be the one that empties a database.


def stop_containers(docker, words, which):
    """Stops containers, all of them within one filter of Docker's. What it could not remember is told."""
    began = docker_time(docker)
    docker.run(words, 900)
    try:
        span = ['--since', began, '--until', docker_time(docker)]
        filters = ['--filter', 'event=stop', '--filter', which]
        ended = docker.run(['events'] + span + filters + ['--format', '{{.Actor.ID}}']).split()
        atomic_write(stopped_list(), '\n'.join(remembered_ends(docker) + ends_of(docker, ended)))
        return ''
    except (SetupError, OSError) as error:
        note(f'{stopped_list()}: {error}')
        return '已停止，但未能记下停止了哪些容器；再次启动后请逐个核对'


def stopped_containers(docker, containers):
    """Those that lie as our stop has left them, in the order of a start: Compose has stopped the last ones first."""
    ended = [line.split()[0] for line in reversed(remembered_ends(docker))]
    idle = [row['ID'] for row in containers if row['State'] == 'exited']
    return [container for container in dict.fromkeys(ended) if container in idle]


def start_containers(docker, containers):
    if containers:
        docker.run(['start'] + containers, 300)
    return bool(containers)


def remembered_ends(docker):
    """Whoever has run again since, and ended otherwise, no longer counts."""
    lines = read_text(stopped_list()).splitlines()
    return [line for line in ends_of(docker, [line.split()[0] for line in lines]) if line in lines]


def ends_of(docker, containers):
    # It fails for one that is gone, and still tells of the others.
    words = ['inspect', '--format', '{{.Id}} {{.State.FinishedAt}}'] + containers
    return attempt(docker.command + words, 30).output.splitlines() if containers else []


def docker_time(docker):
    """Its own: Docker Desktop's clock is not the computer's."""
    return docker.run(['info', '--format', '{{.SystemTime}}']).strip()


def stopped_list():
    return ROOT / 'stopped-containers'
