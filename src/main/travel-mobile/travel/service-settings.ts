/** Where the travel service is and how it lets this PC in. The program carries none of it. */

import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { parseJsonRecord } from '../../../shared/json.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import { takeFromEnvironment } from '../../app/auth/index.ts'
import { shell } from '../../app/environment.ts'
import { replaceFile } from '../../app/files.ts'
import { appInstance } from '../../app/instance/index.ts'

interface RememberedSettings {
  url?: string
  keyHeader?: string
  keyParameter?: string
  /** For this user of this PC, as Base64. */
  encryptedKey?: string
}

let settings: RememberedSettings = {}
let givenKey: string | undefined

/** Takes over what was given for this start, and remembers it in a folder that no backup holds. */
export async function loadTravelServiceSettings() {
  const given = (name: string) => toTrimmedText(takeFromEnvironment(name)) || undefined
  givenKey = given('PAYROLL_TRAVEL_KEY')
  const stored = await readSettings()
  settings = {
    url: given('PAYROLL_TRAVEL_URL') ?? stored.url,
    keyHeader: given('PAYROLL_TRAVEL_KEY_HEADER') ?? stored.keyHeader,
    keyParameter: given('PAYROLL_TRAVEL_KEY_PARAMETER') ?? stored.keyParameter,
    encryptedKey: givenKey ? await encryptIfPossible(givenKey) : stored.encryptedKey,
  }
  const text = JSON.stringify(settings)
  if (text !== JSON.stringify(stored)) replaceFile(settingsFile(), text)
}

export function travelServiceBaseUrl(): string {
  return (settings.url ?? '').replace(/\/+$/, '')
}

export async function readTravelServiceAccess() {
  const baseUrl = travelServiceBaseUrl()
  const key = givenKey ?? (await readRememberedKey())
  if (!baseUrl || !key) throw new Error('尚未设置差旅登记服务的地址和访问密钥')
  const { keyHeader = 'x-access-key', keyParameter = 'accessKey' } = settings
  return { baseUrl, key, keyHeader, keyParameter }
}

/** Where the system cannot encrypt, the key holds for this start only. */
async function encryptIfPossible(key: string): Promise<string | undefined> {
  const { secureStorage } = shell()
  if (!(await secureStorage.isAvailable())) return undefined
  return (await secureStorage.encrypt(key).catch(() => undefined))?.toString('base64')
}

/** Empty also when another user or PC encrypted it. */
async function readRememberedKey(): Promise<string> {
  const { secureStorage } = shell()
  if (!settings.encryptedKey || !(await secureStorage.isAvailable())) return ''
  return secureStorage.decrypt(Buffer.from(settings.encryptedKey, 'base64')).catch(() => '')
}

async function readSettings(): Promise<RememberedSettings> {
  return parseJsonRecord(await readFile(settingsFile(), 'utf8').catch(() => '')) ?? {}
}

function settingsFile(): string {
  return path.join(appInstance().userDataRoot, 'travel-service.json')
}
