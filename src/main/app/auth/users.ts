import { matchesSecret } from '../../../shared/app/secrets.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import { loadAccessSettings, loginPasswordHash, takeFromEnvironment } from './access-settings.ts'

export interface LoginUser {
  username: string
  displayName: string
  roles: string[]
  /** Changes with the password: the password of a configured user, the hash of a built-in one. */
  credential: string
  accepts(password: string): boolean | Promise<boolean>
}

const BUILTIN_LOGIN_USERS = [
  { username: 'admin', displayName: '系统管理员', roles: ['system-admin'] },
  { username: 'payroll', displayName: '工资管理员', roles: ['payroll-admin'] },
  { username: 'reimbursement', displayName: '报账管理员', roles: ['reimbursement-admin'] },
  {
    username: 'viewer',
    displayName: '只读用户',
    roles: ['payroll-viewer', 'reimbursement-viewer'],
  },
]

let users: LoginUser[] = []

/** Configured users take the place of the built-in ones. */
export async function prepareLoginUsers() {
  await loadAccessSettings()
  const configured = entriesOf(takeFromEnvironment('XINCHOU_AUTH_USERS')).flatMap(readUser)
  users = configured.length ? configured : builtinUsers(await loginPasswordHash())
}

export function findLoginUser(username: string): LoginUser | undefined {
  return users.find((user) => loginName(user.username) === loginName(username))
}

/** How user names are compared. */
export function loginName(username: unknown): string {
  return toTrimmedText(username).toLowerCase()
}

export function splitRoles(text = ''): string[] {
  return text.split(/[,;\s]+/).filter(Boolean)
}

function builtinUsers(credential: string): LoginUser[] {
  const accepts = (password: string) => matchesSecret(password, credential)
  return BUILTIN_LOGIN_USERS.map((user) => ({ ...user, credential, accepts }))
}

function entriesOf(json = ''): Record<string, unknown>[] {
  try {
    const entries = JSON.parse(json)
    return Array.isArray(entries)
      ? entries.filter((entry) => entry && typeof entry === 'object')
      : []
  } catch {
    return []
  }
}

function readUser(entry: Record<string, unknown>): LoginUser[] {
  const username = toTrimmedText(entry.username)
  const credential = String(entry.password ?? '')
  const roles = Array.isArray(entry.roles)
    ? entry.roles.map(toTrimmedText).filter(Boolean)
    : splitRoles(String(entry.roles ?? ''))
  if (!username || !credential || !roles.length) return []

  const displayName = toTrimmedText(entry.displayName || entry.name) || username
  const accepts = (password: string) => password === credential
  return [{ username, displayName, roles, credential, accepts }]
}
