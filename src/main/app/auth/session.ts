import type { Permission } from '../../../shared/app/permissions.ts'
import type { AuthSession, LoginRequest } from '../../../shared/app/session.ts'
import { shell } from '../environment.ts'
import { findRememberedUser, forgetLogin, rememberLogin } from './remembered-login.ts'
import { permissionsForRoles } from './roles.ts'
import { findLoginUser, type LoginUser, loginName, splitRoles } from './users.ts'

const LOGGED_OUT: AuthSession = { authenticated: false, roles: [], permissions: [] }

let session = LOGGED_OUT
/** Set from the first login, logout or look at the session on: a login is restored only once. */
let restoring: Promise<void> | undefined

export async function getAuthSession(): Promise<AuthSession> {
  restoring ??= restoreRememberedSession()
  await restoring
  return session
}

export async function loginUser(login?: LoginRequest): Promise<AuthSession> {
  const username = loginName(login?.username)
  const password = String(login?.password ?? '')
  if (!username || !password) throw new Error('请输入用户名和密码')
  const user = findLoginUser(username)
  if (!user || !(await user.accepts(password))) throw new Error('用户名或密码错误')

  await endRestoring()
  session = sessionOf(user)
  if (login?.remember === false) await forgetLogin()
  else await rememberLogin(user)
  return session
}

export async function logoutUser(): Promise<AuthSession> {
  await endRestoring()
  session = LOGGED_OUT
  await forgetLogin()
  return session
}

export async function requirePermission(permission: Permission) {
  if (!(await hasPermission(permission))) throw new Error(`当前用户缺少权限：${permission}`)
}

async function hasPermission(permission: Permission): Promise<boolean> {
  const { roles } = await getAuthSession()
  return permissionsForRoles(developerRoles() ?? roles).includes(permission)
}

/** A developer may try other roles without logging in as somebody else. */
function developerRoles(): string[] | undefined {
  const { NODE_ENV, XINCHOU_LOCAL_ROLES, PAYROLL_LOCAL_ROLES } = process.env
  if (shell().isPackaged || NODE_ENV !== 'development') return undefined
  return [XINCHOU_LOCAL_ROLES, PAYROLL_LOCAL_ROLES].map(splitRoles).find((roles) => roles.length)
}

async function restoreRememberedSession() {
  const user = await findRememberedUser()
  if (user) session = sessionOf(user)
}

/** A restore still under way must not replace what the user has just chosen. */
async function endRestoring() {
  restoring ??= Promise.resolve()
  await restoring
}

function sessionOf({ username, displayName, roles }: LoginUser): AuthSession {
  const permissions = permissionsForRoles(roles)
  return { authenticated: true, username, displayName, roles: [...roles], permissions }
}
