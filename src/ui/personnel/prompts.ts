/** After an import, offers to carry what the worksheet says of its people into 人事信息. */

import {
  flattenHrSyncDiffs,
  type HrSyncDiff,
  type HrSyncPreview,
  type HrSyncResult,
} from '../../shared/personnel/hr-sync.ts'
import { salaryApi } from '../bridge.ts'
import {
  callExclusively,
  callInBackground,
  showError,
  showNotice,
  showToast,
} from '../kit/index.ts'
import { hasPermission, loadAppSummary } from '../state/index.ts'
import { loadWorksheetRecords } from '../worksheets/index.ts'
import { openHrSyncDiffDialog } from './diff-question.ts'
import { formatTownshipIdCardIssues } from './township-issues.ts'

const SALARY = '在职工资'
const DETAIL = '在编教职工基本信息'
const TOWNSHIP = '乡镇补贴'

const PROMPTS = new Map([
  [SALARY, { run: syncPersonnelFromActiveSalary, failure: '人事信息更新失败' }],
  [DETAIL, { run: syncPersonnelFromTeacherDetail, failure: '在编教职工信息同步失败' }],
  [TOWNSHIP, { run: syncPersonnelFromTownship, failure: '乡镇补贴同步失败' }],
])

const running = new Set<string>()

/** Does nothing for other worksheets, or while the worksheet's prompt is running already. */
export async function promptHrSyncAfterImport(worksheetName = ''): Promise<void> {
  const prompt = PROMPTS.get(worksheetName)
  if (!prompt || running.has(worksheetName)) return
  running.add(worksheetName)
  try {
    await prompt.run()
  } catch (error) {
    showError(error, prompt.failure)
  } finally {
    running.delete(worksheetName)
  }
}

/** Fills an empty 人事信息 from what is there. */
export async function autoSyncPersonnelAfterLogin(): Promise<void> {
  if (!hasPermission('payroll.edit')) return
  const sources = [
    [SALARY, salaryApi.previewHrMasterSyncFromIntegrated],
    [DETAIL, salaryApi.previewTeacherDetailMasterSync],
  ] as const
  for (const [worksheetName, preview] of sources) {
    // Nobody asked for it, so a failure needs no message.
    const found = await callInBackground(preview).catch(() => undefined)
    if (found?.masterRows) return
    if (found?.updatableRows) await promptHrSyncAfterImport(worksheetName)
  }
}

async function syncPersonnelFromActiveSalary() {
  const preview = await callInBackground(salaryApi.previewHrMasterSyncFromIntegrated)
  const { missingIdCardRows, missingLookupRows } = preview
  const notes = notesOf(
    missingIdCardRows && `${SALARY}有 ${missingIdCardRows} 条缺少证件号码，未纳入人事信息匹配。`,
    missingLookupRows &&
      `${SALARY}有 ${missingLookupRows} 条按工资金额未匹配到岗位/薪级对照，未纳入本次更新。`,
  )
  if (!preview.updatableRows) return showMatchNotes(`${SALARY}身份证匹配提醒`, notes)
  const confirmed = preview.masterRows
    ? await ask(SALARY, countsOf(preview), notes, preview.diffs)
    : flattenHrSyncDiffs(preview.diffs)
  if (!confirmed) return
  announce(await callExclusively(salaryApi.applyHrMasterSyncFromIntegrated, confirmed))
  await loadAppSummary()
  await loadWorksheetRecords()
}

async function syncPersonnelFromTeacherDetail() {
  const preview = await callInBackground(salaryApi.previewTeacherDetailMasterSync)
  const { missingIdCardRows } = preview
  const notes = notesOf(
    missingIdCardRows && `${DETAIL}有 ${missingIdCardRows} 条缺少身份证号码，未纳入人事信息匹配。`,
  )
  if (!preview.updatableRows) return showMatchNotes('在编教职工身份证匹配提醒', notes)
  const title = preview.masterRows ? undefined : '更新人事信息主表'
  const confirmed = await ask(DETAIL, countsOf(preview), notes, preview.diffs, title)
  if (!confirmed) return
  announce(await callExclusively(salaryApi.applyTeacherDetailMasterSync, confirmed))
  await loadWorksheetRecords()
}

async function syncPersonnelFromTownship() {
  const fill = await callInBackground(salaryApi.fillTownshipIdCardsByHrName)
  if (fill.updatedRows) {
    showToast('success', `已根据人事信息补全乡镇补贴身份证号：${fill.updatedRows} 条`)
    await loadWorksheetRecords()
  }
  if (
    fill.issues.length &&
    !(await showNotice(
      'warning',
      '乡镇补贴身份证号提醒',
      formatTownshipIdCardIssues(fill),
      '知道了',
    ))
  )
    return

  const { missingMasterRows, updatableRows, diffs } = await callInBackground(
    salaryApi.previewTownshipMasterSync,
  )
  const notes = notesOf(
    missingMasterRows &&
      `乡镇补贴有 ${missingMasterRows} 条身份证号在人事信息中未匹配到，未纳入本次更新。`,
  )
  if (!updatableRows) return showMatchNotes('乡镇补贴身份证匹配提醒', notes)
  const confirmed = await ask(TOWNSHIP, `更新 ${updatableRows} 人`, notes, diffs)
  if (!confirmed) return
  const { updatedRows } = await callExclusively(salaryApi.applyTownshipMasterSync, confirmed)
  showToast('success', `已更新人事信息：${updatedRows} 人`)
  await loadWorksheetRecords()
}

function ask(
  sourceName: string,
  counts: string,
  notes: string[],
  diffs: HrSyncDiff[],
  title = '发现人事信息差异',
) {
  const summary = [`${sourceName}：${counts}`, ...notes].join('；')
  return openHrSyncDiffDialog({ title, summary, sourceName, changes: flattenHrSyncDiffs(diffs) })
}

async function showMatchNotes(title: string, notes: string[]) {
  if (notes.length) await showNotice('warning', title, notes.join('\n'), '知道了')
}

function announce({ insertedRows, updatedRows }: HrSyncResult) {
  showToast('success', `已更新人事信息：新增 ${insertedRows} 人，更新 ${updatedRows} 人`)
}

function countsOf({ insertRows, updateRows }: HrSyncPreview): string {
  return `新增 ${insertRows} 人，更新 ${updateRows} 人`
}

function notesOf(...notes: (string | 0 | undefined)[]): string[] {
  return notes.filter((note) => typeof note === 'string')
}
