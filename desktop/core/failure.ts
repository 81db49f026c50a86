import type { DiagnosisCode, RequestErrorDetails } from '../../src/shell/bridge'

/** Why an operation has failed, in words that say what to do. The code is for the log and the diagnosis. */
export class Failure extends Error {
  code: string
  /** Of the connector's reply. */
  status?: number
  contentType?: string | null

  constructor(message: string, code = 'Refused', reply: Pick<Failure, 'status' | 'contentType'> = {}) {
    super(message)
    this.code = code
    this.status = reply.status
    this.contentType = reply.contentType
  }
}

const lineTexts = {
  dns: '无法解析服务器地址，请检查域名和网络',
  timeout: '连接服务器超时，请检查网络和服务器状态',
  route: '网络暂不可用，请检查网络或 VPN',
  refused: '服务器拒绝连接，请检查端口以及服务是否运行',
  tls: 'TLS 证书或握手未通过，请核对地址和证书',
  'ssh-auth': 'SSH 登录失败，请核对用户名、密码或密钥',
  'agent-tunnel': '远端端口没有服务在监听，请检查服务是否运行',
  forwarding: '服务器不允许 SSH 端口转发，请检查 SSH 配置',
  connection: '服务器连接暂时中断',
} satisfies Partial<Record<DiagnosisCode, string>>

export type LineCode = keyof typeof lineTexts

export const isLineCode = (code: string): code is LineCode => Object.hasOwn(lineTexts, code)

/** The way to a server is not open. */
export function lineFailure(code: LineCode): Failure {
  return new Failure(lineTexts[code], code)
}

/** The line has ended on the credentials. Some servers refuse a login that way, without a word. */
export const unanswered = () => new Failure(lineTexts.connection, 'Unanswered')

/** What a page is told. The words of an error that nobody has foreseen may hold anything, and stay here. */
export function failureDetails(error: unknown): RequestErrorDetails & { exception: string; message: string } {
  if (error instanceof Failure) {
    const { code, message, status, contentType } = error
    return { exception: code, message, status, contentType }
  }
  return { exception: (error as Error | null)?.name ?? 'Error', message: '操作未能完成，请重试' }
}

export function failureOf({ message = '', exception, status, contentType }: RequestErrorDetails): Failure {
  return new Failure(message, exception, { status, contentType })
}
