/*
 * Works out how the salary worksheets will look once the prepared batches are written, and words a
 * warning for each kind of doubtful pay. Stored rows with their planned changes and the planned
 * inserts become one list, which the three checks read together with what the file held. The
 * tables must still be in their old state: after the write, new people would be read as stored
 * ones and again as inserts.
 */
import { normalizeCodeKey, normalizeIdCardKey, normalizeNameKey } from '../../../shared/identity.ts'
import { formatMoneyZh, parseNumberLoose, sumMoney } from '../../../shared/money.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import type { ImportCellChange } from '../../../shared/worksheets/import.ts'
import { isSalaryWorksheetName } from '../../../shared/worksheets/personnel.ts'
import { SALARY_WORKSHEET_NAMES } from '../../../shared/worksheets/salary.ts'
import { type Connection, type Row, readAllRows } from '../../app/database/index.ts'
import type { PreparedBatch } from './write-batch.ts'

/** A row of a salary worksheet as the import leaves it. */
interface PayRow {
  worksheetName: string
  idCard: string
  name: string
  batchCode: string
  /**
   * 实发合计 with the planned changes already applied.
   */
  actualPay: number
  /**
   * True for planned inserts only; a row that is merely updated counts as stored.
   */
  isNew: boolean
}

/**
 * The people whose pay a salary file may get wrong, with what to do, the gravest first. Ask before
 * the batches are written.
 */
export function describePeopleToCheck(db: Connection, batches: readonly PreparedBatch[]): string[] {
  if (!batches.some(({ worksheet }) => isSalaryWorksheetName(worksheet.name))) return []
  const rows = SALARY_WORKSHEET_NAMES.flatMap((name) => payRowsAfter(db, name, batches))
  // Skipped rows count too: their people do stand in the file and must not look as if their number
  // had vanished.
  const inFile = batches.flatMap(({ plans, skippedPlans = [] }) => [...plans, ...skippedPlans])
  const idCardsInFile = new Set(inFile.map(({ uniqueKey }) => uniqueKey))
  return [
    ...withPeople(
      '新增人员与表中原有人员同名，文件里没有原来的证件号码。如果是同一个人更正了号码，请删去原来的一行，以免发两份',
      listRenumbered(rows, idCardsInFile),
    ),
    ...withPeople('新增后在两张工资表里都有工资，请核对是否重复', listPaidTwice(rows)),
    ...withPeople(
      '「退休工资」里是 0、文件里有金额，没有改动。如果应该发放，请在表中填上金额',
      listLeftAtZero(rows, batches),
    ),
  ]
}

function payRowsAfter(db: Connection, worksheetName: string, batches: readonly PreparedBatch[]) {
  const plans = batches.flatMap(({ worksheet, plans }) =>
    worksheet.name === worksheetName ? plans : [],
  )
  // Inserts have no `recordId` and share the key `undefined`, which the numeric lookup below never
  // meets.
  const changed = new Map(plans.map(({ recordId, changes }) => [recordId, valuesOf(changes)]))
  const stored = readAllRows(db, worksheetName).map((row) =>
    payRowOf(worksheetName, { ...row, ...changed.get(Number(row.id)) }, false),
  )
  const added = plans
    .filter(({ action }) => action === 'insert')
    .map(({ row }) => payRowOf(worksheetName, row, true))
  return [...stored, ...added]
}

function valuesOf(changes: readonly ImportCellChange[]): Row {
  return Object.fromEntries(changes.map(({ columnName, nextValue }) => [columnName, nextValue]))
}

function payRowOf(worksheetName: string, row: Row, isNew: boolean): PayRow {
  return {
    worksheetName,
    idCard: normalizeIdCardKey(row.证件号码),
    name: toTrimmedText(row.姓名),
    batchCode: normalizeCodeKey(row.工资批次编码),
    actualPay: parseNumberLoose(row.实发合计),
    isNew,
  }
}

/** Somebody whose number was corrected in the portal comes in as a new person. */
function listRenumbered(rows: readonly PayRow[], idCardsInFile: ReadonlySet<string | undefined>) {
  // The same name counts only within one worksheet and batch.
  const placeOf = ({ worksheetName, batchCode, name }: PayRow) =>
    [worksheetName, batchCode, normalizeNameKey(name)].join('\0')
  // Former rows are those whose own number the file no longer has; a namesake still in the file is
  // thereby ruled out.
  const missing = Map.groupBy(
    rows.filter(({ isNew, name, idCard }) => !isNew && name && !idCardsInFile.has(idCard)),
    placeOf,
  )
  return rows.flatMap((row) => {
    // If several former rows fit, the first is named.
    const [former] = (row.isNew && missing.get(placeOf(row))) || []
    return former
      ? `${row.name}（「${row.worksheetName}」，原 ${former.idCard || '无号码'}，新 ${row.idCard}）`
      : []
  })
}

/** Whoever now stands in a worksheet more. A retired widow may well do so. */
function listPaidTwice(rows: readonly PayRow[]) {
  return [...Map.groupBy(rows, ({ idCard }) => idCard)].flatMap(([idCard, own]) => {
    const places = [...Map.groupBy(own, ({ worksheetName }) => worksheetName)]
    // A place is new when all its rows are. Stored in 退休工资 and inserted into 其他工资 is reported; a
    // further batch in a worksheet where the person already stands is not, nor is somebody stored
    // in both.
    const hasNewPlace = places.some(([, placeRows]) => placeRows.every(({ isNew }) => isNew))
    // Rows without a number fall into one group, though they may be different people.
    if (!idCard || places.length < 2 || !hasNewPlace) return []
    const amounts = places.map(
      ([worksheetName, placeRows]) =>
        `「${worksheetName}」${formatMoneyZh(actualPayOf(placeRows))} 元`,
    )
    return `${own[0].name || idCard}（${amounts.join('，')}）`
  })
}

/** They are not overwritten: somebody may have been set to 0 because they have died. */
function listLeftAtZero(rows: readonly PayRow[], batches: readonly PreparedBatch[]) {
  const retired = rows.filter(({ worksheetName }) => worksheetName === '退休工资')
  // Only skipped rows can leave a 0 standing against the file; those to be written are already in
  // `rows`.
  const offered = batches
    .filter(({ worksheet }) => worksheet.name === '退休工资')
    .flatMap(({ skippedPlans = [] }) => skippedPlans)
    .map(({ row }) => payRowOf('退休工资', row, false))
  return [...Map.groupBy(offered, ({ idCard }) => idCard)].flatMap(([idCard, fileRows]) => {
    const amount = actualPayOf(fileRows)
    // Summed over all batches: stored batches of 0 and 300 count as paid, so a skipped amount for
    // the first is not reported.
    const isPaid = actualPayOf(retired.filter((row) => row.idCard === idCard)) !== 0
    // A file amount of 0 is left out as well, there being nothing to pay.
    return amount && !isPaid ? `${fileRows[0].name || idCard}（${formatMoneyZh(amount)} 元）` : []
  })
}

function actualPayOf(rows: readonly PayRow[]): number {
  return sumMoney(rows.map(({ actualPay }) => actualPay))
}

function withPeople(finding: string, people: readonly string[]): string[] {
  // No people, no line, so an import without findings yields an empty list.
  return people.length ? [`${finding}：${people.join('、')}`] : []
}
