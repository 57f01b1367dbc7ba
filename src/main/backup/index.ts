export { offerEmergencyRestore } from './emergency-restore.ts'
export { registerBackupIpc } from './ipc.ts'
export { runScheduledRestoreAtStartup } from './restore.ts'
export { createBackup, createBackupNamed, runDailyAutoBackup } from './snapshots.ts'
