import { isSyncRebuildRequiredByRestore } from '../../app/restore-marker/index.ts'

/** Paired as it is, the PC could never sync, and the way out would be to pair both once more. */
export function assertRebuiltAfterRestore() {
  if (isSyncRebuildRequiredByRestore())
    throw new Error('本机恢复过备份，请先在本机“重建首次同步”，再创建或导入首次同步包')
}
