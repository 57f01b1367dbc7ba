import { type Connection, transact } from '../app/database/index.ts'
import { isDevIsolationMode } from '../app/development/index.ts'
import { startAutoSyncScheduler } from './auto-sync.ts'
import { prepareChangeCapture, setCaptureSuppressed } from './capture/triggers.ts'
import { markBaselineFailed } from './pairing/nodes.ts'
import { prepareUnifiedSyncSchema } from './schema.ts'
import { readUnifiedSyncStatus } from './status.ts'

export async function startUnifiedSync() {
  await transact((db) => {
    // Again after the opening of the database: a module registered since may have brought its tables.
    prepareUnifiedSyncSchema(db)
    if (isDevIsolationMode()) setCaptureSuppressed(db, true)
    else checkUnifiedSyncOnStartup(db)
  })
  if (!isDevIsolationMode()) startAutoSyncScheduler()
}

/** Reads no month of the history: the pairing takes them as they are, and later writes mark them. */
export function checkUnifiedSyncOnStartup(db: Connection) {
  const { paired, baselineRole, baselineStatus } = readUnifiedSyncStatus(db)
  if (baselineRole === 'receiver' && baselineStatus === 'importing')
    markBaselineFailed(db, '上次首次同步中断，请重新选择原首次同步包继续导入')
  if (paired && (baselineRole === 'authority' || baselineStatus === 'complete'))
    prepareChangeCapture(db)
}
