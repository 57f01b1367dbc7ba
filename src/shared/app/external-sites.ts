export interface ExternalSite {
  key: ExternalSiteKey
  name: string
  shortName: string
  defaultUrl: string
  /** The site's login also asks for the unit's code. */
  hasCode?: boolean
}

export type ExternalSiteKey = 'renshe' | 'gongjijin'
export type ExternalSiteUrls = Record<ExternalSiteKey, string>

/** What the pages learn of a stored login: never the password. */
export interface ExternalSiteCredentialSummary {
  code: string
  username: string
  hasPassword: boolean
}

export interface ExternalSiteCredentialInput {
  key: ExternalSiteKey
  code?: string
  username?: string
  /** Left empty, the stored password stays. */
  password?: string
}

/** The default addresses never resolve: every installation enters those of its own province. */
export const EXTERNAL_SITES: readonly ExternalSite[] = [
  {
    key: 'renshe',
    name: '省人社',
    shortName: '人社',
    defaultUrl: 'https://renshe.qinghe.invalid/index/',
    hasCode: true,
  },
  {
    key: 'gongjijin',
    name: '公积金',
    shortName: '公积金',
    defaultUrl: 'https://gongjijin.qinghe.invalid/ish/',
  },
]

export const EXTERNAL_SITE_KEYS = EXTERNAL_SITES.map((site) => site.key)

export function defaultExternalSiteUrls(): ExternalSiteUrls {
  return externalSiteMap((site) => site.defaultUrl)
}

/** The session in which a site's embedded view runs, apart from every other. */
export function externalSitePartition(key: ExternalSiteKey): string {
  return `persist:external-${key}`
}

export function externalSiteOf(partition: string): ExternalSite | undefined {
  return EXTERNAL_SITES.find(({ key }) => externalSitePartition(key) === partition)
}

export function externalSiteMap<Value>(
  toValue: (site: ExternalSite) => Value,
): Record<ExternalSiteKey, Value> {
  return Object.fromEntries(EXTERNAL_SITES.map((site) => [site.key, toValue(site)])) as Record<
    ExternalSiteKey,
    Value
  >
}
