import { SYNC_LABEL } from '../../shared/app/busy.ts'
import { refuseInDevIsolation } from '../app/development/index.ts'
import { runExclusiveOperation } from '../app/requests/index.ts'
import { pauseMobileSyncServerForDatabaseWork } from '../travel-mobile/phone/index.ts'

/** Each operation, with the words that say it is over. */
const ENDINGS = {
  创建首次同步: '首次导出结束',
  导入首次同步: '同步已结束',
  [SYNC_LABEL]: '同步已结束',
  备份并重建同步: '重建结束',
}

/** These work on the whole database: they keep each other out, and every other writer. */
export async function runSyncOperation<Result>(
  label: keyof typeof ENDINGS,
  work: () => Promise<Result>,
): Promise<Result> {
  refuseInDevIsolation('统一同步')
  return runExclusiveOperation(label, async () => {
    const resume = await pauseMobileSyncServerForDatabaseWork()
    try {
      return await work()
    } finally {
      await resume().catch((error) =>
        console.error(`${ENDINGS[label]}，但手机接收服务未恢复，请手动启动`, error),
      )
    }
  })
}
