import { type ExternalSiteUrls, externalSiteMap } from '../../../shared/app/external-sites.ts'
import type { Connection } from '../database/index.ts'
import { readJsonSetting, writeJsonSetting } from '../settings/index.ts'

const URLS_KEY = 'external-site-urls'

export function loadExternalSiteUrls(db: Connection): ExternalSiteUrls {
  return resolveExternalSiteUrls(readJsonSetting(db, URLS_KEY))
}

/** A site left blank goes back to its default address. */
export function saveExternalSiteUrls(
  db: Connection,
  given: Partial<ExternalSiteUrls>,
): ExternalSiteUrls {
  const urls = resolveExternalSiteUrls(given)
  writeJsonSetting(db, URLS_KEY, urls)
  return urls
}

function resolveExternalSiteUrls(given: Record<string, unknown> = {}): ExternalSiteUrls {
  return externalSiteMap(({ key, defaultUrl }) => {
    const url = given?.[key]
    return (typeof url === 'string' && url.trim()) || defaultUrl
  })
}
