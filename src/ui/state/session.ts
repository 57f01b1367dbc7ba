import { shallowRef } from 'vue'
import type { Permission } from '../../shared/app/permissions.ts'
import type { AuthSession } from '../../shared/app/session.ts'
import { sessionHasPermission } from './modules.ts'

export const LOGGED_OUT: AuthSession = { authenticated: false, roles: [], permissions: [] }

export const session = shallowRef<AuthSession>(LOGGED_OUT)

/** Only for showing and hiding: the core tests every request itself. */
export function hasPermission(...anyOf: Permission[]): boolean {
  return sessionHasPermission(session.value, ...anyOf)
}
