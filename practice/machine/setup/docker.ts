import type { ComposeDetail, DockerBody, DockerReport, SetupReply } from '../../../src/shell/bridge'
import { madeUpFingerprint } from '../seed'
import { install, toolState } from './environment'
import { type Container, check, type Run, type SetupRecords } from './records'

type Reply = SetupReply<'docker'>
type Project = SetupRecords['composeProjects'][number]

export async function docker(run: Run, body: DockerBody): Promise<Reply> {
  const { records } = run
  switch (body.operation) {
    case undefined:
      await run.command('docker ps --all', '', 400)
      break
    case 'install':
      check(!run.windows, desktopAdvice)
      await install(run, 'docker')
      await run.command('systemctl start docker', '', 700)
      records.dockerRuns = true
      break
    case 'daemon':
      check(!run.windows, 'Windows Docker 服务请在 Docker Desktop 管理')
      await run.command(`systemctl ${body.verb} docker`, '', 1_200)
      records.dockerRuns = body.verb !== 'stop'
      break
    case 'container': {
      checkDaemon(run)
      const container = records.containers.find(({ name }) => digest(name) === body.target)
      check(container, '容器不存在，请刷新 Docker 状态')
      await run.command(`docker ${body.verb} ${container.name}`, container.name, 900)
      container.running = body.verb !== 'stop'
      break
    }
    default:
      return compose(run, body)
  }
  return { ok: true, docker: report(run) }
}

const desktopAdvice = '请在“安装”页安装 Docker Desktop，并在 Windows 启动后重新检测'

function checkDaemon(run: Run): void {
  check(toolState(run, 'docker').daemon, 'Docker 服务离线或权限不足')
}

async function compose(run: Run, body: Extract<DockerBody, { project: string }>): Promise<Reply> {
  const { records } = run
  checkDaemon(run)
  const project = records.composeProjects.find(({ name }) => name === body.project)
  check(project, '编排不存在，请刷新 Docker 状态')
  const command = `docker compose --project-name ${project.name}`

  if (body.operation === 'project-detail') {
    await run.command(`${command} config --services`, [...services(project).keys()].join('\n'))
    return { ok: true, composeDetail: detail(records, project) }
  }
  if (body.operation === 'project') {
    const { verb, service, files = [project.path] } = body
    check(files.join() === project.path, '编排已变化，请刷新 Docker 状态')
    await run.command(`${command} ${verb} ${service}`.trim(), '', 1_200)
    if (verb === 'up') create(records, project, service)
    for (const container of containersOf(records, project)) {
      if (!service || container.service === service) container.running = verb !== 'stop'
    }
    if (verb !== 'down') return { ok: true, docker: report(run), composeDetail: detail(records, project) }
    // Docker knows a project by its containers alone.
    records.containers = records.containers.filter(container => container.project !== project.name)
    records.composeProjects = records.composeProjects.filter(other => other !== project)
    return { ok: true, docker: report(run) }
  }

  check(body.path === project.path, '只能编辑此编排自己的 Compose 文件')
  await run.command(`${body.operation === 'save' ? 'tee' : 'cat'} ${project.path}`)
  if (body.operation === 'save') {
    check(body.revision === digest(project.content), '文件已在服务器上被修改，未保存；请复制草稿后重新打开')
    project.content = body.content
  }
  const { path, content } = project
  return { ok: true, composeDocument: { path, content, revision: digest(content) } }
}

function create(records: SetupRecords, project: Project, only: string): void {
  for (const [service, image] of services(project)) {
    const exists = containersOf(records, project).some(container => container.service === service)
    if (exists || (only && service !== only)) continue
    const name = `${project.name}-${service}-1`
    records.containers.push({ name, image, running: true, project: project.name, service })
  }
}

function report(run: Run): DockerReport {
  const { records, windows } = run
  const status = toolState(run, 'docker')
  const projects = records.composeProjects.map(project => {
    const containers = containersOf(records, project)
    const running = containers.filter(container => container.running).length
    const counts = Object.entries({ exited: containers.length - running, running }).filter(
      ([, count]) => count,
    )
    const Status = counts.map(([state, count]) => `${state}(${count})`).join(', ')
    return { Name: project.name, Status, ConfigFiles: project.path }
  })
  return {
    status,
    containers: status.daemon ? records.containers.map(row) : [],
    projects: status.daemon ? projects : [],
    requirements: [
      { id: 'docker', name: 'Docker Engine', ready: status.installed },
      { id: 'compose', name: 'Docker Compose', ready: status.installed },
      { id: 'daemon', name: 'Docker 服务', ready: !!status.daemon },
    ],
    canInstall: !windows,
    installReason: windows ? desktopAdvice : '',
  }
}

function detail(records: SetupRecords, project: Project): ComposeDetail {
  const containers = containersOf(records, project).map(row)
  return { name: project.name, files: [project.path], services: [...services(project).keys()], containers }
}

function row({ name, image, running, ports = '', service = '' }: Container) {
  return {
    ID: digest(name),
    Names: name,
    Image: image,
    Service: service,
    State: running ? 'running' : 'exited',
    Status: running ? 'Up 3 hours' : 'Exited (0) 2 minutes ago',
    Ports: running ? ports : '',
  }
}

function containersOf(records: SetupRecords, { name }: Project): Container[] {
  return records.containers.filter(({ project }) => project === name)
}

/** The image of each service, from a file that is laid out as most are. */
function services({ content }: Project): Map<string, string> {
  const section = content.replaceAll('\r', '').match(/^services:\n((?:(?: .*)?(?:\n|$))*)/m)?.[1] ?? ''
  const entries = section.matchAll(/^ {2}([\w.-]+):(.*(?:\n {3}.*)*)/gm)
  return new Map([...entries].map(([, name = '', text]) => [name, text?.match(/image: *(\S+)/)?.[1] ?? name]))
}

/** Sixty-four hexadecimal digits, the same for the same text. */
function digest(text: string): string {
  const bytes = [...atob(madeUpFingerprint(text).slice('SHA256:'.length))]
  return bytes.map(byte => byte.charCodeAt(0).toString(16).padStart(2, '0')).join('')
}
