/*
 * Takes a payroll workbook from the file choice through a preview to a stored version. Unsaved
 * edits are settled before the preview, and the commit refers to exactly the preview that the user
 * confirmed. The page stays usable between the steps, so the month on view and the draft are
 * checked again after the waits. Other listeners are told only once a version is stored.
 */
import { h } from 'vue'
import type { TemporaryImportPreview } from '../../shared/temp-payroll/import.ts'
import { salaryApi } from '../bridge.ts'
import { callExclusively, confirmDeed, showNotice, showToast } from '../kit/index.ts'
import type { Editor } from './editor.ts'
import ImportPreviewText from './ImportPreviewText.vue'
import type { Ledger } from './ledger.ts'

export async function importLedgerWorkbook(ledger: Ledger, editor: Editor) {
  // The month on view at the start serves only as a check; the month that is stored comes from the
  // preview.
  const period = ledger.view.value?.period
  const isSameMonth = () => ledger.view.value?.period === period
  const path = await ledger.whileBusy('importing', '选择校聘工资表失败', chooseWorkbook)
  if (!path || !isSameMonth() || !ledger.props.active || !ledger.isEditableNow.value) return
  // confirmLeave refuses while an activity runs, so it is asked between the two whileBusy calls
  // and not inside one.
  if (!(await editor.confirmLeave('导入新工资表'))) return

  const isStored = await ledger.whileBusy('importing', '校聘工资导入失败', async () => {
    const preview = await salaryApi.previewTemporaryPayrollImport(path)
    if (!(await confirmPreview(preview))) return false
    // Checked after the question, since the user may have turned the month or begun a new edit
    // while it stood.
    if (!isSameMonth() || editor.hasUnsavedChanges.value || ledger.notices.hasUpdate)
      throw new Error('界面月份、来源或未保存内容已变化，请重新预览')
    // Sends back the id, version and hash of the preview, which tie the commit to what was shown.
    // The manual edits flag can be true only after the warning in confirmPreview was accepted.
    const saved = await callExclusively(
      salaryApi.commitTemporaryPayrollImport,
      path,
      preview.period,
      {
        previewId: preview.previewId,
        expectedVersion: preview.existingVersion,
        sourceContentHash: preview.sourceContentHash,
        confirmReplaceManualEdits: preview.hasManualEdits,
      },
    )
    showToast('success', `已导入 ${saved.period} 第 ${saved.importVersion} 版校聘工资。`)
    await ledger.loadLedger(saved.period)
    return true
  })
  // If nothing was stored, an update that arrived meanwhile is loaded now.
  if (isStored) ledger.announceChange()
  else if (ledger.notices.hasUpdate) await ledger.loadLedger()
}

async function chooseWorkbook() {
  const files = await salaryApi.chooseAnnualAdjustmentFiles({
    title: '选择校聘工资表',
    multi: false,
  })
  // No chosen file gives undefined, and the import ends there.
  return files?.[0]?.filePath
}

async function confirmPreview(preview: TemporaryImportPreview): Promise<boolean> {
  const message = h(ImportPreviewText, { preview })
  // With blockers there is nothing to confirm: the notice lists them and the answer is false.
  if (preview.blockers.length) {
    await showNotice('error', '校聘工资尚不能导入', message, '返回核对')
    return false
  }
  // Manual edits decide the kind and title, an existing version decides the button text, so the
  // two can combine freely.
  return confirmDeed({
    kind: preview.hasManualEdits ? 'warning' : 'info',
    title: preview.hasManualEdits ? '增量更新人工修改，请确认' : '确认校聘工资导入',
    message,
    deed: preview.existingVersion ? '增量更新，保留旧版' : '确认导入',
  })
}
