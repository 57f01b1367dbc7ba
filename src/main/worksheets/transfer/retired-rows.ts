/*
 * Builds, but does not insert, the rows that 退休工资 gets when a person retires. The columns of 退休工资
 * lead: each is filled with the retired category, a 0, or the value of the column of the same name
 * in 在职工资. The category follows what the unit's present retired rows use, with fixed defaults
 * behind it. The totals are rechecked once the rows are complete.
 */
import { recheckSalaryRowTotals } from '../../../shared/worksheets/salary.ts'
import {
  findWorksheetColumn,
  getWorksheetLocalColumns,
  type WorksheetDefinition,
} from '../../../shared/worksheets/worksheets.ts'
import {
  type Connection,
  quoteIdentifier,
  type Row,
  type SqlValue,
} from '../../app/database/index.ts'
import { getWorksheetByName, tableNameOf } from '../definitions/index.ts'
import { textOf } from './plan.ts'

/** What a retired person is paid is entered anew; these amounts begin at 0. */
const RETIRED_ZEROED_COLUMNS = [
  '住房补贴',
  '补发工资',
  '其他一',
  '应发工资小计',
  '代扣工资',
  '实发合计',
]
/**
 * Fallback codes, used when 退休工资 has no row of the kind or its usual row has no code.
 */
const DEFAULT_CATEGORY_CODES = { 行政退休: '004', 事业退休: '006' }

type RetiredCategoryKind = keyof typeof DEFAULT_CATEGORY_CODES

interface RetiredCategory {
  code: string
  name: string
}

/** One row of 退休工资 for each given row of 在职工资. */
export function buildRetiredRowsFromActive(db: Connection, activeRows: readonly Row[]): Row[] {
  const active = getWorksheetByName('在职工资')
  const retired = getWorksheetByName('退休工资')
  // Both kinds are looked up once, ahead of the loop, so a person with many batches does not
  // repeat the queries.
  const categories = {
    行政退休: resolveRetiredCategory(db, retired, '行政退休'),
    事业退休: resolveRetiredCategory(db, retired, '事业退休'),
  }
  const rows = activeRows.map((activeRow) => {
    const category = categories[retiredCategoryKind(active, activeRow)]
    return Object.fromEntries(
      getWorksheetLocalColumns(retired).map(({ name, columnName }) => {
        // The category and the zeroed amounts are settled before the copy, because 在职工资 may have
        // columns of the same names whose values must not carry over.
        if (name === '工资类别编码') return [columnName, category.code]
        if (name === '工资类别名称') return [columnName, category.name]
        if (RETIRED_ZEROED_COLUMNS.includes(name)) return [columnName, 0]
        const source = findWorksheetColumn(active, name)
        // A column that 在职工资 does not have becomes NULL.
        return [columnName, source ? valueOrNull(activeRow[source.columnName]) : null]
      }),
    )
  })
  recheckSalaryRowTotals(retired, rows)
  return rows
}

function retiredCategoryKind(active: WorksheetDefinition, row: Row): RetiredCategoryKind {
  const code = textOf(active, row, '工资类别编码')
  const name = textOf(active, row, '工资类别名称')
  // 行政 in either the code or the name is enough, so code 002 with the name 行政人员 gives 行政退休.
  // Whatever does not match, blank cells included, falls to 事业退休.
  return code === '001' || `${code}${name}`.includes('行政') ? '行政退休' : '事业退休'
}

/** The category that most of the unit's retired staff of this kind have. */
function resolveRetiredCategory(
  db: Connection,
  retired: WorksheetDefinition,
  kind: RetiredCategoryKind,
): RetiredCategory {
  const standard = defaultRetiredCategory(kind)
  const code = findWorksheetColumn(retired, '工资类别编码')?.columnName
  const name = findWorksheetColumn(retired, '工资类别名称')?.columnName
  if (!code || !name) return standard

  // Code and name are counted as a pair, so one name used with two codes forms two groups and the
  // larger wins. The kind may be just a part of the stored name.
  const usual = db.get<{ code: string | null; name: string }>(
    `
    SELECT ${quoteIdentifier(code)} AS code, ${quoteIdentifier(name)} AS name
    FROM ${tableNameOf(retired)}
    WHERE INSTR(${quoteIdentifier(name)}, ?) > 0
    GROUP BY 1, 2
    ORDER BY COUNT(*) DESC
    LIMIT 1`,
    [kind],
  )
  return usual ? { code: usual.code || standard.code, name: usual.name } : standard
}

function defaultRetiredCategory(kind: RetiredCategoryKind): RetiredCategory {
  return { code: DEFAULT_CATEGORY_CODES[kind], name: kind }
}

function valueOrNull(value: SqlValue): SqlValue {
  // Blank text becomes NULL, while a 0 is kept as an amount.
  return value === '' ? null : value
}
