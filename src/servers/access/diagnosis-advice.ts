/*
 * Translates the state and code of a check into a short title and a piece of advice, which serve
 * both the diagnosis page and the copied report. Known codes come from a table, and the rest get a
 * general answer.
 */
import type { DiagnosisCheck } from '../../shell/bridge'

/**
 * The advice is empty for a check that has passed, and the report then leaves out its line.
 */
type Verdict = [title: string, advice: string]

/**
 * Keyed by the `code` of a check. A status that needs no advice of its own can stay out, since
 * `diagnosisFor` still names it.
 */
const connectionDiagnosis: Record<string, Verdict> = {
  'agent-tunnel': [
    'SSH 隧道或远端服务不可用',
    'SSH 登录成功不代表 Agent 正常。检查远端连接服务是否运行、监听的 Agent 端口是否正确，以及 SSH 是否允许端口转发。',
  ],
  dns: [
    '地址解析失败',
    '当前设备无法解析域名，其他服务器能解析并不代表本机可用。检查域名、私人 DNS 和 VPN 分流，尝试切换 Wi-Fi 或移动数据；内网域名可能需要对应网络。',
  ],
  timeout: ['连接超时', '可能是网络丢包、防火墙丢弃、主机休眠或穿透映射失效；核对主机在线状态和映射端口。'],
  route: ['无可用网络路由', '检查手机网络、VPN 和内网可达性；尝试切换 Wi-Fi 或移动网络。'],
  refused: ['端口连接被拒绝', '检查端口是否正确、SSH 或连接服务是否监听，以及防火墙或穿透映射。'],
  tls: ['TLS 证书或握手失败', '核对设备时间、HTTPS 域名和证书有效期、证书链；不要关闭证书验证。'],
  'host-key': [
    'SSH 主机指纹未通过',
    '指纹尚未确认或与已保存的不一致。通过 SSH 连接入口核对服务器身份后确认。',
  ],
  'ssh-auth': ['SSH 登录认证失败', '核对用户名、密码或密钥、公钥是否安装，以及 SSH 服务端允许的认证方式。'],
  credentials: ['SSH 凭据缺失或无法读取', '在编辑服务器或 SSH 密钥管理中检查密码、私钥及密钥口令。'],
  forwarding: ['SSH 端口转发失败', '检查 SSH 的转发权限，以及连接服务是否监听配置的 Agent 端口。'],
  pairing: ['连接服务尚未配对', '在连接服务配置中完成配对，或重新部署并连接。'],
  unconfigured: ['未配置连接服务', '通过连接服务安装与配置入口设置 Agent 连接。SSH 可独立使用。'],
  configuration: ['连接地址配置异常', '检查 Agent 地址的协议、域名、端口和路径前缀。'],
  response: ['响应不是预期的连接服务', '核对地址、路径前缀和穿透映射，可能连接到了其他网站或代理提示页。'],
  'http-401': ['连接服务认证失败', '已保存的配对凭据可能失效，请重新配对连接服务。'],
  'http-403': ['连接服务拒绝访问', '检查配对凭据，以及反向代理或访问控制规则。'],
  'http-404': ['状态接口不存在', '核对 Agent 地址的路径前缀、反向代理转发规则和连接服务版本。'],
  'http-502': ['代理无法连接后端', '检查穿透客户端、反向代理的目标端口和远端连接服务是否运行。'],
  'http-503': ['连接服务暂不可用', '检查远端服务运行状态、主机负载和代理状态，稍后重新检测。'],
  'http-504': ['代理等待后端超时', '检查穿透链路、远端服务响应和主机负载。'],
  connection: ['连接未建立', '检查本机网络、目标地址、远端服务与穿透映射；当前证据不足以确定唯一原因。'],
}

/** What the outcome of a check means, and what to do about it. */
export function diagnosisFor({ state, code }: Pick<DiagnosisCheck, 'state' | 'code'>): Verdict {
  // The state comes first, so a code on a passed check changes nothing.
  if (state === 'passed') return ['通过', '']
  if (code === 'dependency') return ['未检查', '先处理前置检查中的异常，再重新检测。']
  // `hasOwn` keeps a code such as "constructor" from finding an inherited member instead of a
  // verdict.
  if (code && Object.hasOwn(connectionDiagnosis, code)) return connectionDiagnosis[code]!
  // "http-418" is not in the table, so its title becomes "HTTP 418". Without a code there is no
  // match, and the title says that the check was not completed.
  const status = /^http-(.*)/.exec(code ?? '')?.[1]
  return [status === undefined ? '检查未完成' : `HTTP ${status}`, '检查服务配置或稍后重试。']
}
