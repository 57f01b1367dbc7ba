/** One call to the capture cloud. */

import { parseJsonRecord } from '../../../shared/json.ts'
import { messageOf, toTrimmedText } from '../../../shared/text.ts'
import type { MobileSyncConfig } from './config.ts'

/** While a call waits, the month close and the sync are kept out. */
const SILENCE_LIMIT_MS = 15_000
const UPLOAD_CHUNK_BYTES = 64 * 1024

/** The cloud has gone silent: further calls would only wait as long again. */
export class CloudTimeoutError extends Error {
  override name = 'CloudTimeoutError'
}

export interface CloudCall {
  /** The segments below the desktop interface. */
  path: string[]
  query?: Record<string, string>
  /** A call with one of these is a POST. */
  json?: object
  form?: FormData
  /** Names the failure when the cloud gives no reason. */
  label: string
}

/** The record that the cloud answers; an unreadable one counts as empty. */
export async function askCloud(config: MobileSyncConfig, call: CloudCall) {
  return readCloudReply(await fetchCloudBytes(config, call))
}

export async function fetchCloudBytes(config: MobileSyncConfig, call: CloudCall): Promise<Buffer> {
  const { ok, status, bytes } = await exchange(config, call)
  if (ok) return bytes
  const { message, error } = readCloudReply(bytes)
  const reason = toTrimmedText(message) || toTrimmedText(error) || `${call.label}：${status}`
  throw new Error(withoutToken(reason, config))
}

export function listOf(member: unknown): unknown[] {
  return Array.isArray(member) ? member : []
}

/** A slow line may take as long as it needs, so long as bytes keep moving. */
async function exchange(config: MobileSyncConfig, call: CloudCall) {
  const silence = new AbortController()
  const timer = setTimeout(() => silence.abort(), SILENCE_LIMIT_MS)
  try {
    const request = await buildRequest(config, call, () => timer.refresh())
    const response = await fetch(addressOf(config, call), { ...request, signal: silence.signal })
    timer.refresh()
    const chunks: Uint8Array[] = []
    for await (const chunk of response.body ?? []) {
      chunks.push(chunk)
      timer.refresh()
    }
    return { ok: response.ok, status: response.status, bytes: Buffer.concat(chunks) }
  } catch (error) {
    if (silence.signal.aborted)
      throw new CloudTimeoutError('手机同步服务超过 15 秒没有响应，请检查网络后重试')
    // Not passed on as the cause: the complaint about a malformed header quotes the token.
    const reason = messageOf((error as Error).cause ?? error) || messageOf(error)
    throw new Error(`无法连接手机同步服务：${withoutToken(reason, config)}`)
  } finally {
    clearTimeout(timer)
  }
}

function addressOf({ serverUrl }: MobileSyncConfig, { path, query }: CloudCall): string {
  const search = query ? `?${new URLSearchParams(query)}` : ''
  return `${serverUrl}/api/pjxt/desktop/${path.map(encodeURIComponent).join('/')}${search}`
}

async function buildRequest(config: MobileSyncConfig, call: CloudCall, onProgress: () => void) {
  const headers = cloudRequestHeaders(config)
  if (!call.json && !call.form) return { headers }
  const encoded = call.form ? new Response(call.form) : Response.json(call.json)
  const bytes = await encoded.bytes()
  headers['content-type'] = encoded.headers.get('content-type') ?? ''
  if (!call.form) return { method: 'POST', headers, body: bytes }
  headers['content-length'] = String(bytes.length)
  return { method: 'POST', headers, body: inChunks(bytes, onProgress), duplex: 'half' as const }
}

function inChunks(bytes: Uint8Array, onProgress: () => void) {
  let sent = 0
  return new ReadableStream({
    pull(stream) {
      onProgress()
      stream.enqueue(bytes.subarray(sent, sent + UPLOAD_CHUNK_BYTES))
      sent += UPLOAD_CHUNK_BYTES
      if (sent >= bytes.length) stream.close()
    },
  })
}

function cloudRequestHeaders(config: MobileSyncConfig): Record<string, string> {
  const { desktopToken, tenantId, tenantName, tenantCode } = config
  return {
    Authorization: `Bearer ${desktopToken}`,
    'x-tenant-id': tenantId,
    ...(tenantName && { 'x-tenant-name': encodeURIComponent(tenantName) }),
    // A header can't carry Chinese characters.
    ...(tenantCode && { 'x-tenant-code': tenantCode.replace(/[^ -~]+/g, encodeURIComponent) }),
  }
}

function readCloudReply(bytes: Buffer): Record<string, unknown> {
  return parseJsonRecord(new TextDecoder().decode(bytes)) ?? {}
}

function withoutToken(text: string, { desktopToken }: MobileSyncConfig): string {
  return text.replaceAll(desktopToken, '***')
}
