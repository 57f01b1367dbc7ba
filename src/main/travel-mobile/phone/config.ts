/** Where the capture cloud is and who we are to it. Read anew for every operation. */

import { type Connection, getDatabase } from '../../app/database/index.ts'
import { refuseInDevIsolation } from '../../app/development/index.ts'
import { shell } from '../../app/environment.ts'
import { getSetting } from '../../app/settings/index.ts'

export interface MobileSyncConfig {
  serverUrl: string
  desktopToken: string
  tenantId: string
  tenantName: string
  tenantCode: string
  /** The tenant is only derived from the unit's code, so its phones may still be the demo's. */
  usesDemoTenantFallback: boolean
}

export const DEMO_TENANT_ID = 'yvw_kycm'
const DEFAULT_CLOUD_ENDPOINT = ''
/**
 * `hostname` keeps the brackets of an IPv6 address, hence `[::1]`.
 */
const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '[::1]']
/**
 * Marks a token stored as the base64 of its encrypted bytes; a token without it is used as it
 * stands.
 */
const PROTECTED_TOKEN_PREFIX = 'safe:v1:'

/** The settings `mobile.sync.…`, each with the variable that answers while it is empty. */
const VARIABLES = {
  serverUrl: 'PJXT_SYNC_SERVER_URL',
  captureServerUrl: 'PJXT_CAPTURE_SERVER_URL',
  accountServerUrl: 'PJXT_ACCOUNT_SERVER_URL',
  desktopToken: 'PJXT_DESKTOP_SYNC_TOKEN',
  tenantId: 'PJXT_DESKTOP_TENANT_ID',
  host: 'PJXT_SYNC_HOST',
  port: 'PJXT_SYNC_PORT',
  nodePath: 'PJXT_SYNC_NODE',
}
type SettingName = keyof typeof VARIABLES

/**
 * The order is the precedence: the capture address wins over the account address, and the base
 * `serverUrl` answers only when both are empty.
 */
export function captureCloudConfig(): Promise<MobileSyncConfig> {
  return readMobileSyncConfig(['captureServerUrl', 'accountServerUrl'])
}

export function accountCloudConfig(): Promise<MobileSyncConfig> {
  return readMobileSyncConfig(['accountServerUrl'])
}

/**
 * A setting of nothing but blanks counts as empty and lets the variable answer. With neither set
 * the result is '', so callers test for that and not for undefined.
 */
export function readMobileSetting(db: Connection, name: SettingName): string {
  return getSetting(db, `mobile.sync.${name}`).trim() || (process.env[VARIABLES[name]] ?? '').trim()
}

export async function readMobileSyncDesktopToken(db: Connection): Promise<string> {
  const token = readMobileSetting(db, 'desktopToken')
  if (!token.startsWith(PROTECTED_TOKEN_PREFIX)) return token
  const { secureStorage } = shell()
  if (!(await secureStorage.isAvailable())) throw new Error('系统安全存储不可用，无法读取同步凭据')
  return secureStorage.decrypt(Buffer.from(token.slice(PROTECTED_TOKEN_PREFIX.length), 'base64'))
}

export function tenantIdFromUnitCode(unitCode: string): string {
  // Without the `u` flag `\w` means ASCII letters, digits and underscore, so Chinese characters,
  // spaces and slashes drop out: `AB 01/甲` gives `unt_AB01`. A code with nothing left falls back
  // to the demo tenant.
  const code = unitCode.replace(/[^\w-]/g, '').slice(0, 48)
  return code ? `unt_${code}` : DEMO_TENANT_ID
}

export function isLoopbackUrl(address: string): boolean {
  // An address that can't be parsed gives null, thus '', and doesn't count as loopback.
  return LOOPBACK_HOSTS.includes(URL.parse(address)?.hostname ?? '')
}

async function readMobileSyncConfig(overrides: SettingName[]): Promise<MobileSyncConfig> {
  refuseInDevIsolation('手机远程收发')
  const db = await getDatabase()
  const desktopToken = await readMobileSyncDesktopToken(db)
  const serverUrl = resolveCloudServerUrl(db, overrides)
  if (!serverUrl) throw new Error('未配置手机同步服务地址')
  if (!desktopToken) throw new Error('未配置手机同步凭据')

  const tenantCode = getSetting(db, 'unit_code') || getSetting(db, 'mobile.sync.tenantCode')
  const tenantName = getSetting(db, 'unit_name') || getSetting(db, 'mobile.sync.tenantName')
  const explicitId = readMobileSetting(db, 'tenantId')
  const tenantId = explicitId || tenantIdFromUnitCode(tenantCode)
  // An id that was set explicitly rules the fallback out. So does an empty unit name, because the
  // demo tenant's captures are picked by comparing their buyer with that name.
  const usesDemoTenantFallback = !explicitId && tenantId !== DEMO_TENANT_ID && tenantName !== ''
  return { serverUrl, desktopToken, tenantId, tenantName, tenantCode, usesDemoTenantFallback }
}

/** A loopback address in the base setting is the local receiver's, which is not the cloud. */
function resolveCloudServerUrl(db: Connection, overrides: SettingName[]): string {
  // Only the base address is checked for loopback below; an override is taken as it was set.
  const override = overrides.map((name) => readMobileSetting(db, name)).find(Boolean)
  const base = readMobileSetting(db, 'serverUrl')
  const address = override || (isLoopbackUrl(base) ? '' : base) || DEFAULT_CLOUD_ENDPOINT
  // Paths are appended later, so `/api//` becomes `/api`.
  return address.replace(/\/+$/, '')
}
