/*
 * Converts payroll rows to database records and back. The amount columns cannot hold "unknown": a
 * null amount is written as 0, and the stored source of that amount tells on loading whether the 0
 * was real. Coverage flags work alike, with a bit mask recording which of them are known. The
 * writing and reading halves therefore have to change together.
 */
import { normalizeAccount } from '../../../shared/identity.ts'
import { roundCents } from '../../../shared/money.ts'
import { isLedgerAmount } from '../../../shared/temp-payroll/fields.ts'
import { COVERAGE_KEYS } from '../../../shared/temp-payroll/insurance-kinds.ts'
import {
  computeTemporaryPayrollRowTotals,
  TEMPORARY_AMOUNT_COLUMNS,
  TEMPORARY_AMOUNT_SOURCES,
  type TemporaryAmounts,
  type TemporaryPayrollRow,
} from '../../../shared/temp-payroll/row.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import { type Connection, insertRow, type Row } from '../../app/database/index.ts'
import { parseStoredJsonObject } from './stored-json.ts'

type AmountSources = TemporaryPayrollRow['amountSources']

/** The rows of one version. A damaged amount is refused rather than read as 0. */
export function loadTemporaryPayrollRecords(
  db: Connection,
  periodId: number,
): TemporaryPayrollRow[] {
  // Ordered by row index, with id settling ties, because fingerprints hash this list and the same
  // rows must come in the same order.
  const sql = `
    SELECT *
    FROM temporary_payroll_records
    WHERE period_id = ?
    ORDER BY row_index, id`
  return db.all(sql, [periodId]).map(rowOfRecord)
}

export function insertTemporaryPayrollRecord(
  db: Connection,
  periodId: number,
  row: TemporaryPayrollRow,
) {
  const { grossPay, deductionTotal, netPay, employerTotal } = row.totals
  // The totals are stored as the row brings them. insurance_only is 1 when the gross pay is
  // exactly 0 and the employer still pays something. An unknown netHousingIncluded stays null
  // instead of turning into 0.
  insertRow(db, 'temporary_payroll_records', {
    period_id: periodId,
    row_index: row.rowIndex,
    name: row.name,
    id_card: row.idCard,
    department: row.department,
    job_title: row.jobTitle,
    business_type: row.businessType,
    bank_name: row.bankName,
    bank_account: normalizeAccount(row.bankAccount),
    tax_income_category: row.taxIncomeCategory,
    remark: row.remark,
    ...amountColumns(row),
    ...coverageColumns(row),
    gross_pay: grossPay,
    deduction_total: deductionTotal,
    net_pay: netPay,
    employer_total: employerTotal,
    insurance_only: Number(grossPay === 0 && employerTotal > 0),
    amount_sources_json: JSON.stringify(row.amountSources),
    pre_tax_net_pay: row.preTaxNetPay,
    net_housing_included: row.netHousingIncluded === null ? null : Number(row.netHousingIncluded),
  })
}

/**
 * Walks the same column map as readAmounts, so an amount added to the map is both written and
 * read.
 */
function amountColumns(row: TemporaryAmounts): Row {
  const record: Row = {}
  for (const [group, columns] of Object.entries(TEMPORARY_AMOUNT_COLUMNS)) {
    const amounts: Record<string, number | null> = row[group as keyof TemporaryAmounts]
    for (const [key, column] of Object.entries(columns)) record[column] = amounts[key] ?? 0
  }
  return record
}

function coverageColumns({ coverage }: TemporaryPayrollRow): Row {
  // Bit n stands for the key at position n. Flags of true, null and false store 1, 0 and 0 with a
  // mask of 1 + 4 = 5, which keeps the unknown apart from the false. Reordering the keys would
  // misread masks already stored.
  const knownBits = COVERAGE_KEYS.map((key, bit) => (coverage[key] === null ? 0 : 1 << bit))
  return {
    ...Object.fromEntries(COVERAGE_KEYS.map((key) => [`coverage_${key}`, Number(coverage[key])])),
    coverage_known_mask: knownBits.reduce((mask, bit) => mask | bit),
  }
}

function rowOfRecord(record: Row): TemporaryPayrollRow {
  // The sources are read first, since they decide whether a stored 0 is an amount or an unknown.
  const storedSources = readAmountSources(record)
  const { amounts, sources } = readAmounts(record, storedSources)
  const preTaxNetPay = readPreTaxNetPay(record)
  const textOf = (column: string) => toTrimmedText(record[column])
  const row = {
    rowIndex: Number(record.row_index),
    name: textOf('name'),
    idCard: textOf('id_card'),
    department: textOf('department'),
    jobTitle: textOf('job_title'),
    businessType: textOf('business_type'),
    bankName: textOf('bank_name'),
    bankAccount: normalizeAccount(record.bank_account),
    taxIncomeCategory: textOf('tax_income_category'),
    remark: textOf('remark'),
    ...amounts,
    coverage: readCoverage(record),
    preTaxNetPay,
    netHousingIncluded: readNetHousingIncluded(record),
    amountSources: {
      ...sources,
      preTaxNetPay: storedSources.preTaxNetPay ?? (preTaxNetPay === null ? 'missing' : 'legacy'),
    },
  }
  // The totals are computed afresh from the amounts; the stored total columns are not read here.
  return { ...row, totals: computeTemporaryPayrollRowTotals(row) }
}

/**
 * May lack entries, for which the readers supply a default, but a marker outside the known list is
 * refused.
 */
function readAmountSources(record: Row): Partial<AmountSources> {
  const sources = parseStoredJsonObject(record.amount_sources_json, '临时工资金额来源')
  const isKnown = (source: unknown) => TEMPORARY_AMOUNT_SOURCES.some((known) => known === source)
  if (!Object.values(sources).every(isKnown))
    throw new Error('临时工资金额来源标记无效，请核实数据后重试')
  return sources as AmountSources
}

function readAmounts(record: Row, storedSources: Partial<AmountSources>) {
  const amounts: Record<string, Record<string, number | null>> = {}
  const sources: AmountSources = {}
  for (const [group, columns] of Object.entries(TEMPORARY_AMOUNT_COLUMNS)) {
    amounts[group] = {}
    for (const [key, column] of Object.entries(columns)) {
      const [path, stored] = [`${group}.${key}`, record[column]]
      const source = storedSources[path] ?? 'legacy'
      // A null column is refused too, as writing puts 0 there. A source of 'missing' contradicts
      // any other amount, so 'missing' with 120 counts as damage.
      if (
        typeof stored !== 'number' ||
        !Number.isFinite(stored) ||
        (source === 'missing' && stored)
      )
        throw new Error(
          `临时工资第 ${record.row_index} 行 ${path} 的金额或来源已损坏，请核实数据后重试`,
        )
      // A 0 marked 'missing' or 'legacy' reads as null, while a 0 from any other source stays 0.
      // An amount of 50 marked 'legacy' is kept.
      const isUnknown = stored === 0 && (source === 'missing' || source === 'legacy')
      amounts[group][key] = isUnknown ? null : roundCents(stored)
      sources[path] = source
    }
  }
  return { amounts: amounts as TemporaryAmounts, sources }
}

function readCoverage(record: Row) {
  const flags = COVERAGE_KEYS.map((key, bit) => {
    // With a mask of 5, the flags at positions 0 and 2 are read from their columns, and the one at
    // position 1 is null whatever its column holds.
    const isStated = Number(record.coverage_known_mask) & (1 << bit)
    return [key, isStated ? record[`coverage_${key}`] === 1 : null]
  })
  return Object.fromEntries(flags) as TemporaryPayrollRow['coverage']
}

/**
 * This column can hold null itself, so no source marker is needed to tell an unknown from a 0.
 */
function readPreTaxNetPay({ pre_tax_net_pay: stored }: Row) {
  if (stored === null) return null
  if (isLedgerAmount(stored)) return stored
  throw new Error('已存扣险后税前金额无效，请核查原记录')
}

function readNetHousingIncluded({ net_housing_included: stored }: Row) {
  if (stored === null) return null
  if (stored === 0 || stored === 1) return stored === 1
  throw new Error('已存公积金扣除口径无效，请核查原记录')
}
