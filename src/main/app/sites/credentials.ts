import {
  EXTERNAL_SITE_KEYS,
  type ExternalSiteCredentialInput,
  type ExternalSiteCredentialSummary,
  type ExternalSiteKey,
  externalSiteMap,
} from '../../../shared/app/external-sites.ts'
import { type Connection, getDatabase, transact } from '../database/index.ts'
import { refuseInDevIsolation } from '../development/index.ts'
import { shell } from '../environment.ts'
import { readJsonSetting, writeJsonSetting } from '../settings/index.ts'

interface ExternalSiteCredential {
  username: string
  code?: string
  /** Encrypted for this user of this PC, as Base64. */
  password?: string
}

export function listExternalSiteCredentialSummaries(db: Connection) {
  return externalSiteMap(({ key }) => summaryOf(readStoredCredential(db, key)))
}

export async function saveExternalSiteCredential(
  input: ExternalSiteCredentialInput,
): Promise<ExternalSiteCredentialSummary> {
  refuseInDevIsolation('保存门户凭据')
  if (!isExternalSiteKey(input?.key)) throw new Error('未知的外部站点')

  const password = await encryptedPassword(input.password)
  return transact((db) => {
    const stored = readStoredCredential(db, input.key)
    const credential: ExternalSiteCredential = {
      username: trimmedOr(input.username, stored.username),
      code: trimmedOr(input.code, stored.code) || undefined,
      password: password ?? stored.password,
    }
    writeJsonSetting(db, credentialKey(input.key), credential)
    return summaryOf(credential)
  })
}

/** The login that is filled into the site's form; nothing when none is stored. */
export async function readExternalSiteCredential(key: ExternalSiteKey) {
  refuseInDevIsolation('读取门户凭据')
  if (!isExternalSiteKey(key)) return undefined
  const stored = readStoredCredential(await getDatabase(), key)
  const login = {
    code: stored.code ?? '',
    username: stored.username,
    password: await decryptedPassword(stored.password),
  }
  return login.code || login.username || login.password ? login : undefined
}

function readStoredCredential(db: Connection, key: ExternalSiteKey): ExternalSiteCredential {
  const { username, code, password } = readJsonSetting(db, credentialKey(key)) ?? {}
  return {
    username: trimmedOr(username, ''),
    code: trimmedOr(code, undefined),
    password: typeof password === 'string' ? password : undefined,
  }
}

function summaryOf({
  code,
  username,
  password,
}: ExternalSiteCredential): ExternalSiteCredentialSummary {
  return { code: code ?? '', username, hasPassword: Boolean(password) }
}

async function encryptedPassword(password: unknown): Promise<string | undefined> {
  if (typeof password !== 'string' || !password) return undefined
  const { secureStorage } = shell()
  if (!(await secureStorage.isAvailable()))
    throw new Error('当前系统无法安全保存密码，请确认 Windows 用户环境和系统密钥服务正常后重试。')
  return (await secureStorage.encrypt(password)).toString('base64')
}

/** Empty when another user or another machine encrypted it. */
async function decryptedPassword(encrypted: string | undefined): Promise<string> {
  const { secureStorage } = shell()
  if (!encrypted || !(await secureStorage.isAvailable())) return ''
  return secureStorage.decrypt(Buffer.from(encrypted, 'base64')).catch(() => '')
}

function isExternalSiteKey(key: unknown): key is ExternalSiteKey {
  return EXTERNAL_SITE_KEYS.some((known) => known === key)
}

function credentialKey(key: ExternalSiteKey): string {
  return `external-site-cred.${key}`
}

function trimmedOr<Fallback>(value: unknown, fallback: Fallback): string | Fallback {
  return typeof value === 'string' ? value.trim() : fallback
}
