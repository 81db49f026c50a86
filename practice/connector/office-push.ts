/*
 * Answers the requests that list, save and remove chat robots. Robots stand in a map by id and
 * deliveries in an array, and the three handlers reach both through the world. Saving replaces a
 * robot's entry whole, while removing one also settles the deliveries that still wait for it.
 */
import type { OfficePushHistoryEntry, RobotWrite } from '../../src/settings/office-push/robots'
import { type Answers, Refusal, type World } from './world'

/** The host's chat robots. The practice host sends nothing to any of them. */
export interface HostOfficePush {
  robots: Map<string, Required<RobotWrite>>
  deliveries: OfficePushHistoryEntry[]
}

export const officePushAnswers: Answers = {
  'GET /office-push': ({ officePush: { robots, deliveries } }) => ({
    destinations: [...robots].map(([id, { webhook: _webhook, secret, ...robot }]) => ({
      id,
      ...robot,
      hasSecret: Boolean(secret),
    })),
    history: deliveries,
  }),

  'PUT /office-push/:id': ({ officePush: { robots }, projects }, { params, body }) => {
    // A body without a webhook or secret keeps the saved one, as the list never gives these values
    // out and a client can't send them back. An empty secret does clear the saved one, since the
    // defaults apply to undefined alone.
    const saved = robots.get(params.id!)
    const { name, platform, project, events, enabled } = body as RobotWrite
    const { webhook = saved?.webhook ?? '', secret = saved?.secret ?? '' } = body as RobotWrite
    if (!/^https:\/\/[^\s/]+\S*$/.test(webhook)) throw new Refusal(400, 'Webhook 必须是 HTTPS 地址')
    if (!projects.some(({ id }) => id === project)) throw new Refusal(404, '项目不存在')
    robots.set(params.id!, { name, platform, project, events, enabled, webhook, secret })
    return {}
  },

  'DELETE /office-push/:id': ({ officePush: { robots, deliveries } }, { params }) => {
    robots.delete(params.id!)
    // Only pending deliveries are cancelled. The others keep their state, and the history stays
    // listed after the robot is gone.
    for (const delivery of deliveries) {
      if (delivery.destination === params.id && delivery.state === 'pending') delivery.state = 'cancelled'
    }
    return {}
  },
}

/** Two robots, one of them for an archived project, and a delivery in every state. */
export function demonstrateOfficePush({ officePush: { robots, deliveries }, now }: World): void {
  const webhook = 'https://robots.example.net/hook'
  robots.set('web-team', {
    name: '前端值班群',
    platform: 'feishu',
    project: 'acme-web',
    events: ['complete', 'failure', 'question', 'approval'],
    enabled: true,
    webhook,
    secret: 'practice',
  })
  robots.set('old-site', {
    name: '旧站告警',
    platform: 'wecom',
    project: 'old-site',
    events: ['failure'],
    enabled: false,
    webhook,
    secret: '',
  })
  // No robot is set for release-team, so the history also shows a destination that is missing from
  // the list.
  const past: [minutes: number, destination: string, state: string, error?: string][] = [
    [1, 'web-team', 'pending'],
    [2, 'web-team', 'sending'],
    [35, 'web-team', 'sent'],
    [190, 'web-team', 'failed', '签名校验失败'],
    [1_500, 'old-site', 'expired'],
    [2_900, 'release-team', 'cancelled'],
  ]
  for (const [minutes, destination, state, error] of past) {
    // Created is in seconds while now() counts milliseconds: 35 minutes ago is 2100 seconds back.
    deliveries.push({ destination, state, error, created: Math.floor(now() / 1_000) - 60 * minutes })
  }
}
