/*
 * Describes a login request and the session with its roles and permissions.
 */
import type { Permission } from './permissions.ts'

export interface AuthSession {
  authenticated: boolean
  username?: string
  displayName?: string
  roles: string[]
  permissions: Permission[]
}

export interface LoginRequest {
  username?: string
  password?: string
  remember?: boolean
}
