import { findIdCardColumn, isPayWorksheetName } from '../../../shared/worksheets/personnel.ts'
import { SUMMED_SALARY_FIELDS, salaryTotalColumns } from '../../../shared/worksheets/salary.ts'
import {
  getWorksheetLocalColumns,
  type WorksheetColumn,
  type WorksheetDefinition,
  worksheetColumnType,
} from '../../../shared/worksheets/worksheets.ts'
import { hasLostDigits, type WorkbookSheet } from '../../workbooks/index.ts'
import { headerKey, importColumnMap } from './headers.ts'
import type { FileCell, FileRow } from './values.ts'

/** What people are paid, or have to pay. */
const AMOUNT_FIELDS: ReadonlySet<string> = new Set([
  ...SUMMED_SALARY_FIELDS,
  '当月个人所得税',
  '金额',
])
/** They decide where a row of pay goes. */
const ROUTING_FIELDS = ['工资批次编码', '备注一']

const DECIMAL_NUMBER = /^[+-]?(\d+\.?\d*|\.\d+)(E[+-]?\d\d?)?$/i

/** Reads the rows of a sheet and gathers every cell that would come in as something else. */
export class CellReader {
  readonly #sheet: WorkbookSheet
  readonly #worksheetName: string
  readonly #columns: { label: string; index: number; field?: WorksheetColumn; isNumber: boolean }[]
  readonly #idCardField: string | undefined
  /** Totals are worked out anew and row numbers say nothing, so their formulas may fail. */
  readonly #dispensableFields: readonly string[]
  readonly #failedCells: ReadonlyMap<string, { error?: string }>
  readonly #problems: string[] = []

  /** A column whose label is "" is not read. */
  constructor(sheet: WorkbookSheet, worksheet: WorksheetDefinition, labels: readonly string[]) {
    const fields = importColumnMap(worksheet)
    this.#sheet = sheet
    this.#worksheetName = worksheet.name
    this.#columns = labels.flatMap((label, index) => {
      const field = fields.get(headerKey(label))
      const isNumber = field !== undefined && worksheetColumnType(field) === 'REAL'
      return label ? { label, index, field, isNumber } : []
    })
    this.#idCardField = findIdCardColumn(worksheet)?.name
    const totals = salaryTotalColumns(worksheet.name, getWorksheetLocalColumns(worksheet))
    this.#dispensableFields = ['序号', '部门内序号', ...totals.map(({ name }) => name)]
    this.#failedCells = new Map(
      sheet.failedCells.map((cell) => [`${cell.row} ${cell.column}`, cell]),
    )
  }

  readRow(row: number): FileRow {
    const texts = this.#sheet.rows[row]
    const values = this.#sheet.values[row]
    const result: FileRow = Object.create(null)
    for (const { label, index, field, isNumber } of this.#columns) {
      const text = texts[index] ?? null
      const value = values[index]
      if (isNumber) result[label] = typeof value === 'number' ? value : numberOrText(text)
      else result[label] = text
      if (!field) continue
      const failure = this.#failedCells.size && this.#failedCells.get(`${row} ${index}`)
      if (failure) this.#checkFailedFormula(row, field, failure.error)
      else if (field.name === this.#idCardField && hasLostDigits(value, text))
        this.#report(row, field, `长编号按数字保存，末几位已丢失（${text}）`)
      else if (isNumber && this.#isMisreadAmount(field, result[label]))
        this.#report(row, field, `“${text}”不是数字`)
    }
    return result
  }

  /** Only the first of merged rows has the value; the next person would be paid nothing. */
  checkMergedRows(firstDataRow: number) {
    for (const { firstRow, lastRow, firstColumn } of this.#sheet.merges) {
      const isEmpty = !this.#sheet.rows[firstRow]?.[firstColumn]
      if (isEmpty || firstRow < firstDataRow) continue
      const coveredRows = this.#sheet.rows.slice(firstRow + 1, lastRow + 1)
      if (!coveredRows.some((row) => row.some(Boolean))) continue
      const field = this.#columns.find(({ index }) => index === firstColumn)?.field
      if (!field) continue
      if (isAmountOfPay(field, this.#worksheetName) || ROUTING_FIELDS.includes(field.name))
        this.#report(firstRow, field, '与下面的行合并成一格，无法确定各人的数据')
    }
  }

  /** No amount may turn into none without a word, nor two numbers cut short into one person. */
  assertAllUsable() {
    if (!this.#problems.length) return
    throw new Error(
      [
        `导入已暂停：${this.#worksheetName} 的 Excel 中有 ${this.#problems.length} 个单元格无法使用。`,
        ...this.#problems.slice(0, 6),
        '请在 Excel 中更正（长编号请先设为文本格式再重新填写）并保存后，再重新导入。',
      ].join('\n'),
    )
  }

  /** An error in a mere text comes in as it shows. */
  #checkFailedFormula(row: number, field: WorksheetColumn, error: string | undefined) {
    if (this.#dispensableFields.includes(field.name)) return
    if (!error) this.#report(row, field, '公式没有保存计算结果')
    else if (
      worksheetColumnType(field) === 'REAL' ||
      field.name === this.#idCardField ||
      ROUTING_FIELDS.includes(field.name)
    )
      this.#report(row, field, `公式结果为 ${error}`)
  }

  /** "1000元" would count 0 in the person's pay; "—" or "无" is meant to. */
  #isMisreadAmount(field: WorksheetColumn, cell: FileCell) {
    return (
      typeof cell === 'string' &&
      !this.#dispensableFields.includes(field.name) &&
      /[\d０-９]/.test(cell) &&
      isAmountOfPay(field, this.#worksheetName)
    )
  }

  #report(row: number, field: WorksheetColumn, problem: string) {
    this.#problems.push(`第 ${this.#sheet.firstRow + row + 1} 行「${field.name}」：${problem}`)
  }
}

export function isAmountOfPay({ name }: WorksheetColumn, worksheetName: string): boolean {
  return AMOUNT_FIELDS.has(name) && isPayWorksheetName(worksheetName)
}

/** Without its commas "1.000,50" or "1,50" would be another amount. */
function numberOrText(text: string | null): FileCell {
  if (text === null) return null
  const plain = text.normalize('NFKC').trim()
  const hasStrangeComma = /,(?!\d{3}(?!\d))|\..*,/.test(plain)
  const digits = plain.replaceAll(',', '')
  return !hasStrangeComma && DECIMAL_NUMBER.test(digits) ? Number(digits) : text.trim()
}
