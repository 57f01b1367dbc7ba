import {
  formatPeriodZh,
  type Period,
  parsePeriodParts,
  readExactPeriod,
} from '../../../shared/periods.ts'
import { SALARY_WORKSHEET_NAMES } from '../../../shared/worksheets/salary.ts'
import {
  getWorksheetLocalColumns,
  type WorksheetDefinition,
} from '../../../shared/worksheets/worksheets.ts'
import { type Connection, getDatabaseSync, quoteIdentifier } from '../../app/database/index.ts'
import { findWorksheetByName, tableNameOf } from '../definitions/index.ts'

/** The one month that the three salary worksheets hold. */
export function detectCurrentSalaryTablesPeriod(): Period {
  const period = findSalaryTablesPeriod()
  if (!period) throw new Error('三张工资表里没有数据，无法判断当前月份。')
  return period
}

/** The same, but nothing while the tables are empty. */
export function findSalaryTablesPeriod(): Period | undefined {
  const periods = new Map(
    SALARY_WORKSHEET_NAMES.flatMap((name) => {
      const worksheet = findWorksheetByName(name)
      return worksheet ? readPeriods(worksheet) : []
    }).map((period) => [formatPeriodZh(period), period]),
  )

  const [period, ...others] = periods.values()
  if (others.length)
    throw new Error(
      `三张工资表里同时存在多个月份（${[...periods.keys()].join('、')}），状态异常，请先统一工资数据期间。`,
    )
  return period
}

/**
 * The month in which most rows stand. Nothing while most are in a sync conflict: such a row may have
 * missed that the others were taken into the next month, or back.
 */
export function findPrevailingSalaryPeriod(db: Connection): Period | undefined {
  const months = SALARY_WORKSHEET_NAMES.filter(findWorksheetByName).map(
    (name) => `
      SELECT IIF(conflict.id, NULL, 业务年度) AS year, IIF(conflict.id, NULL, 月份) AS month
      FROM ${quoteIdentifier(name)} AS salary
        LEFT JOIN sync_conflicts AS conflict
          ON status = 'open' AND table_name = '${name}' AND conflict.sync_uid = salary.sync_uid`,
  )
  const most = db.get(`
    SELECT year, month
    FROM (${months.join(' UNION ALL ')})
    GROUP BY year, month
    ORDER BY COUNT(*) DESC`)
  return parsePeriodParts(most?.year, most?.month)
}

/** Reads the months of a worksheet in the order in which its rows name them first. */
function readPeriods(worksheet: WorksheetDefinition): Period[] {
  const columnNames = getWorksheetLocalColumns(worksheet).map((column) => column.columnName)
  const yearColumn = ['业务年度', '年度'].find((name) => columnNames.includes(name))
  if (!yearColumn || !columnNames.includes('月份')) return []
  return getDatabaseSync()
    .all(
      `
      SELECT ${quoteIdentifier(yearColumn)} AS year, ${quoteIdentifier('月份')} AS month
      FROM ${tableNameOf(worksheet)}
      GROUP BY 1, 2
      ORDER BY MIN(id)`,
    )
    .map((row) => {
      const period = readExactPeriod(row.year, row.month)
      if (!period) throw new Error('工资数据包含无效的业务年度或月份。')
      return period
    })
}
