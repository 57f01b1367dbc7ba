/*
 * Answers one page of archived salary records together with the total and the column headings. The
 * query is first turned into a page window, a filter and a list of months; the months are then
 * walked in order, each being either counted or read according to where the window falls. The
 * running total and the number of records gathered so far decide what the next month has to
 * deliver. The column headings, and on request the code names, are worked out after that walk.
 */
import { clamp, readNumber } from '../../../shared/numbers.ts'
import {
  type HistorySalaryQuery,
  type HistorySalaryRecord,
  type HistorySalaryRecordPage,
  parseHistoryFieldConfigs,
} from '../../../shared/payroll/history/history.ts'
import {
  filterHistoryRowsByCategory,
  mergeHistoryColumns,
} from '../../../shared/payroll/history/history-categories.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import type { Connection } from '../../app/database/index.ts'
import { findHistoryPeriod, type HistoryPeriodRow, listHistoryPeriodRows } from './periods.ts'
import {
  getHistorySalaryRecordRaw,
  type HistoryRecordRow,
  mapHistorySalaryRecord,
  RECORD_COLUMNS,
  RECORD_ORDER,
} from './records.ts'

/** The FROM and WHERE of one month's matching records; the month's id is the first parameter. */
interface Filter {
  sql: string
  parameters: string[]
}

/** Goes month by month, so that only the months on the page are sorted; the others are counted. */
export function queryHistorySalaryRecordPage(
  db: Connection,
  query: HistorySalaryQuery,
): HistorySalaryRecordPage {
  // Fractions are cut off before the lower bound applies, so 2.9 gives page 2, while 0 and -3 both
  // give page 1.
  const page = Math.max(Math.trunc(readNumber(query.page) ?? 1), 1)
  // A requested size of 5 becomes 20 and one of 1000 becomes 500.
  const pageSize = clamp(Math.trunc(readNumber(query.pageSize) ?? 100), 20, 500)
  const category = toTrimmedText(query.salaryCategory)
  const filter = filterOf(category, toTrimmedText(query.keyword))
  const months = monthsOf(db, query)
  // Most months have the very configuration of the month before.
  const configTexts = new Set(months.map((month) => month.field_configs_json))
  // Keyed by the JSON text itself, so each distinct configuration is parsed once and months with
  // equal text share the result.
  const configs = new Map([...configTexts].map((text) => [text, parseHistoryFieldConfigs(text)]))

  const records: HistorySalaryRecord[] = []
  let total = 0
  for (const month of months) {
    // Page 3 of 100 starts at match 200. If the first month has 150 matches, it gets offset 200
    // and yields no rows; the next gets 200 - 150 = 50. Once the window's start is passed, the
    // offset stays 0.
    const offset = Math.max((page - 1) * pageSize - total, 0)
    // The limit is what the page still lacks. At 0 the month is merely counted, but the loop must
    // go on, or the total would miss the later months.
    const { rows, count } = readMonth(db, month, filter, offset, pageSize - records.length)
    const monthConfigs = configs.get(month.field_configs_json) ?? []
    records.push(...rows.map((row) => mapHistorySalaryRecord(row, month, monthConfigs)))
    total += count
  }

  const salaryTypeIds = records.map(({ salaryTypeId }) => salaryTypeId)
  // The configurations come from all the months queried, not just from those with rows on this
  // page.
  const shown = filterHistoryRowsByCategory([...configs.values()].flat(), category, salaryTypeIds)
  const answer = { records, total, page, pageSize, fieldColumns: mergeHistoryColumns(shown) }
  return category ? { ...answer, codeNames: readCodeNames(db, records) } : answer
}

/** Without them the portal's layout would show its inner ids for unit, department and post. */
function readCodeNames(db: Connection, records: readonly HistorySalaryRecord[]) {
  // Costs one query per record on the page. The pattern keeps keys such as unit_name or
  // post_codename, but not a bare name.
  const namesOf = (id: number) =>
    Object.entries(getHistorySalaryRecordRaw(db, id)).filter(([code]) => /_(code)?name$/.test(code))
  return Object.fromEntries(records.map(({ id }) => [id, Object.fromEntries(namesOf(id))]))
}

function monthsOf(db: Connection, { year, month }: HistorySalaryQuery): HistoryPeriodRow[] {
  // A year without a month, or the reverse, does not narrow the search: the stored periods are
  // listed instead.
  if (!Number.isInteger(year) || !Number.isInteger(month)) return listHistoryPeriodRows(db)
  const stored = findHistoryPeriod(db, { year: Number(year), month: Number(month) })
  return stored ? [stored] : []
}

function filterOf(category: string, keyword: string): Filter {
  const filter: Filter = { sql: 'FROM history_salary_records WHERE period_id = ?', parameters: [] }
  if (category) {
    filter.sql += ' AND salary_category = ?'
    filter.parameters.push(category)
  }
  if (keyword) {
    // The escape sign itself has to be escaped too. The keyword 50% becomes %50!%%, which looks
    // for a literal percent sign.
    const pattern = `%${keyword.replace(/[!%_]/g, '!$&')}%`
    filter.sql += ` AND (name LIKE ? ESCAPE '!' OR id_card LIKE ? ESCAPE '!')`
    filter.parameters.push(pattern, pattern)
  }
  return filter
}

/** How many records of the month match, and those of them that stand on the page. */
function readMonth(
  db: Connection,
  month: HistoryPeriodRow,
  filter: Filter,
  offset: number,
  limit: number,
): { rows: HistoryRecordRow[]; count: number } {
  // The month's id goes first because period_id holds the first placeholder; the filter pushed its
  // values in the order of its own placeholders.
  const parameters = [month.id, ...filter.parameters]
  // With offset 0 and room left on the page, the id list below gives the count anyway, so this
  // extra query is left out.
  if (offset > 0 || limit === 0) {
    const count = Number(db.get(`SELECT COUNT(*) AS total ${filter.sql}`, parameters)?.total)
    if (count <= offset || limit === 0) return { rows: [], count }
  }
  // Sorts the bare ids first, so that the wide JSON columns are loaded for the rows of the page
  // alone.
  const ids = db.all<{ id: number }>(`SELECT id ${filter.sql} ORDER BY ${RECORD_ORDER}`, parameters)
  // IN does not keep the order of the id list, so the same ORDER BY has to be repeated here.
  const rows = db.all<HistoryRecordRow>(
    `
    SELECT ${RECORD_COLUMNS}
    FROM history_salary_records
    WHERE id IN (SELECT value FROM json_each(?))
    ORDER BY ${RECORD_ORDER}`,
    [JSON.stringify(ids.slice(offset, offset + limit).map(({ id }) => id))],
  )
  return { rows, count: ids.length }
}
