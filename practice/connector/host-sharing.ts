/*
 * Reads and changes the public address under which the host is shared.
 */
import type { HostSharingConfig } from '../../src/shell/bridge'
import { type Answers, Refusal, type World } from './world'

export const hostSharingAnswers: Answers = {
  'GET /host/sharing': configuration,

  'PUT /host/sharing': (world, { body }) => {
    // A caller that sends no expected address skips the comparison with the current one.
    if ((body.expected_public_url ?? world.publicUrl) !== world.publicUrl) {
      throw new Refusal(409, '共享配置已在别处修改，请重新读取后再保存')
    }
    const address = body.public_url
    // The whole pattern is optional, so an empty string passes and clears the address.
    if (typeof address !== 'string' || !/^(https?:\/\/[^\s/?#@]+(\/[^\s?#]*)?)?$/i.test(address)) {
      throw new Refusal(400, '公网访问地址应以 http:// 或 https:// 开头，且不含账号、查询参数或 # 片段')
    }
    world.publicUrl = address.replace(/\/+$/, '')
    return configuration(world)
  },
}

function configuration({ origin, publicUrl }: World): HostSharingConfig {
  const servicePort = Number(origin.match(/:(\d+)$/)?.[1] ?? 443)
  return { localUrl: origin, servicePort, publicUrl, configProtocol: 1 }
}
