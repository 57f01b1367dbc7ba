import { isOnPortalHost } from '../../../shared/portal/addresses.ts'

/** The portal stands in the county's own network; this name never resolves outside of it. */
const DEFAULT_PORTAL_HOST = 'portal.qinghe.invalid'

export function getPortalHost(environment = process.env): string {
  return environment.PAYROLL_PORTAL_HOST?.trim() || DEFAULT_PORTAL_HOST
}

export function getPortalOrigin(environment = process.env): string {
  return `http://${getPortalHost(environment).replace(/^https?:\/\/|\/.*$/gi, '')}`
}

export function isPortalUrl(address: string, environment = process.env): boolean {
  return isOnPortalHost(address, getPortalOrigin(environment))
}
