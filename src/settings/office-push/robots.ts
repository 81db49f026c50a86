import { listOf } from '../../shell/border'
import type { Method } from '../../shell/bridge'
import { activeServerProfile } from '../../shell/host'
import { route } from '../../shell/route'
import { api, bridgeRequest } from '../../shell/transport'
import type { ProjectRecord } from '../../shell/types'

// The chat robots to which a host reports its sessions. Their webhooks and secrets never come back from it.

export const platforms = { feishu: '飞书', wecom: '企业微信', dingtalk: '钉钉' }
export const pushEvents = {
  complete: '任务完成',
  failure: '执行失败',
  question: '等待回答',
  approval: '等待授权',
}

export interface OfficePushDestination {
  id: string
  name: string
  platform: keyof typeof platforms
  project: string
  events: string[]
  enabled: boolean
  hasSecret: boolean
}

export interface OfficePushHistoryEntry {
  /** The robot's id. */
  destination: string
  state: string
  /** In seconds. */
  created: number
  error?: string
}

/** The host keeps a webhook or a secret that is left out. An empty secret clears it. */
export interface RobotWrite extends Omit<OfficePushDestination, 'id' | 'hasSecret'> {
  webhook?: string
  secret?: string
}

export interface OfficePush {
  destinations: OfficePushDestination[]
  history: OfficePushHistoryEntry[]
  projects: ProjectRecord[]
}

export async function readOfficePush(): Promise<OfficePush> {
  const [push, projects] = await Promise.all([
    ask<Partial<OfficePush> | undefined>('GET', '/office-push'),
    ask<ProjectRecord[]>('GET', '/projects'),
  ])
  return {
    destinations: listOf(push?.destinations).map(robot => ({ ...robot, events: listOf(robot.events) })),
    history: listOf(push?.history),
    projects: listOf(projects),
  }
}

/** Creates or replaces, and so is safe to repeat. */
export async function saveRobot(id: string, robot: RobotWrite): Promise<void> {
  await ask('PUT', route`/office-push/${id}`, robot)
}

/** Also cancels its pending deliveries. */
export async function removeRobot(id: string): Promise<void> {
  await ask('DELETE', route`/office-push/${id}`)
}

async function ask<T>(method: Method, path: string, body?: unknown): Promise<T> {
  if (globalThis.Native?.requestForProfile) return bridgeRequest<T>(activeServerProfile, method, path, body)
  return api<T>(path, body, method)
}
