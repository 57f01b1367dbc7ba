export { registerTravelReimbursementIpc } from './ipc.ts'
export { loadTravelServiceSettings } from './service-settings.ts'
