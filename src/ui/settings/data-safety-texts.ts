/*
 * Turns recycle bin batches, restore results and retirement previews into the Chinese texts shown
 * to the user. The functions are pure: they depend on their arguments and the label table alone,
 * and leave showing or asking to the caller.
 */
import type { RecycleBinBatch, RecycleRestoreResult } from '../../shared/worksheets/recycle-bin.ts'
import type { RetirementRevertPreview } from '../../shared/worksheets/retirement.ts'
import type { MessageKind } from '../kit/index.ts'

export const RETIREMENT_KIND = 'worksheet.retire-active-employee'

const BATCH_KIND_LABELS = new Map([
  ['system.wipe-all', '一键清空'],
  ['worksheet.clear', '清空工作表'],
  ['worksheet.delete-records', '批量删除'],
  ['worksheet.delete-record', '删除记录'],
  ['monthly-payroll.delete-run', '删除工资报账'],
  ['monthly-payroll.detail-replace', '替换月度明细'],
  ['history-salary.clear-all', '清空历史工资'],
  ['schoolhire.delete-outputs', '删除校聘报账'],
  ['budget-xls.update', '预算导入更新'],
  [RETIREMENT_KIND, '人员转退休'],
])

export function batchKindLabel(kind: string): string {
  // A kind without a label is shown by its raw key, so a new kind stays visible before it gets an
  // entry above.
  return BATCH_KIND_LABELS.get(kind) ?? kind
}

export function batchTargetLabel({ kind, targetType, targetName }: RecycleBinBatch): string {
  // These two kinds have wording of their own; the others fall back from name to type to a dash,
  // and an empty string counts as absent.
  if (kind === 'system.wipe-all') return '主要业务数据'
  if (kind === 'monthly-payroll.delete-run') return `报账记录 ${targetName}`
  return targetName || targetType || '-'
}

export function restoreToast(result: Omit<RecycleRestoreResult, 'batchId'>): [MessageKind, string] {
  const { restoredRows, conflictRows, skippedRows, failedRows, messages } = result
  const counts = `已恢复 ${restoredRows} 行，冲突 ${conflictRows} 行，跳过 ${skippedRows} 行，失败 ${failedRows} 行`
  // Empty messages are dropped before the cut, so they do not use up any of the three places.
  const details = messages.filter(Boolean).slice(0, 3).join('；')
  const text = details ? `${counts}。${details}` : counts
  // An error means rows failed and none came back. Two restored and one failed is a warning, and
  // so are conflicts alone; all counts at zero pass as success.
  if (failedRows && !restoredRows) return ['error', text]
  return [failedRows || conflictRows || skippedRows ? 'warning' : 'success', text]
}

export function retirementRevertQuestion(preview: RetirementRevertPreview): string {
  const { name, idCard, retiredRowsMissing, modifiedRetiredRows } = preview
  const missing = retiredRowsMissing ? `（另有 ${retiredRowsMissing} 行已不存在）` : ''
  const lines = [
    `将把 ${name || '该人员'}（${idCard || '无证件号'}） 从退休工资撤回到在职工资：`,
    `· 恢复在职工资 ${preview.activeRowsToRestore} 行`,
    `· 删除退休工资 ${preview.retiredRowsToDelete} 行${missing}`,
    '· 各表人员状态将自动刷新回「在职」',
  ]
  // The warning about hand-made changes is added only when there are such rows, as the last line
  // of the question.
  if (modifiedRetiredRows)
    lines.push(
      `⚠ 其中 ${modifiedRetiredRows} 行退休记录转入后被手工修改过，撤销会一并删除这些改动，确定继续吗？`,
    )
  return lines.join('\n')
}
