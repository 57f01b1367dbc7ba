/** The portal stands in the county's own network; this name never resolves outside of it. */
const DEFAULT_PORTAL_HOST = 'portal.qinghe.invalid'

export function getPortalHost(environment = process.env): string {
  return environment.PAYROLL_PORTAL_HOST?.trim() || DEFAULT_PORTAL_HOST
}

export function getPortalOrigin(environment = process.env): string {
  return `http://${getPortalHost(environment).replace(/^https?:\/\/|\/.*$/gi, '')}`
}

export function isPortalUrl(address: string, environment = process.env): boolean {
  const url = URL.parse(address)
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:') return false
  return url.host === URL.parse(getPortalOrigin(environment))?.host
}
