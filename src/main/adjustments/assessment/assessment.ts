/** The office's assessment in three steps: preview, export for review, write. */

import { randomUUID } from 'node:crypto'
import {
  buildActiveSalaryWriteDiffRows,
  groupChangesByRow,
  type PreviewReference,
} from '../../../shared/adjustments/active-changes.ts'
import { identifyAssessmentAmountsAuto } from '../../../shared/adjustments/assessment/identify.ts'
import { computeManualAssessmentAmounts } from '../../../shared/adjustments/assessment/manual.ts'
import {
  normalizeAssessmentRequest,
  validateInsuranceAssessmentRequest,
} from '../../../shared/adjustments/assessment/request.ts'
import { buildAssessmentReviewSheets } from '../../../shared/adjustments/assessment/review.ts'
import { computeAssessmentRows } from '../../../shared/adjustments/assessment/rows.ts'
import type {
  InsuranceAssessmentPreview,
  InsuranceAssessmentRequest,
} from '../../../shared/adjustments/assessment/types.ts'
import { distinct } from '../../../shared/lists.ts'
import { type Connection, getDatabase } from '../../app/database/index.ts'
import { dataOutputFilePath } from '../../app/instance/index.ts'
import { readRestoredAt } from '../../app/restore-marker/index.ts'
import { readMonthlyPayrollSettings } from '../../app/settings/index.ts'
import { currentHistoryUnitKey } from '../../payroll/history/index.ts'
import { outdateRunsAndBackpayFiles } from '../../payroll/runs/index.ts'
import { snapshotPayrollWriteBackState } from '../../payroll/write-back/index.ts'
import { buildWorkbook, saveWorkbook } from '../../workbooks/index.ts'
import { insertOperationBatch, logRecordSnapshots } from '../../worksheets/operations/index.ts'
import { writeBackActiveSalaryChanges } from '../active-write-back.ts'
import {
  captureFiles,
  digestsOfBytes,
  digestsOfFiles,
  MAX_PREVIEWS,
  writeVerifiedOutputFiles,
} from '../reviewed-files.ts'
import { type AssessmentBasis, loadAssessmentBasis } from './basis.ts'
import { inspectInsuranceAssessmentFile } from './inspect.ts'
import {
  assertAssessmentFilesUnchanged,
  getInsuranceAssessmentSession,
  type InsuranceAssessmentSession,
  insuranceAssessmentSessions,
  revalidateInsuranceAssessmentSession,
} from './session.ts'

const MAX_FILES = 100

/**
 * Reads and computes, but writes nothing to the database. The session stored at the end is what
 * the export and the write work from, so both depend on a preview made here first.
 */
export async function runInsuranceAssessmentPreview(
  request: InsuranceAssessmentRequest,
): Promise<InsuranceAssessmentPreview> {
  validateInsuranceAssessmentRequest(request)
  const paths = request.files.map(({ path }) => path)
  // Two limits share this message: the files of one request, and the sessions held at once.
  if (!paths.length || paths.length > MAX_FILES || insuranceAssessmentSessions.size >= MAX_PREVIEWS)
    throw new Error('请选择核定文件；会话最多100个预览')
  const input = normalizeAssessmentRequest(request)
  // Read once: the inspection and the digests below use the same bytes, so later checks compare
  // with what was really inspected.
  const fileBytes = await captureFiles(paths)
  // Files are matched by position, so `captureFiles` and the normalized request both have to keep
  // the order of the request.
  const inspected = await Promise.all(
    Array.from(fileBytes, async ([path, bytes], index) => ({
      ...input.files[index],
      sheets: await inspectInsuranceAssessmentFile(path, bytes),
    })),
  )

  // Nothing waits from here on, so all that is read of the database belongs to one moment.
  const db = await getDatabase()
  const target = snapshotPayrollWriteBackState(db)
  const basis = loadAssessmentBasis(db, input, target)
  // Results recorded under another key belong to a different unit of the same name. Counting them
  // would set a stranger's deductions against these arrears, so it stops here.
  if (basis.finalResults.some(({ unitKey }) => unitKey !== basis.unitKey))
    throw new Error('同名单位最终补扣来源不一致，请核查单位代码')
  const identify =
    input.mode === 'auto' ? identifyAssessmentAmountsAuto : computeManualAssessmentAmounts
  const identification = identify(input, inspected, basis.context)
  // `changes` is kept back for the session: the write takes what was computed here, not what a
  // caller sends back.
  const { changes, ...outcome } = computeAssessmentRows({
    ...basis,
    request: input,
    identification,
    state: target,
    dataSourceMode: readMonthlyPayrollSettings(db).dataSourceMode,
    readRestoredAt,
  })

  const blockers = distinct([...outcome.normalBlockers, ...outcome.historyBlockers])
  const preview: InsuranceAssessmentPreview = {
    previewId: randomUUID(),
    version: 1,
    unitName: basis.context.unitFullName,
    writeRows: buildActiveSalaryWriteDiffRows(target, changes),
    files: identification.files,
    missingKinds: identification.missingKinds,
    ...outcome,
    blockers,
    warnings: listWarnings(blockers, basis),
    canApply: false,
    applied: false,
  }
  const sourceDigests = digestsOfBytes(fileBytes)
  const session = { input, preview, target, changes, hashes: basis.hashes, sourceDigests }
  // Reading and inspecting took time, so a file altered meanwhile is refused before the session
  // exists.
  assertAssessmentFilesUnchanged(session)
  insuranceAssessmentSessions.set(preview.previewId, session)
  // A copy, so that setting `canApply` on the result does not reach the session's own preview.
  return { ...preview }
}

export async function exportInsuranceAssessmentReview(
  reference: PreviewReference,
): Promise<InsuranceAssessmentPreview> {
  const session = getInsuranceAssessmentSession(reference)
  const { input, preview, changes } = session
  if (preview.applied) return { ...preview }
  const db = await getDatabase()
  revalidateInsuranceAssessmentSession(db, session)
  // The earlier approval is withdrawn before anything is built. If this export fails, the preview
  // cannot be applied on the strength of an older review.
  preview.canApply = false
  preview.reviewPath = undefined
  session.reviewDigests = undefined

  const reviewPath = dataOutputFilePath(`五险核定_${preview.previewId}.xlsx`)
  const review = await buildWorkbook(buildAssessmentReviewSheets(preview, input))
  await writeVerifiedOutputFiles(
    { [reviewPath]: async (draft) => saveWorkbook(draft, review) },
    { unreadable: '核对文件校验失败', taken: '目标文件已存在' },
  )
  // Checked again because building and saving the file waited, and the data may have changed in
  // that time.
  revalidateInsuranceAssessmentSession(db, session)

  // Where the history of the year was asked for as well, its gaps do not hold back the current
  // month; otherwise every blocker counts.
  const blockers = input.currentYearHistory ? preview.normalBlockers : preview.blockers
  // The digest ties the approval to this very file; edited afterwards, it makes the write fail.
  session.reviewDigests = digestsOfFiles([reviewPath])
  preview.reviewPath = reviewPath
  preview.canApply = input.action !== 'arrears' && !blockers.length && changes.length > 0
  return { ...preview }
}

/** Writes the four deductions of the current month, and never any arrears. */
export async function applyInsuranceAssessmentChanges(
  reference: PreviewReference,
): Promise<InsuranceAssessmentPreview> {
  const session = getInsuranceAssessmentSession(reference)
  const { input, preview, changes } = session
  // A repeated call returns the stored outcome and writes nothing more.
  if (preview.applied) return { ...preview }
  // The export leaves `canApply` false for arrears anyway; asked first, this gives the real
  // reason.
  if (input.action === 'arrears') throw new Error('历史补扣仅计算和导出，不允许写入或安排扣款')
  if (!preview.canApply) throw new Error('请先生成核对表并解决阻断异常；无差异无需写入')

  // The review may be long past, so the database is compared with the preview once more before the
  // write. `recordAssessment` belongs to the same write: if it throws, the salaries are not
  // changed either.
  await writeBackActiveSalaryChanges(changes, {
    validate: (db) => revalidateInsuranceAssessmentSession(db, session),
    afterWrite: (db) => recordAssessment(db, session),
    finalCheck: () => assertAssessmentFilesUnchanged(session),
  })
  // Reached only after the write has succeeded, so a failed one can be tried again with the same
  // review.
  preview.applied = true
  preview.canApply = false
  preview.message =
    '正常工资四项已保存，请重新生成本期报表；历史补扣仅计算，未安排扣款，请按核对表手动处理。'
  return { ...preview }
}

/**
 * The first four are always shown. A condition that does not hold leaves `false`, which the filter
 * removes.
 */
function listWarnings(blockers: readonly string[], { finalResults }: AssessmentBasis) {
  return [
    '历史结果须与以前 VBS 或人工已扣款复核；系统无法证明外部处理情况，请勿重复办理',
    '历史补扣仅计算每人净额和汇总，不写历史工资，不生成待执行补扣；后续由经办手动处理',
    '同人逐月正负差额净额核对；应退单独显示，不跨人抵销',
    '临时人员只核对个人金额，不写正式工资',
    blockers.length > 0 && '存在待核查项目，金额仅为已识别部分参考，不可作为完整办理依据',
    finalResults.some(({ status }) => status === 'scheduled') &&
      '已有待执行补扣安排保留，仍会进入原补发文件负支出一；请核对后按原保护流程取消，勿与本次手动处理重复',
  ].filter((warning) => warning !== false)
}

/** The batch also tells the annual estimate whose deductions it must leave alone this month. */
function recordAssessment(
  db: Connection,
  { preview, target, changes }: InsuranceAssessmentSession,
) {
  // A person has several changed fields but is listed once in `normalIds`.
  const batchId = insertOperationBatch(db, {
    kind: 'insurance-assessment.apply',
    targetType: 'payroll',
    targetName: preview.executionMonth,
    reason: '确认正常工资四项核定；历史补扣仅计算',
    meta: {
      unitKey: currentHistoryUnitKey(db),
      normalIds: distinct(changes.map(({ idCard }) => idCard)),
    },
  })
  // `target` dates from the preview, so the rows logged hold the amounts from before the write.
  // Rows without a change are left out.
  const written = groupChangesByRow(changes)
  const rows = target.activeRows.filter(({ id }) => written.has(id))
  logRecordSnapshots(db, { batchId, tableName: '在职工资', action: 'update', rows })
  // Reports made from the old amounts no longer hold. Without a period there is no month whose
  // runs could be marked.
  if (target.period)
    outdateRunsAndBackpayFiles(db, target.period, '正常工资四项核定已确认，请重生成本期报表')
}
