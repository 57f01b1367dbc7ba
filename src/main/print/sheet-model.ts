import { columnIndex } from '../../shared/columns.ts'
import type { PrintableSheet } from '../../shared/print/jobs.ts'
import { type Paper, type ReportPrintKind, reportKindOfSheet } from '../../shared/print/kinds.ts'

export interface PrintSheetModel {
  /** Every row as long as the widest. */
  cells: string[][]
  /** `px`: the texts decide the widths and the size of type; `percent`: `colWidths` alone does. */
  widthMode: 'px' | 'percent'
  colWidths: number[]
  hiddenCols: boolean[]
  merges: CellRange[]
  identityCols: ReadonlySet<number>
  maxBodyRowsPerPage?: number
  /** The number of title rows, where it is known. */
  borderlessLeadingRows?: number
}

/** Counted from 0, both ends included. */
export interface CellRange {
  firstRow: number
  firstColumn: number
  lastRow: number
  lastColumn: number
}

const IDENTITY_HEADERS = ['身份证', '身份证号', '身份证号码', '证件号码']
const TITLE_ROWS: Partial<Record<ReportPrintKind, number>> = {
  automatic: 3,
  insurance: 3,
  summary: 2,
}
const ROWS_ON_HALF_SHEET = 25

export function reportSheetToPrintModel(sheet: PrintableSheet): PrintSheetModel {
  const { name, rows, merges, columnWidths } = sheet
  const length = rows.reduce((widest, row) => Math.max(widest, row.length), 0)
  const cells = rows.map((row) => Array.from({ length }, (_, column) => cellText(row[column])))
  return {
    cells,
    widthMode: 'percent',
    colWidths: columnWidths?.length === length ? columnWidths.map(Number) : Array(length).fill(1),
    hiddenCols: Array(length).fill(false),
    merges: merges?.flatMap((range) => decodeRange(range) ?? []) ?? [],
    identityCols: findIdentityColumns(cells),
    borderlessLeadingRows: TITLE_ROWS[reportKindOfSheet(name)],
  }
}

/** How lists of people and their amounts are laid out. */
export function salarySheetLook(paper: Paper) {
  const maxBodyRowsPerPage = paper === 'small' ? ROWS_ON_HALF_SHEET : undefined
  return { widthMode: 'px', maxBodyRowsPerPage } as const
}

export function findIdentityColumns(cells: readonly string[][]): Set<number> {
  const columnsOf = (row: string[]) =>
    row.flatMap((text, column) => (IDENTITY_HEADERS.includes(text.trim()) ? column : []))
  return new Set(cells.slice(0, 10).flatMap(columnsOf))
}

/** An amount that was stored as 34949.270000000004 is printed as it was meant. */
function cellText(value: unknown): string {
  const hasFraction = typeof value === 'number' && !Number.isInteger(value)
  return String(hasFraction ? Number(value.toPrecision(15)) : (value ?? ''))
}

function decodeRange(range: string): CellRange | undefined {
  const match = /^([A-Z]+)([1-9]\d*):([A-Z]+)([1-9]\d*)$/.exec(`${range}`.replaceAll('$', ''))
  if (!match) return undefined
  return {
    firstRow: Number(match[2]) - 1,
    firstColumn: columnIndex(match[1]),
    lastRow: Number(match[4]) - 1,
    lastColumn: columnIndex(match[3]),
  }
}
