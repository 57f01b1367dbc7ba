/*
 * Turns the rows of a file into inserts and updates of one worksheet, in two phases.
 * `prepareBatch` maps the rows, plans an action for each and throws if the import must not go
 * ahead; `writeBatch` takes its result, stores the rows and records the batch. The plans carry the
 * data between the two, and the summary supplies the counts for the message and the result. Salary
 * worksheets that already have people follow a narrower path, on which existing people are mostly
 * passed over.
 */
import { distinct } from '../../../shared/lists.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import type {
  ImportBatchResult,
  ImportCellChange,
  ImportDiffSummary,
  ImportOptions,
} from '../../../shared/worksheets/import.ts'
import { isSalaryAmountField } from '../../../shared/worksheets/salary.ts'
import {
  describeAppendOnlyImport,
  salaryTableImportMode,
} from '../../../shared/worksheets/salary-tables.ts'
import type { WorksheetDefinition } from '../../../shared/worksheets/worksheets.ts'
import { now } from '../../app/clock.ts'
import { type Connection, countRows, quoteIdentifier, updateRow } from '../../app/database/index.ts'
import { tableNameOf } from '../definitions/index.ts'
import { outdateRunsForTouchedSalaryRows } from '../salary/index.ts'
import { incrementTownshipAllowanceForImportBatch } from '../township/index.ts'
import { listRowsAwaitingAmounts } from '../transfer/index.ts'
import { finishBatch, logImport, recordImportedRow, startBatch } from './batches.ts'
import { type MappedRows, mapImportRows } from './map-rows.ts'
import { type ImportRowPlan, planImportRows, summarizeImportPlan } from './plan.ts'
import { type GradeResumePrefillResult, prefillGradeResumeRows } from './steps/grade-resume.ts'
import type { FileRow } from './values.ts'

/** Rows of a file, checked and ready to be written into one worksheet. */
export interface PreparedBatch {
  fileName: string
  worksheet: WorksheetDefinition
  /**
   * Unchanged rows can be among them; the writing functions pick theirs by `action`.
   */
  plans: ImportRowPlan[]
  /**
   * Counted from `plans` alone, so the people in `skippedPlans` do not appear in its figures.
   */
  summary: ImportDiffSummary
  totals: MappedRows['totals']
  /**
   * Present just for 职级简历, where names and numbers are filled in before the mapping.
   */
  gradeResume?: GradeResumePrefillResult
  /** The people whom a filled salary worksheet has already; absent when it was empty. */
  skippedPlans?: ImportRowPlan[]
}

type TownshipCounts = ReturnType<typeof incrementTownshipAllowanceForImportBatch>

/** Every reason to refuse the rows shows here, before anything is written. */
export function prepareBatch(
  db: Connection,
  fileName: string,
  worksheet: WorksheetDefinition,
  fileRows: readonly FileRow[],
  { confirmUpdates = false }: ImportOptions,
): PreparedBatch {
  // The mapping below reads the same `fileRows`, so the names and numbers filled in here reach the
  // table only because this runs first.
  const gradeResume =
    worksheet.name === '职级简历' ? prefillGradeResumeRows(db, fileRows) : undefined
  const { rows, key, totals } = mapImportRows(db, fileName, worksheet, fileRows)
  const allPlans = planImportRows(db, worksheet, rows, key)
  // The mode depends on how many rows the table holds now, so it has to be settled before the
  // writing.
  const isAppendOnly =
    salaryTableImportMode(worksheet.name, countRows(db, worksheet.name)) === 'append-only'
  const { plans, skippedPlans } = isAppendOnly
    ? planForFilledTable(db, worksheet, allPlans)
    : { plans: allPlans }
  // The summary follows the narrowing, so the checks below judge the rows that will be written and
  // not the skipped ones.
  const summary = summarizeImportPlan(plans, key)
  // Confirmation does not help here: without a key nobody can tell whether a row is new or an
  // update.
  if (summary.missingKeyRows) throw new Error(describeMissingKeys(worksheet.name, summary, plans))
  // A filled salary worksheet needs no confirmation, because the updates left in `plans` are just
  // the amounts that `planForFilledTable` let through.
  if (summary.requiresConfirmation && !confirmUpdates && !isAppendOnly)
    throw new Error(describeUnconfirmedUpdates(worksheet.name, summary))
  return {
    fileName,
    worksheet,
    plans,
    summary,
    totals,
    gradeResume,
    skippedPlans,
  }
}

/** New people come in, and the amounts of those whom their retirement here has left at 0. */
function planForFilledTable(
  db: Connection,
  worksheet: WorksheetDefinition,
  allPlans: readonly ImportRowPlan[],
) {
  // For other worksheets the set is empty, so only inserts get through.
  const awaiting = worksheet.name === '退休工资' ? listRowsAwaitingAmounts(db) : new Set()
  const plans: ImportRowPlan[] = []
  const skippedPlans: ImportRowPlan[] = []
  for (const plan of allPlans) {
    const amounts = awaiting.has(plan.recordId) ? amountsIn(plan) : []
    // An insert goes in whole. For a person awaiting amounts a copy of the plan keeps only those
    // changes, so a differing name or unit in the file is not written. Someone awaiting amounts
    // for whom the file has none is skipped like the rest.
    if (plan.action === 'insert') plans.push(plan)
    else if (amounts.length) plans.push({ ...plan, changes: amounts })
    else skippedPlans.push(plan)
  }
  return { plans, skippedPlans }
}

/** With the remark that says what 其他一 is for. */
function amountsIn({ changes }: ImportRowPlan): ImportCellChange[] {
  // Empty cells are left out, so a gap in the file cannot replace a stored amount.
  const amounts = changes.filter(
    ({ fieldName, nextValue }) => isSalaryAmountField(fieldName) && nextValue !== null,
  )
  // The remark comes along with amounts but never alone; a change of 备注一 by itself gives an empty
  // list, and the person is skipped.
  return amounts.length
    ? [...amounts, ...changes.filter(({ fieldName }) => fieldName === '备注一')]
    : []
}

/** `warnings` are those of the whole file: they belong to one of its batches. */
export function writeBatch(
  db: Connection,
  batch: PreparedBatch,
  warnings: readonly string[],
): ImportBatchResult {
  const { fileName, worksheet, summary } = batch
  const createdAt = now().toISOString()
  // The batch is opened first because every row written below is recorded under its id.
  const id = startBatch(db, fileName, worksheet, createdAt)
  insertRows(db, id, batch, createdAt)
  updateRows(db, id, batch, createdAt)
  // This step receives nothing but the batch id, so the rows must be stored and recorded before it
  // runs. Its counts go into the message.
  const township =
    worksheet.name === '乡镇补贴' ? incrementTownshipAllowanceForImportBatch(db, id) : undefined
  // Unchanged and skipped rows do not count. At 0 no salary run is marked as outdated.
  const rowCount = summary.insertedRows + summary.updatedRows
  if (rowCount) outdateRunsForTouchedSalaryRows(db, worksheet)

  const message = [...describeImportBatch(batch, rowCount, township), ...warnings].join('；')
  // The batch is closed last, when the township counts that its message needs are known.
  finishBatch(db, id, { rowCount, message })
  logImport(db, {
    fileName,
    worksheetName: worksheet.name,
    importedRows: rowCount,
    message,
    warnings,
    batchId: id,
  })
  return {
    id,
    sourceName: fileName,
    worksheetName: worksheet.name,
    worksheetId: worksheet.worksheetId,
    status: 'imported',
    rowCount,
    insertedRows: summary.insertedRows,
    updatedRows: summary.updatedRows,
    unchangedRows: summary.unchangedRows,
    message,
    ...(warnings.length && { warnings }),
    createdAt,
  }
}

function insertRows(
  db: Connection,
  batchId: number,
  { worksheet, plans }: PreparedBatch,
  time: string,
) {
  const rows = plans.filter(({ action }) => action === 'insert').map(({ row }) => row)
  // Rows may carry different columns, so one statement is built for all of them together. A row
  // with 姓名 and 金额 and another with 姓名 and 单位 give three columns, plus the two time stamps.
  const columns = distinct(rows.flatMap((row) => Object.keys(row)))
  const sql = `
    INSERT INTO ${tableNameOf(worksheet)}
      (${[...columns.map(quoteIdentifier), 'md_created_at', 'md_updated_at'].join(', ')})
    VALUES (${columns.map(() => '?').join(', ')}, ?, ?)`
  for (const row of rows) {
    // The values follow the order of `columns`, which is also that of the placeholders; the same
    // time fills both stamps.
    const { lastId } = db.run(sql, [...columns.map((column) => row[column]), time, time])
    recordImportedRow(db, batchId, worksheet.name, lastId)
  }
}

function updateRows(
  db: Connection,
  batchId: number,
  { worksheet, plans }: PreparedBatch,
  time: string,
) {
  for (const { action, recordId, changes } of plans) {
    // Inserts are done elsewhere, and unchanged rows are not touched, so they keep their
    // `md_updated_at`.
    if (action !== 'update' || recordId === undefined) continue
    const values = changes.map(({ columnName, nextValue }) => [columnName, nextValue])
    const row = { ...Object.fromEntries(values), md_updated_at: time }
    updateRow(db, worksheet.name, recordId, row)
    // The values from before the update are kept with the batch, for the changed columns only.
    // Inserted rows are recorded without any.
    const previousValues = changes.map(({ columnName, currentValue }) => [columnName, currentValue])
    recordImportedRow(db, batchId, worksheet.name, recordId, Object.fromEntries(previousValues))
  }
}

function describeMissingKeys(
  worksheetName: string,
  { missingKeyRows, uniqueFieldName }: ImportDiffSummary,
  plans: readonly ImportRowPlan[],
): string {
  const refusal = `导入已暂停：${worksheetName} 有 ${missingKeyRows} 行缺少 ${uniqueFieldName}，无法按身份证/唯一键判断是否更新。`
  // Only township forms name the people concerned, as their numbers are often missing and have to
  // be typed in by hand.
  if (worksheetName !== '乡镇补贴') return refusal
  const names = plans
    .filter(({ uniqueKey }) => !uniqueKey)
    .map(({ row }) => toTrimmedText(row.姓名) || '未填姓名')
  return `${refusal}\n缺少的是：${names.join('、')}。请在「姓名」后面紧接着的一列「身份证号」中填好他们的号码（没有这一列就先加上），再重新导入。`
}

function describeUnconfirmedUpdates(worksheetName: string, summary: ImportDiffSummary): string {
  // A 0 is shown as 0; only null and the empty text read 空, so "空 → 0" can be told from no change.
  const shown = (value: unknown) => (value === null || value === '' ? '空' : value)
  // The examples are limited to five updates; inserts among them are left out, since they need no
  // confirmation.
  const examples = summary.examples
    .filter(({ action }) => action === 'update')
    .slice(0, 5)
    .map(({ key, changes }) => {
      const texts = changes.map(
        ({ fieldName, currentValue, nextValue }) =>
          `${fieldName} ${shown(currentValue)} → ${shown(nextValue)}`,
      )
      return `${key}：${texts.join('，')}`
    })
  return [
    `导入已暂停：${worksheetName} 有 ${summary.updatedRows} 行存在字段变化，需要人工确认后才能更新。`,
    ...(examples.length ? ['示例：', ...examples] : []),
    '请在导入预览中确认差异后重新执行导入。',
  ].join('\n')
}

function describeImportBatch(
  { worksheet, summary, totals, gradeResume, skippedPlans }: PreparedBatch,
  rowCount: number,
  township: TownshipCounts | undefined,
): string[] {
  const { insertedRows, updatedRows, unchangedRows } = summary
  const mismatches = `源文件合计与系统重算值不一致 ${totals.mismatchRows} 行，示例：${totals.mismatchExamples.join('；')}`
  // A part that does not apply is undefined, 0 or an empty text, and the `flatMap` at the end
  // drops it. A count of 0 thus removes its sentence, while the line with new, updated and
  // unchanged rows always stays.
  return [
    `导入 ${rowCount} 行到 ${worksheet.name}`,
    township && describeTownship(township),
    gradeResume && describeGradeResume(gradeResume),
    totals.recalculatedRows && `按工资明细重算合计字段 ${totals.recalculatedRows} 行`,
    totals.mismatchRows && mismatches,
    `新增 ${insertedRows} 行，更新 ${updatedRows} 行，未变化跳过 ${unchangedRows} 行`,
    skippedPlans && updatedRows && `转退休后还没有金额的 ${updatedRows} 行已按文件填入`,
    skippedPlans &&
      describeAppendOnlyImport({
        worksheetName: worksheet.name,
        inserted: insertedRows,
        skipped: skippedPlans.length,
      }),
  ].flatMap((part) => part || [])
}

function describeTownship({ adjustedRows, refreshedRows }: TownshipCounts): string {
  // With no adjusted rows the message gives the reason instead of a 0; the number of refreshed
  // rows follows in either case.
  const adjustment = adjustedRows
    ? `按执行时间自动补算 ${adjustedRows} 行`
    : '执行时间为当年或无需加年'
  return `${adjustment}，刷新新标准 ${refreshedRows} 行`
}

function describeGradeResume(counts: GradeResumePrefillResult): string {
  const parts = [
    counts.filledNameRows && `补齐空姓名 ${counts.filledNameRows} 行`,
    counts.filledIdCardRows && `补充身份证号 ${counts.filledIdCardRows} 行`,
    counts.missingNameRows && `缺少姓名 ${counts.missingNameRows} 行`,
    counts.notFoundRows && `人事信息未找到 ${counts.notFoundRows} 行`,
    counts.duplicateRows && `人事信息重名 ${counts.duplicateRows} 行`,
  ].filter(Boolean)
  // When nothing was filled in or missing the text is empty, and `describeImportBatch` leaves it
  // out.
  return parts.length ? `职级简历：${parts.join('，')}` : ''
}
