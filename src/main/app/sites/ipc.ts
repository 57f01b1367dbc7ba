import { requests } from '../../../shared/requests/index.ts'
import { getDatabase, transact } from '../database/index.ts'
import { handle } from '../requests/index.ts'
import { listExternalSiteCredentialSummaries, saveExternalSiteCredential } from './credentials.ts'
import { loadExternalSiteUrls, saveExternalSiteUrls } from './urls.ts'

export function registerSitesIpc() {
  handle(requests.getExternalSiteUrls, async () => loadExternalSiteUrls(await getDatabase()))
  handle(requests.setExternalSiteUrls, (urls) => transact((db) => saveExternalSiteUrls(db, urls)))
  handle(requests.getExternalSiteCredentials, async () =>
    listExternalSiteCredentialSummaries(await getDatabase()),
  )
  handle(requests.setExternalSiteCredential, saveExternalSiteCredential)
}
