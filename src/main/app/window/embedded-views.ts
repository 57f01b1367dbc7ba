import { type ExternalSiteUrls, externalSiteOf } from '../../../shared/app/external-sites.ts'
import { isPortalUrl } from '../sites/index.ts'

const PORTAL_PARTITION = /^(persist:integrated-portal2?-|budget-key-)/

/** An embedded view shows its own site and nothing else, wherever a link or redirect leads. */
export function isAllowedWebviewUrl(
  address: string,
  partition: string,
  externalSiteUrls: ExternalSiteUrls,
): boolean {
  const url = URL.parse(address)
  if (!url || url.username || url.password) return false
  if (PORTAL_PARTITION.test(partition)) return isPortalUrl(address)

  const site = externalSiteOf(partition)
  const siteUrl = site && URL.parse(externalSiteUrls[site.key])
  return url.protocol === 'https:' && url.origin === siteUrl?.origin
}
