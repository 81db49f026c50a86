/*
 * Posts one file as form data and turns the outcome into a promise. XMLHttpRequest is used with
 * its upload events, which report how much has been sent. A reply counts as success only with a
 * 2xx status and a JSON object that has a `name`.
 */
import type { UploadKind } from '../../shell/bridge'
import { userErrorMessage } from '../../shell/errors'
import { readTabText } from '../../shell/host'
import { route } from '../../shell/route'
import type { AttachmentItem } from '../../shell/types'

/**
 * In milliseconds: four minutes for the whole request, the wait for the reply included.
 */
const timeout = 240_000

/**
 * Sends a file of the browser to a session. It is never sent again by itself: after a lost connection nobody
 * knows whether the host has it.
 */
export function sendFile(
  sid: string,
  kind: UploadKind,
  file: File,
  progress: (sent: number, total: number) => void,
): Promise<AttachmentItem> {
  // Defaults stand in for undefined values only: an empty `token` given here stays empty, and no
  // Authorization header is sent.
  const { apiBase = '/vantle-api', token = readTabText('token') } = globalThis.VantleShare ?? {}
  const request = new XMLHttpRequest()
  const action = kind === 'image' ? 'upload' : 'upload-file'
  request.open('POST', apiBase + route`/sessions/${sid}/${action}`)
  if (token) request.setRequestHeader('Authorization', `Bearer ${token}`)
  request.timeout = timeout
  const form = new FormData()
  form.append('file', file)

  return new Promise((resolve, reject) => {
    const fail = (message: string) => reject(new Error(message))
    // A total of 0 tells the receiver that the size is unknown.
    request.upload.onprogress = ({ loaded, total, lengthComputable }) =>
      progress(loaded, lengthComputable ? total : 0)
    request.onerror = () => fail('上传连接中断，接收状态未知，请检查目标目录')
    request.ontimeout = () => fail('上传超时，接收状态未知，请检查目标目录')
    request.onload = () => {
      const { status, responseText } = request
      const reply = jsonObject(responseText)
      const taken = status >= 200 && status < 300
      // The body is checked before the status: a 507 with a `detail` fails with that text, one
      // without JSON with its number.
      if (!reply) fail(`上传响应异常（HTTP ${status}）`)
      else if (!taken) fail(reply.detail ? userErrorMessage(reply.detail) : `上传失败（HTTP ${status}）`)
      else if (typeof reply.name !== 'string') fail('上传响应不完整，接收状态未知，请检查目标目录')
      else resolve(reply as unknown as AttachmentItem)
    }
    request.send(form)
  })
}

function jsonObject(text: string): Record<string, unknown> | null {
  try {
    const value = JSON.parse(text)
    // A parsed `null` is of type 'object' too and comes back as null.
    return typeof value === 'object' ? value : null
  } catch {
    return null
  }
}
