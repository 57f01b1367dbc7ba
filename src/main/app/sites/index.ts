export { readExternalSiteCredential } from './credentials.ts'
export { registerSitesIpc } from './ipc.ts'
export { getPortalHost, getPortalOrigin, isPortalUrl } from './portal.ts'
export { loadExternalSiteUrls } from './urls.ts'
