/*
 * Carries one person's salary records from the active to the retirement worksheet, once the user
 * has agreed. A preview is fetched first: it either refuses with a message or supplies the figures
 * for the question. Only after a yes does the transfer run, inside `change`, which is handed the
 * failure title and the function that returns the success text.
 */
import type { RetirementTransferPreview } from '../../shared/worksheets/retirement.ts'
import type { WorksheetRecordRow } from '../../shared/worksheets/worksheets.ts'
import { salaryApi } from '../bridge.ts'
import { confirmDeed, showError, showToast } from '../kit/index.ts'
import { deselect } from './page-state.ts'
import { change } from './record-changes.ts'
import { idsOf } from './selection.ts'

/**
 * Shared by the whole module, so a second call is dropped while a preview, question or transfer is
 * pending.
 */
let isRetiring = false

/** Moves everything a person has in 在职工资 to 退休工资. */
export async function retireEmployee(row: WorksheetRecordRow): Promise<void> {
  // An id that is no positive number, such as `unread-3` of a placeholder row, is filtered out,
  // leaving undefined.
  const [recordId] = idsOf([row])
  if (isRetiring || !recordId) return
  isRetiring = true
  try {
    const preview = await salaryApi.previewActiveRetirementTransfer(recordId)
    if (!preview.canApply) showToast('warning', preview.message || '该人员暂不能转入退休工资')
    else if (await confirmTransfer(preview))
      await change('转入退休工资失败', () => transfer(recordId))
  } catch (error) {
    showError(error, '转入退休工资失败')
  } finally {
    isRetiring = false
  }
}

async function transfer(recordId: number): Promise<string> {
  const { insertedRows, deletedRows, statusUpdatedRows } =
    await salaryApi.retireActiveEmployee(recordId)
  deselect([recordId])
  return `已转入退休工资 ${insertedRows} 条，删除在职工资 ${deletedRows} 条，更新人员状态 ${statusUpdatedRows} 行`
}

function confirmTransfer({ name, idCard, activeRowCount, batches }: RetirementTransferPreview) {
  // Without a name the ID number stands alone, not in brackets.
  const person = name ? `${name}（${idCard}）` : idCard
  return confirmDeed({
    title: '转入退休工资',
    message: [
      `确定将 ${person} 转入退休工资吗？`,
      `将转移在职工资全部 ${activeRowCount} 条批次记录：${batches.join('、') || '未记录批次'}。`,
      '转入退休工资前会把退休工资金额字段清零，原在职工资记录将删除。',
    ].join('\n'),
    deed: '转入退休',
  })
}
