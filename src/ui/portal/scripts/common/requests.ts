/** The portal's interfaces, called from inside its page and so with the user's login. */

import { pathToSend } from '../../../../shared/portal/addresses.ts'
import { isPageAnswer, type PortalAnswer } from './answers.ts'

export const JSON_TYPE = 'application/json;charset=UTF-8'
const FORM_TYPE = 'application/x-www-form-urlencoded; charset=UTF-8'

export interface RequestOptions extends RequestInit {
  /** Also ends the reading of the answer. Without it a request may take as long as it likes. */
  timeoutMs?: number
}

export function request(path: string, { timeoutMs, ...options }: RequestOptions = {}) {
  const signal = timeoutMs ? AbortSignal.timeout(timeoutMs) : undefined
  return fetch(pathToSend(path), { credentials: 'include', signal, ...options })
}

export function postJson(path: string, body: unknown, options?: RequestOptions) {
  return request(path, { ...jsonPost(body), ...options })
}

export function postForm(path: string, fields: Record<string, string>, options?: RequestOptions) {
  return request(path, { ...formPost(fields), ...options })
}

export function jsonPost(body: unknown): RequestInit {
  return { method: 'POST', headers: { 'Content-Type': JSON_TYPE }, body: JSON.stringify(body) }
}

export function formPost(fields: Record<string, string>): RequestInit {
  const body = String(new URLSearchParams(fields))
  return { method: 'POST', headers: { 'Content-Type': FORM_TYPE }, body }
}

export function isTimeout(error: unknown): boolean {
  return ['TimeoutError', 'AbortError'].includes((error as Error | undefined)?.name ?? '')
}

export async function readAnswer(response: Response): Promise<PortalAnswer> {
  const text = await response.text()
  if (isPageAnswer(text))
    throw new Error('一体化返回的是网页而不是数据，登录可能已失效，请重新登录')
  return JSON.parse(text) ?? {}
}

/** For reads that a script can do without: any failure is no answer. */
export function tryRead(path: string, timeoutMs = 10_000): Promise<PortalAnswer | undefined> {
  return request(path, { timeoutMs })
    .then((response) => (response.ok ? readAnswer(response) : undefined))
    .catch(() => undefined)
}

/** The portal's server knows which module is meant only once its page was asked for. */
export async function preheat(path: string) {
  await request(path, { cache: 'no-store', timeoutMs: 5000 }).catch(() => {})
}
