import type { Page } from '../../shell/frame/dialog'
import { repeatLoad } from '../../shell/frame/loads'
import { messageId } from '../../shell/text'
import { type GroupToolJob, type MemberHost, runsToolJobs } from './member-host'

const pollPeriod = 2_000

/** Checks a member's group tools and loads them. That is a job of the host, which goes on without the page. */
export function memberTools(page: Page, host: MemberHost, name: string, draw: () => void) {
  let job: GroupToolJob | undefined
  let status = ''
  /** Of a start whose outcome is not known: a second press must not make a second job. */
  let requestId = ''
  /** Grows with each press: what an earlier poll brings after it is stale. */
  let version = 0
  let pressed = false
  let opened = false
  let pollFailed = false

  const underWay = () => job?.status === 'pending' || job?.status === 'loading'

  function show(next?: GroupToolJob): void {
    if (!next) return
    job = next
    status = next.message ?? ''
    if (next.id === requestId) requestId = ''
  }

  /** A job that has ended well says nothing about now: the session may have lost the tools since. */
  async function readJob(): Promise<GroupToolJob | undefined> {
    const read = await page.reply(host.readToolJob())
    if (read?.status !== 'ready') return read
    const { ready, catalogProtocol, message } = await page.reply(host.readTools())
    if (catalogProtocol !== 1)
      return { ...read, message: '请更新此服务器的连接服务，以核验当前会话实际加载的群工具' }
    return ready ? read : { ...read, message: message || '上次加载已完成，当前群工具未连接' }
  }

  async function poll(): Promise<void> {
    const asked = version
    const due = opened ? underWay() : await page.reply(runsToolJobs()).catch(() => false)
    opened = true
    if (!due || pressed) return
    try {
      const read = await readJob()
      if (asked !== version) return
      if (pollFailed) page.clearError()
      pollFailed = false
      show(read)
      draw()
    } catch (error) {
      pollFailed = asked === version
      if (pollFailed) page.fail(error)
    }
  }

  async function act(): Promise<void> {
    if (job?.status === 'pending') return show(await host.cancelToolJob(job.id))
    if (job?.status === 'loading') return // the poll that follows shows how far it is
    status = ''
    const { ready, catalogProtocol, toolCount = 0 } = await page.reply(host.readTools())
    if (catalogProtocol !== 1)
      throw new Error('请先更新此服务器的连接服务：旧版检测不能确认当前会话实际加载的群工具')
    if (ready) {
      status = `${name} 当前会话群工具已连接并核验（${toolCount} 个工具）`
      return
    }
    if (!(await page.reply(runsToolJobs()))) throw new Error('请更新此服务器的连接服务后加载群工具')
    requestId ||= messageId()
    show(await host.startToolJob(requestId))
    requestId = ''
  }

  const pollNow = repeatLoad(page.signal, poll, {
    every: () => (underWay() ? pollPeriod : undefined),
    background: () => false,
  })

  return {
    status: () => status,
    label: () =>
      job?.status === 'pending' ? '取消等待加载' : underWay() ? '查看加载进度' : '检查并加载群工具',
    async press(event: Event): Promise<void> {
      version++
      pressed = true
      await page.change(event, act)
      pressed = false
      draw()
      pollNow()
    },
  }
}
