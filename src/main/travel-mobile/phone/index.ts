export { registerMobileSyncIpc } from './ipc.ts'
export {
  pauseMobileSyncServerForDatabaseWork,
  startMobileSyncServer,
  stopMobileSyncServer,
} from './receiver.ts'
