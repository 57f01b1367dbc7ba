/** The client of the travel service, somebody else's server. It is only ever read. */

import { isRecord, parseJsonRecord } from '../../../shared/json.ts'
import { messageOf, toTrimmedText } from '../../../shared/text.ts'
import type {
  SettingsBySchool,
  TravelApplications,
  TravelListFilter,
} from '../../../shared/travel-mobile/registration.ts'
import { refuseInDevIsolation } from '../../app/development/index.ts'
import { readTravelServiceAccess } from './service-settings.ts'

/** The page waits as long before it shows what this PC has. */
const TIME_LIMIT_SECONDS = 15

/**
 * Nothing of the reply is taken on trust: each member stays unknown until the code below has
 * checked it.
 */
interface TravelServiceReply {
  success?: unknown
  data?: unknown
  error?: unknown
  message?: unknown
}

/**
 * A successful reply without a proper list counts as no registrations, not as an error; only a
 * failed call throws.
 */
export async function fetchTravelApplications(
  filter: TravelListFilter & { status?: string } = {},
): Promise<TravelApplications> {
  const { status, month, keyword } = filter
  const data = await callTravelRemoteService('/travel/applications', { status, month, keyword })
  const { applications, settingsBySchool } = isRecord(data) ? data : {}
  return {
    applications: Array.isArray(applications) ? applications : [],
    settingsBySchool: isRecord(settingsBySchool) ? (settingsBySchool as SettingsBySchool) : {},
  }
}

/**
 * It takes the same way as a real fetch, so it throws the same errors, and ok is never false.
 */
export async function testTravelApplicationsFetch() {
  const { applications } = await fetchTravelApplications()
  return { ok: true as const, count: applications.length }
}

/** Its errors have no cause, and others' texts lose the key: both may quote the request. */
async function callTravelRemoteService(
  path: string,
  parameters: Record<string, string | undefined>,
): Promise<unknown> {
  // This stands before the settings are read and the request is built, so a refusal sends nothing.
  refuseInDevIsolation('差旅远程服务')
  const { baseUrl, key, keyHeader, keyParameter } = await readTravelServiceAccess()
  const query = new URLSearchParams({ [keyParameter]: key })
  // Filters that are undefined or empty are left out of the query.
  for (const [name, value] of Object.entries(parameters)) if (value) query.append(name, value)

  const headers = { Accept: 'application/json', [keyHeader]: key }
  // The catch also covers a body that breaks off, because get reads the text before it returns.
  const { ok, status, text } = await get(`${baseUrl}${path}?${query}`, headers).catch((error) => {
    throw new Error(`连不上差旅登记服务（${baseUrl}）：${withoutKey(reasonOf(error), key)}`)
  })
  const reply: TravelServiceReply = parseJsonRecord(text) ?? {}
  // Both the HTTP status and the success flag must agree; a body without a JSON record fails here
  // and ends in the HTTP status message.
  if (ok && reply.success === true) return reply.data
  const refusal = [reply.error, reply.message].find((value) => value && typeof value === 'string')
  throw new Error(
    withoutKey(toTrimmedText(refusal), key) || `差旅登记服务没有正常应答（HTTP ${status}）`,
  )
}

async function get(url: string, headers: Record<string, string>) {
  // One signal limits connecting and reading the body together.
  const signal = AbortSignal.timeout(TIME_LIMIT_SECONDS * 1000)
  const response = await fetch(url, { headers, signal })
  return { ok: response.ok, status: response.status, text: await response.text() }
}

function reasonOf(error: Error): string {
  if (error.name === 'TimeoutError') return `等待 ${TIME_LIMIT_SECONDS} 秒仍没有应答`
  // A failed fetch tells its real reason in the cause, so that is preferred to the outer message.
  return messageOf(error.cause ?? '') || error.message
}

function withoutKey(text: string, key: string): string {
  // The slice drops the equals sign before the value. A key "a b" is written a+b here and a%20b by
  // encodeURIComponent, so both are replaced besides the plain one.
  const inQuery = String(new URLSearchParams({ '': key })).slice(1)
  const spellings = [inQuery, encodeURIComponent(key), key]
  return spellings.reduce((rest, spelling) => rest.replaceAll(spelling, '***'), text)
}
