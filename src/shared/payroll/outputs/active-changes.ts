/** The active staff whose amounts the portal may not have, as sheets of the salary import. */

import { parseNumberLoose, sameCents } from '../../money.ts'
import { toTrimmedText } from '../../text.ts'
import type { UploadedSalaryRow } from '../runs/uploads.ts'
import type { HistoryRow } from '../tables/history-rows.ts'
import {
  batchCodeOfRow,
  groupCurrentRowsByPerson,
  idCardBatchKey,
  type PersonRows,
  pickMainBatchRow,
  type SalaryRow,
} from '../tables/salary-people.ts'
import type { SalaryImportScope } from '../write-back/write-back.ts'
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

/**
 * The codes and amounts for the file are read from the full row in `fields`, so it must stay
 * complete. `idCard` is the one the rows were grouped by.
 */
interface ActiveRow {
  idCard: string
  name: string
  batchCode: string
  fields: SalaryRow
}

interface ChangedRow extends ActiveRow {
  changes: SalaryChange[]
}

/**
 * A real change and a mere correction share this shape. In a correction `previous` equals
 * `current`, and `uploaded` holds the differing amount.
 */
interface SalaryChange {
  field: string
  /** Null for a person who is new in the batch. */
  previous: number | null
  current: number
  /** Set where only an upload of this month has brought another amount to the portal. */
  uploaded?: number
}

/**
 * An empty `changed` means "nothing to import" only while `baselineMissing` is false.
 */
export interface ActiveSalaryDiff {
  changed: ChangedRow[]
  baselineMissing: boolean
  /** Whoever is new or paid otherwise, but not changed by the workbook, is not among the changed. */
  isByWriteBacks?: boolean
}

const SUBJECT = '在职工资变动'
/** For a school whose tables hold no codes at all. */
const USUAL_CODES = { 工资类别编码: '002', 工资批次编码: '001' }

/** `previous` is null when last month is not in the archive, which is not "no change". */
export function diffActiveSalaryAgainstHistory(
  current: readonly SalaryRow[],
  previous: readonly HistoryRow[] | null,
  uploads: readonly UploadedSalaryRow[] = [],
): ActiveSalaryDiff {
  if (!previous) return { changed: [], baselineMissing: true }
  // Where history has several rows for one person and batch, the last one wins.
  const latest = new Map(
    previous.map((row) => [idCardBatchKey(row.证件号码, row.工资批次编码), row]),
  )
  const previousRows = Map.groupBy(latest.values(), (row) => row.证件号码)
  const changed = collectChangedRows(current, uploads, (row, { idCard, rows }) => {
    // A person without history gets no earlier row, so all amounts other than zero count as new.
    const ofPerson = previousRows.get(idCard) ?? []
    return listChanges(row, findPreviousRow(ofPerson, batchCodeOfRow(row), rows.length))
  })
  return { changed, baselineMissing: false }
}

/** For a month whose forerunner was not sealed here: what the workbook changed in the tables. */
export function listWrittenBackChanges(
  current: readonly SalaryRow[],
  scope: SalaryImportScope,
  uploads: readonly UploadedSalaryRow[],
): ActiveSalaryDiff {
  // The scope decides what counts here, not a comparison of amounts, so a field written back as 0
  // is listed too.
  const changed = collectChangedRows(current, uploads, (row, person) =>
    writtenBackFields(row, person, scope).map((field) => ({
      field,
      previous: null,
      current: parseNumberLoose(row[field]),
    })),
  )
  return { changed, baselineMissing: false, isByWriteBacks: true }
}

/** The current rows. Those that lack a category or batch get a usual row's, where that is clear. */
export function withUsualCodes(rows: readonly SalaryRow[]): SalaryRow[] {
  const newestFirst = rows.toSorted((a, b) => b.id - a.id)
  // The newest row of batch 001 is the model, or else the newest row of all.
  const usual = newestFirst.find((row) => batchCodeOfRow(row) === '001') ?? newestFirst[0]
  const codesOf = (row: SalaryRow, kind: '工资类别' | '工资批次') => {
    const code = `${kind}编码` as const
    // A valid code is left alone together with its name. Otherwise both are replaced, so that they
    // remain a pair.
    if (isCode(toTrimmedText(row[code]))) return {}
    const usualCode = toTrimmedText(usual[code])
    return {
      [code]: isCode(usualCode) ? usualCode : USUAL_CODES[code],
      [`${kind}名称`]: usual[`${kind}名称`],
    }
  }
  // The batch is filled in only for a person with a single row. Someone with a row in 001 and
  // another without a batch could otherwise end up with two rows in 001.
  return groupCurrentRowsByPerson(rows).flatMap(({ rows: own }) =>
    own.map((row) => ({
      ...row,
      ...codesOf(row, '工资类别'),
      ...(own.length === 1 && codesOf(row, '工资批次')),
    })),
  )
}

export function buildActiveSalaryChangeFiles(
  { changed, baselineMissing, isByWriteBacks }: ActiveSalaryDiff,
  headers: readonly string[],
  context: ChangeFileContext,
): ChangeImportFiles {
  const previousMonth = previousMonthLabel(context.period)
  if (baselineMissing)
    return withoutChangeFiles([
      `${SUBJECT}：历史工资中没有 ${previousMonth} 的封存，无法判断哪些人变了，本次未生成在职工资导入文件，回传尚未完成，请人工核实（不是"无变化"）`,
    ])

  const hasCodes = (row: ActiveRow) => isCode(categoryCodeOf(row)) && isCode(row.batchCode)
  const warnings = [
    ...(isByWriteBacks
      ? [
          `${SUBJECT}：历史工资中没有 ${previousMonth} 的封存，在职工资导入文件只包含工资表对工资数据的改动。其他新增或工资有变的人员不在文件中，请到一体化核对`,
        ]
      : []),
    ...warnAbout(
      SUBJECT,
      changed.filter((row) => !hasCodes(row)),
      '缺少工资类别编码或工资批次编码，未写入导入文件，请人工处理',
    ),
  ]
  // Both codes have exactly three digits once `hasCodes` has filtered the rows, so they can be
  // joined without a separator: 002 and 001 give 002001. The sort keeps the order by id within a
  // group.
  const groupKeyOf = (row: ActiveRow) => categoryCodeOf(row) + row.batchCode
  const rows = changed.filter(hasCodes).sort((a, b) => groupKeyOf(a).localeCompare(groupKeyOf(b)))
  if (!rows.length) return withoutChangeFiles(warnings)

  const groups = [...Map.groupBy(rows, groupKeyOf).values()]
  return {
    workbookSheets: [
      ...groups.map((group) => buildGroupSheet(group, headers, context)),
      ...buildSalaryImportLookupSheets(context.unit.unitFullName),
    ],
    reportSheet: {
      name: SUBJECT,
      columns: ['序号', '姓名', '证件号码', '工资批次', `变动（${previousMonth}→本月）`],
      rows: rows.map(reportRowOf),
    },
    warnings,
  }
}

/** Salary amounts replace: whatever an upload of the month may have left in the portal goes again. */
function collectChangedRows(
  current: readonly SalaryRow[],
  uploads: readonly UploadedSalaryRow[],
  changesOf: (row: SalaryRow, person: PersonRows) => SalaryChange[],
): ChangedRow[] {
  // The uploads of one person and batch stay in the order given, on which `findLast` in
  // `listCorrections` depends.
  const uploaded = Map.groupBy(
    uploads.filter(({ kind }) => kind === 'salary'),
    (row) => idCardBatchKey(row.idCard, row.batchCode),
  )
  return groupCurrentRowsByPerson(current)
    .flatMap((person) =>
      person.rows.map((fields): ChangedRow => {
        const { idCard } = person
        const batchCode = batchCodeOfRow(fields)
        // The changes must be known first, because corrections are sought only in the fields they
        // leave out.
        const changes = changesOf(fields, person)
        const corrections = listCorrections(
          fields,
          uploaded.get(idCardBatchKey(idCard, batchCode)) ?? [],
          changes,
        )
        const name = toTrimmedText(fields.姓名)
        return { idCard, name, batchCode, fields, changes: [...changes, ...corrections] }
      }),
    )
    .filter(({ changes }) => changes.length)
    .sort((a, b) => a.fields.id - b.fields.id)
}

function listCorrections(
  row: SalaryRow,
  uploads: readonly UploadedSalaryRow[],
  changes: readonly SalaryChange[],
): SalaryChange[] {
  // A changed field goes into the file with its current amount anyway, which also replaces what an
  // upload left.
  const changed = new Set(changes.map(({ field }) => field))
  return ACTIVE_SALARY_ITEM_FIELDS.filter((field) => !changed.has(field)).flatMap((field) => {
    const current = parseNumberLoose(row[field])
    // A later upload that matches does not cancel an earlier one that differs. After uploads of
    // 100 and 120, with 120 now, 100 is found and 120 is sent again.
    const uploaded = uploads
      .map(({ amounts }) => amounts[field])
      .findLast((amount) => amount !== undefined && !sameCents(amount, current))
    return uploaded === undefined ? [] : { field, previous: current, current, uploaded }
  })
}

/** A scope without rows names no batch: then an amount counts where it lies. */
function writtenBackFields(row: SalaryRow, { idCard, rows }: PersonRows, scope: SalaryImportScope) {
  const fieldsOf = (own: SalaryRow) => scope.rows?.[idCardBatchKey(idCard, batchCodeOfRow(own))]
  // Once the scope names one of the person's rows, the others count as untouched and the search by
  // amount below is skipped.
  if (rows.some(fieldsOf)) return fieldsOf(row) ?? []
  if (!scope.idCards.includes(idCard)) return []
  return scope.fields.filter((field) => {
    // With 300 in one row and 0 in the other, only the first counts. When no row has an amount,
    // the main batch row alone takes the zero, so it is reported once.
    const carrying = rows.filter((own) => parseNumberLoose(own[field]))
    return carrying.length ? carrying.includes(row) : row === pickMainBatchRow(rows)
  })
}

/** The portal's own records name their batch by an id; such a one stands for a person's only row. */
function findPreviousRow(ofPerson: HistoryRow[], batchCode: string, currentRowCount: number) {
  const [first] = ofPerson
  // The length is tested first because `first` is undefined for a person without history. With
  // several rows on either side a batch id could not be assigned, so only an equal batch code
  // matches.
  const standsForAny = ofPerson.length === 1 && currentRowCount === 1 && !isCode(first.工资批次编码)
  return standsForAny ? first : ofPerson.find((row) => row.工资批次编码 === batchCode)
}

function listChanges(row: SalaryRow, before?: HistoryRow): SalaryChange[] {
  // A missing earlier amount is compared as 0, which leaves out the empty items of a new person.
  // It stays null in the result, and the report then prints 新增.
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
  // Cells are first placed at their positions in the full template. The same list of kept columns
  // then cuts both header and rows, so they stay aligned.
  const kept = keptSalaryImportColumns(headers, salaryImportColumnsForFields(fields))
  const rows = group.map((row, index) => {
    const cells = identityCellsOf(row, index + 1, context)
    for (const field of fields) {
      const [column, remarkColumn] = SALARY_IMPORT_FIELD_COLUMNS[field]
      const amount = parseNumberLoose(row.fields[field])
      cells[column] = amount
      // The person's own remark goes first. The standard one is added only to an amount above
      // zero.
      if (remarkColumn)
        cells[remarkColumn] = toTrimmedText(row.fields.备注一) || (amount > 0 ? '乡镇补贴' : '')
    }
    return cells
  })
  const [categoryCode, { batchCode }] = [categoryCodeOf(group[0]), group[0]]
  // All rows of a group share both codes, so the first row can name the sheet: 002 for batch 001,
  // 002-003 for batch 003.
  return {
    name: batchCode === '001' ? categoryCode : `${categoryCode}-${batchCode}`,
    aoa: [headers, ...rows].map((cells) => kept.map((column) => cells[column])),
  }
}

/**
 * The order is fixed: these thirteen cells fill template columns 0 to 12. Unit details missing
 * from the row come from the settings, and a missing or zero 部门内序号 becomes the position in the
 * sheet.
 */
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
  // Gives 岗位工资 1000→1200 for a change, and 岗位工资 1200（更正本月上传过的 1100） for a correction.
  const texts = changes.map(({ field, previous, current, uploaded }) =>
    uploaded === undefined
      ? `${field} ${previous ?? '新增'}→${current}`
      : `${field} ${current}（更正本月上传过的 ${uploaded}）`,
  )
  return [index + 1, name, idCard, batchCode, texts.join('；')]
}

function categoryCodeOf({ fields }: ActiveRow) {
  return toTrimmedText(fields.工资类别编码).replace(/\D/g, '')
}

/**
 * Exactly three digits. Empty text and the longer batch ids of the portal both fail.
 */
function isCode(text: string) {
  return /^\d{3}$/.test(text)
}
