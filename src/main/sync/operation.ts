import { refuseInDevIsolation } from '../app/development/index.ts'
import { runExclusiveOperation } from '../app/requests/index.ts'

type SyncOperationLabel = '创建首次同步' | '导入首次同步' | '同步数据' | '备份并重建同步'

/** These work on the whole database: they keep each other out, and every other writer. */
export async function runSyncOperation<Result>(
  label: SyncOperationLabel,
  work: () => Promise<Result>,
): Promise<Result> {
  refuseInDevIsolation('统一同步')
  return runExclusiveOperation(label, work)
}
