import { parseJsonRecord } from '../../../shared/json.ts'
import { messageOf, toTrimmedText } from '../../../shared/text.ts'
import { shell } from '../../app/environment.ts'
import { getPortalOrigin } from '../../app/sites/index.ts'

/** The partition in which the user has logged into the portal. */
export interface PortalSession {
  partition: string
  /** No month can be closed while a request hangs. */
  timeoutMs: number
}

interface PortalApiResponse {
  status_code?: unknown
  reason?: unknown
  data?: unknown
}

const ACCEPTED_STATUS_CODES = ['', '1001', '0000']

/** Asks one of the portal's interfaces: with a body by POST, else by GET. */
export async function requestPortalApi(
  session: PortalSession,
  path: string,
  body?: object,
): Promise<PortalApiResponse> {
  const { status, text } = await sendToPortal(session, path, body)
  if (status < 200 || status > 299) throw new Error(`一体化接口请求失败：${path} HTTP ${status}`)
  const reply: PortalApiResponse | undefined = parseJsonRecord(text.trim())
  if (!reply)
    throw new Error('一体化没有返回工资数据，登录可能已过期。请先在“一体化系统”登录，然后重试')
  const code = toTrimmedText(reply.status_code)
  if (!ACCEPTED_STATUS_CODES.includes(code))
    throw new Error(`一体化接口返回异常：${toTrimmedText(reply.reason) || code}`)
  return reply
}

export async function sendToPortal(
  { partition, timeoutMs }: PortalSession,
  path: string,
  body?: object,
) {
  try {
    return await shell().requestInPartition(partition, {
      url: getPortalOrigin() + path,
      method: body ? 'POST' : 'GET',
      headers: body && { 'content-type': 'application/json;charset=UTF-8' },
      body: body && JSON.stringify(body),
      timeoutMs,
    })
  } catch (cause) {
    throw new Error(`一体化接口请求失败：${messageOf(cause)}`, { cause })
  }
}
