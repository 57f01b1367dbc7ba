import { readFile, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { sha256OfJson } from '../digests.ts'
import { shell } from '../environment.ts'
import { appInstance } from '../instance/index.ts'
import { findLoginUser, type LoginUser } from './users.ts'

const VERSION = 2

interface RememberedLoginFile {
  /** The proof, encrypted for this user of this PC, as Base64. */
  credential: string
}

/** Where the system cannot encrypt, nothing is remembered; that is no reason to refuse the login. */
export async function rememberLogin(user: LoginUser) {
  await forgetLogin()
  try {
    const { secureStorage } = shell()
    if (!(await secureStorage.isAvailable())) return
    const { username } = user
    const proof = JSON.stringify({ version: VERSION, username, fingerprint: fingerprintOf(user) })
    const credential = (await secureStorage.encrypt(proof)).toString('base64')
    await writeFile(proofFile(), JSON.stringify({ credential } satisfies RememberedLoginFile))
  } catch {}
}

export async function forgetLogin() {
  // Only a recursive removal tries again while a virus scanner holds the file.
  await rm(proofFile(), { force: true, recursive: true, maxRetries: 5 }).catch(() => {})
}

/** The remembered user, unless password or roles have changed since. */
export async function findRememberedUser(): Promise<LoginUser | undefined> {
  try {
    const { credential }: RememberedLoginFile = JSON.parse(await readFile(proofFile(), 'utf8'))
    const { secureStorage } = shell()
    if (!credential || !(await secureStorage.isAvailable())) return undefined
    const proof = JSON.parse(await secureStorage.decrypt(Buffer.from(credential, 'base64')))
    if (proof.version !== VERSION) return undefined
    const user = findLoginUser(proof.username)
    return user && proof.fingerprint === fingerprintOf(user) ? user : undefined
  } catch {
    return undefined
  }
}

function fingerprintOf({ username, credential, roles }: LoginUser): string {
  return sha256OfJson([username, credential, roles])
}

function proofFile(): string {
  return path.join(appInstance().userDataRoot, 'auth-remember.json')
}
