/** The active staff whose amounts differ from last month's, as sheets of the salary import. */

import { parseNumberLoose, sameCents } from '../../money.ts'
import { toTrimmedText } from '../../text.ts'
import type { HistoryRow } from '../tables/history-rows.ts'
import {
  batchCodeOfRow,
  groupCurrentRowsByPerson,
  idCardBatchKey,
  type SalaryRow,
} from '../tables/salary-people.ts'
import { ACTIVE_SALARY_ITEM_FIELDS } from '../write-back/write-back-summary.ts'
import {
  type ChangeFileContext,
  type ChangeImportFiles,
  previousMonthLabel,
  warnAbout,
  withoutChangeFiles,
} from './change-files.ts'
import type { ImportWorkbookSheet, ReportRow } from './report.ts'
import {
  buildSalaryImportLookupSheets,
  keptSalaryImportColumns,
  SALARY_IMPORT_FIELD_COLUMNS,
  salaryImportColumnsForFields,
} from './salary-import.ts'

interface ActiveRow {
  idCard: string
  name: string
  batchCode: string
  fields: SalaryRow
}

interface ChangedRow extends ActiveRow {
  /** `previous` is null for a person who is new in the batch. */
  changes: { field: string; previous: number | null; current: number }[]
}

export interface ActiveSalaryDiff {
  changed: ChangedRow[]
  baselineMissing: boolean
}

const SUBJECT = '在职工资变动'

/** `previous` is null when last month is not in the archive, which is not "no change". */
export function diffActiveSalaryAgainstHistory(
  current: readonly SalaryRow[],
  previous: readonly HistoryRow[] | null,
): ActiveSalaryDiff {
  if (!previous) return { changed: [], baselineMissing: true }
  const latest = new Map(
    previous.map((row) => [idCardBatchKey(row.证件号码, row.工资批次编码), row]),
  )
  const previousRows = Map.groupBy(latest.values(), (row) => row.证件号码)
  const compared = groupCurrentRowsByPerson(current).flatMap(({ idCard, rows }) =>
    rows.map((fields): ChangedRow => {
      const batchCode = batchCodeOfRow(fields)
      const before = findPreviousRow(previousRows.get(idCard) ?? [], batchCode, rows.length)
      const name = toTrimmedText(fields.姓名)
      return { idCard, name, batchCode, fields, changes: listChanges(fields, before) }
    }),
  )
  const changed = compared.filter(({ changes }) => changes.length)
  return { changed: changed.sort((a, b) => a.fields.id - b.fields.id), baselineMissing: false }
}

export function buildActiveSalaryChangeFiles(
  { changed, baselineMissing }: ActiveSalaryDiff,
  headers: readonly string[],
  context: ChangeFileContext,
): ChangeImportFiles {
  const previousMonth = previousMonthLabel(context.period)
  if (baselineMissing)
    return withoutChangeFiles([
      `${SUBJECT}：历史工资中没有 ${previousMonth} 的封存，无法判断哪些人变了，本次未生成在职工资导入文件，回传尚未完成，请人工核实（不是"无变化"）`,
    ])

  const hasCodes = (row: ActiveRow) => isCode(categoryCodeOf(row)) && isCode(row.batchCode)
  const warnings = warnAbout(
    SUBJECT,
    changed.filter((row) => !hasCodes(row)),
    '缺少工资类别编码或工资批次编码，未写入导入文件，请人工处理',
  )
  const groupKeyOf = (row: ActiveRow) => categoryCodeOf(row) + row.batchCode
  const rows = changed.filter(hasCodes).sort((a, b) => groupKeyOf(a).localeCompare(groupKeyOf(b)))
  if (!rows.length) return withoutChangeFiles(warnings)

  const { unitImportCode, unitFullName } = context.unit
  const groups = [...Map.groupBy(rows, groupKeyOf).values()]
  return {
    workbookSheets: [
      ...groups.map((group) => buildGroupSheet(group, headers, context)),
      ...buildSalaryImportLookupSheets([unitImportCode, unitFullName]),
    ],
    reportSheet: {
      name: SUBJECT,
      columns: ['序号', '姓名', '证件号码', '工资批次', `变动（${previousMonth}→本月）`],
      rows: rows.map(reportRowOf),
    },
    warnings,
  }
}

/** The portal's own records name their batch by an id; such a one stands for a person's only row. */
function findPreviousRow(ofPerson: HistoryRow[], batchCode: string, currentRowCount: number) {
  const [first] = ofPerson
  const standsForAny = ofPerson.length === 1 && currentRowCount === 1 && !isCode(first.工资批次编码)
  return standsForAny ? first : ofPerson.find((row) => row.工资批次编码 === batchCode)
}

function listChanges(row: SalaryRow, before?: HistoryRow): ChangedRow['changes'] {
  return ACTIVE_SALARY_ITEM_FIELDS.map((field) => ({
    field,
    previous: before ? parseNumberLoose(before[field]) : null,
    current: parseNumberLoose(row[field]),
  })).filter(({ previous, current }) => !sameCents(previous ?? 0, current))
}

/** A column in the file is imported for every row, so each row carries all the changed fields. */
function buildGroupSheet(
  group: ChangedRow[],
  headers: readonly string[],
  context: ChangeFileContext,
): ImportWorkbookSheet {
  const fields = new Set(group.flatMap(({ changes }) => changes.map(({ field }) => field)))
  const kept = keptSalaryImportColumns(headers, salaryImportColumnsForFields(fields))
  const rows = group.map((row, index) => {
    const cells = identityCellsOf(row, index + 1, context)
    for (const field of fields) {
      const [column, remarkColumn] = SALARY_IMPORT_FIELD_COLUMNS[field]
      const amount = parseNumberLoose(row.fields[field])
      cells[column] = amount
      if (remarkColumn)
        cells[remarkColumn] = toTrimmedText(row.fields.备注一) || (amount > 0 ? '乡镇补贴' : '')
    }
    return cells
  })
  const [categoryCode, { batchCode }] = [categoryCodeOf(group[0]), group[0]]
  return {
    name: batchCode === '001' ? categoryCode : `${categoryCode}-${batchCode}`,
    aoa: [headers, ...rows].map((cells) => kept.map((column) => cells[column])),
  }
}

function identityCellsOf(
  { idCard, name, batchCode, fields }: ActiveRow,
  position: number,
  { period, unit }: ChangeFileContext,
): ReportRow {
  const textOf = (field: string) => toTrimmedText(fields[field])
  return [
    textOf('单位编码') || unit.unitImportCode,
    textOf('单位名称') || unit.unitFullName,
    textOf('工资类别编码'),
    textOf('工资类别名称'),
    period.year,
    period.month,
    name,
    idCard,
    batchCode,
    textOf('工资批次名称'),
    textOf('内设部门编码'),
    textOf('内设部门名称'),
    parseNumberLoose(fields.部门内序号) || position,
  ]
}

function reportRowOf({ name, idCard, batchCode, changes }: ChangedRow, index: number): ReportRow {
  const texts = changes.map(
    ({ field, previous, current }) => `${field} ${previous ?? '新增'}→${current}`,
  )
  return [index + 1, name, idCard, batchCode, texts.join('；')]
}

function categoryCodeOf({ fields }: ActiveRow) {
  return toTrimmedText(fields.工资类别编码).replace(/\D/g, '')
}

function isCode(text: string) {
  return /^\d{3}$/.test(text)
}
