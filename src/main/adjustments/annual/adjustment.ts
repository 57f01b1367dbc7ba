/** The year's bases in three steps: preview, export for review, write. */

import { randomUUID } from 'node:crypto'
import {
  type ActiveSalaryWriteDiffRow,
  buildActiveSalaryWriteDiffRows,
  type PreviewReference,
} from '../../../shared/adjustments/active-changes.ts'
import { socialBaseListRows } from '../../../shared/adjustments/annual/declarations.ts'
import { roundAdjustmentYuan } from '../../../shared/adjustments/annual/formulas.ts'
import {
  annualDeductionFields,
  applyBatchSelectionsToManualChanges,
  hasAllHousingAccounts,
  listAnnualAdjustmentBlockers,
  planAnnualAdjustmentChanges,
} from '../../../shared/adjustments/annual/plan.ts'
import { buildAnnualReviewSheets } from '../../../shared/adjustments/annual/review.ts'
import type {
  AnnualAdjustmentExportResult,
  AnnualAdjustmentPreview,
  AnnualAdjustmentRequest,
  AnnualExportRequest,
} from '../../../shared/adjustments/annual/types.ts'
import { sumMoney } from '../../../shared/money.ts'
import { now } from '../../app/clock.ts'
import { getDatabase } from '../../app/database/index.ts'
import { readUnitSettings } from '../../app/settings/index.ts'
import { snapshotPayrollWriteBackState } from '../../payroll/write-back/index.ts'
import { buildWorkbook, saveWorkbook } from '../../workbooks/index.ts'
import { writeBackActiveSalaryChanges } from '../active-write-back.ts'
import {
  captureFiles,
  digestsOfBytes,
  digestsOfFiles,
  MAX_PREVIEWS,
  writeVerifiedOutputFiles,
} from '../reviewed-files.ts'
import { normalizeAnnualRequest, sourcePathsOf, withMaterializedAnnualSources } from './inputs.ts'
import {
  type AnnualAdjustmentSession,
  annualSessions,
  assertAnnualFilesUnchanged,
  assertAnnualTargetUnchanged,
  getAnnualSession,
} from './session.ts'
import { loadAnnualAdjustmentSource } from './sources.ts'
import {
  adjustmentMinuteStamp,
  unitOutputPath,
  writeHousingFundDeclarationWorkbook,
  writeSocialBaseDeclarationWorkbook,
} from './templates.ts'

/**
 * Works from one fixed state: the database snapshot and the bytes of the source files are taken
 * first, everything is computed from them, and the result is kept as a session under the preview's
 * id, where export and apply find it again.
 */
export async function previewAnnualAdjustment(
  request: AnnualAdjustmentRequest,
): Promise<AnnualAdjustmentPreview> {
  if (!['integrated', 'salary-workbook'].includes(request?.dataSourceMode))
    throw new Error('无效的数据源模式')
  // A session holds its source bytes and salary state and stays in the map after the write, so
  // that its receipt can be asked for again. Their number is therefore limited, and checked before
  // any file is read.
  if (annualSessions.size >= MAX_PREVIEWS)
    throw new Error('当前会话预览数量已达上限，请保存处理回执并重启后继续')
  const input = normalizeAnnualRequest(request)
  const db = await getDatabase()
  const target = snapshotPayrollWriteBackState(db)
  const fileBytes = await captureFiles(sourcePathsOf(input))
  const source = await withMaterializedAnnualSources(input, fileBytes, (copies) =>
    loadAnnualAdjustmentSource(copies, target, readUnitSettings(db).unitFullName),
  )
  if (!socialBaseListRows(source.salaryRows).length)
    throw new Error('没有可导出的人员（数据源中缺少可计算社保基数的工资字段）')

  const plan = planAnnualAdjustmentChanges(target, source.salaryRows, annualDeductionFields(input))
  const preview = buildPreview({ input, source, plan, target })
  // The digests come from the captured bytes and not from a second reading, so a file saved anew
  // in between shows up as changed.
  const files = { fileBytes, sourceDigests: digestsOfBytes(fileBytes) }
  const session = { input, preview, source, plan, target, ...files, changes: [], invalid: false }
  // The reading above awaits, and the data may have moved meanwhile. Only a session that passes is
  // put into the map.
  assertAnnualTargetUnchanged(db, session, '预览期间数据发生变化，请重试')
  annualSessions.set(preview.previewId, session)
  // A copy, since the export raises `version` on the session's own object and the caller's must
  // keep the number it was given.
  return { ...preview }
}

export async function exportAnnualAdjustment(
  request: AnnualExportRequest,
): Promise<AnnualAdjustmentExportResult> {
  const session = getAnnualSession(request)
  const { preview, plan } = session
  if (session.exported?.result.status === 'applied')
    throw new Error('本预览已写入，请查看原处理回执')
  const db = await getDatabase()
  assertAnnualTargetUnchanged(db, session)

  // From here on the earlier export can no longer be applied. `exported` is set again only at the
  // end, so a failure on the way leaves nothing to apply.
  session.exported = undefined
  // Comes before the version is raised: if this throws, the caller's reference still holds and the
  // export can be tried again with other choices.
  const chosen = applyBatchSelectionsToManualChanges(plan.manual, request.batchSelections ?? [])
  session.changes = [...plan.changes, ...chosen]
  // Outdates the reference the caller came with: after a preview with version 1 the first export
  // answers 2, and the next export or the write must quote 2.
  preview.version += 1
  const reviewRows = buildActiveSalaryWriteDiffRows(session.target, session.changes)
  const blockers = listAnnualAdjustmentBlockers(session)
  const paths = await writeOutputs(session, reviewRows, blockers)
  assertAnnualTargetUnchanged(db, session)

  const { previewId, version, changedPeopleCount, baseTotal, housingAmountTotal } = preview
  const hasDifferences = reviewRows.some(({ difference }) => difference !== 0)
  const result: AnnualAdjustmentExportResult = {
    previewId,
    version,
    changedPeopleCount,
    baseTotal,
    housingAmountTotal,
    ok: true,
    message: '核对文件已生成，尚未写入工资数据库',
    ...paths,
    reviewRows,
    integratedApplied: 0,
    warnings: preview.warnings,
    blockers,
    canApply: hasDifferences && !blockers.length,
    status: hasDifferences ? 'exported' : 'no-changes',
  }
  // Taken from the files as they now lie on disk. The write compares them again, so a file edited
  // after the export stops it.
  session.exported = { result, digests: digestsOfFiles(Object.values(paths)) }
  return result
}

/** A second call answers the receipt of the first. */
export async function applyAnnualAdjustment(
  reference: PreviewReference,
): Promise<AnnualAdjustmentExportResult> {
  const session = getAnnualSession(reference)
  const { exported, changes } = session
  if (!exported) throw new Error('请先成功生成核对表及申报文件')
  const { result, digests } = exported
  if (result.status === 'applied') return result
  if (!result.canApply) throw new Error(result.blockers.join('；') || '无需写入')

  await writeBackActiveSalaryChanges(changes, {
    validate(db) {
      assertAnnualTargetUnchanged(db, session)
      assertAnnualFilesUnchanged(session, digests)
    },
    // Runs after the rows are updated but inside the same transaction, so a file changed meanwhile
    // undoes them. The database state is not compared here, because the write itself has altered
    // it.
    finalCheck: () => assertAnnualFilesUnchanged(session, digests),
  })
  // Reached only once the transaction has succeeded. The reference keeps its version, so a
  // repeated call gets this receipt from the check above.
  exported.result = {
    ...result,
    status: 'applied',
    canApply: false,
    integratedApplied: changes.length,
    message: '工资数据库已更新；未安排历史补扣',
  }
  return exported.result
}

function buildPreview({
  input,
  source,
  plan,
  target,
}: Pick<AnnualAdjustmentSession, 'input' | 'source' | 'plan' | 'target'>): AnnualAdjustmentPreview {
  const declared = socialBaseListRows(source.salaryRows)
  const housing = source.salaryRows.map((row) => roundAdjustmentYuan(row.housing))
  // `changedPeopleCount` counts a person once, however many fields change. The `updates` and
  // `batchRows` left out here stay in the plan, where the export finds them.
  return {
    previewId: randomUUID(),
    version: 1,
    executionPeriod: target.period,
    dataSourceMode: input.dataSourceMode,
    unitName: source.unitName,
    personCount: declared.length,
    changedPeopleCount: new Set([...plan.changes, ...plan.manual].map(({ idCard }) => idCard)).size,
    baseTotal: sumMoney(declared.map(({ base }) => base)),
    housingAmountTotal: sumMoney(housing),
    autoChanges: plan.changes.map(({ updates, ...change }) => change),
    manualChanges: plan.manual.map(({ batchRows, ...change }) => change),
    missing: plan.missing,
    housingAccountAvailable: Boolean(input.housingAccountWorkbookPath),
    warnings: ['按年度参数计算；不是社保正式核定金额。当前仅保存本次会话预览，重启后需重新核对。'],
  }
}

async function writeOutputs(
  { input, preview, source, fileBytes }: AnnualAdjustmentSession,
  reviewRows: ActiveSalaryWriteDiffRow[],
  blockers: string[],
) {
  const { salaryRows, unitName } = source
  // Such as 202503100905, eight characters of the preview's id, and v2. The version keeps two
  // exports within one minute from taking the same name.
  const stamp = `${adjustmentMinuteStamp()}_${preview.previewId.slice(0, 8)}_v${preview.version}`
  const socialBasePath = unitOutputPath(unitName, `社保基数调整_${stamp}.xlsx`)
  const housingDeclarationPath = unitOutputPath(unitName, `公积金申报_${stamp}.xls`)
  const reviewPath = unitOutputPath(unitName, `年度调整核对_${stamp}.xlsx`)
  // Without the housing fund, or without its list, nobody has an account.
  const declaresHousing = hasAllHousingAccounts(source)
  const bases = socialBaseListRows(salaryRows)
  const includesHousing = input.includeHousing !== false
  const review = { preview, includesHousing, reviewRows, salaryRows, blockers, createdAt: now() }

  await withMaterializedAnnualSources(input, fileBytes, (copies) =>
    writeVerifiedOutputFiles({
      [socialBasePath]: (draft) =>
        writeSocialBaseDeclarationWorkbook(draft, copies.socialBaseTemplatePath, bases),
      ...(declaresHousing && {
        [housingDeclarationPath]: (draft) =>
          writeHousingFundDeclarationWorkbook(draft, copies.housingTemplatePath, source),
      }),
      [reviewPath]: async (draft) =>
        saveWorkbook(draft, await buildWorkbook(buildAnnualReviewSheets(review))),
    }),
  )
  // Without a housing declaration the key is absent, not undefined, as the export makes digests of
  // all values in this object.
  return { reviewPath, socialBasePath, ...(declaresHousing && { housingDeclarationPath }) }
}
