/*
 * Answers one page of a worksheet's records with the total, newest first unless the query names a
 * column to sort by. The plain list is read straight from the table. A search, a filtering view or
 * a sort first gets all matching ids from `listIds`, cuts the page out of them and loads the full
 * rows of only that page.
 */
import { pageOf } from '../../../shared/paging.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import {
  getWorksheetLocalColumns,
  type WorksheetDefinition,
  type WorksheetRecordPage,
  type WorksheetRecordQuery,
  type WorksheetRecordRow,
} from '../../../shared/worksheets/worksheets.ts'
import {
  type Connection,
  countRows,
  getDatabase,
  quoteIdentifier,
} from '../../app/database/index.ts'
import { getWorksheetById, tableNameOf } from '../definitions/index.ts'
import { listIds } from './listed-ids.ts'
import { searchFilterSql } from './search.ts'
import { worksheetViewFilterSql } from './views.ts'

type Page = Pick<WorksheetRecordPage, 'limit' | 'offset'>
type PageContent = Pick<WorksheetRecordPage, 'total' | 'rows'>

export async function listWorksheetRecords(
  worksheetId: string,
  query: WorksheetRecordQuery,
): Promise<WorksheetRecordPage> {
  const worksheet = getWorksheetById(worksheetId)
  const page = pageOf(query, { usualLimit: 100, highestLimit: 100_000 })
  const content = readPage(await getDatabase(), worksheet, query, page)
  return { worksheetId, worksheetName: worksheet.name, ...page, ...content }
}

function readPage(
  db: Connection,
  worksheet: WorksheetDefinition,
  query: WorksheetRecordQuery,
  page: Page,
): PageContent {
  const columns = getWorksheetLocalColumns(worksheet)
  const search = toTrimmedText(query.search)
  const filters = [
    search && searchFilterSql(columns, search),
    worksheetViewFilterSql(worksheet, toTrimmedText(query.view)),
  ].filter(Boolean)
  // The name ends up in the SQL text, so it has to be that of a known column; any other is ignored
  // and the order falls back to the newest first.
  const sortColumn = columns.find(
    ({ columnName }) => columnName === toTrimmedText(query.sortColumn),
  )
  if (!filters.length && !sortColumn) return readNewestRows(db, worksheet, page)

  const direction = query.sortOrder === 'asc' ? 'ASC' : 'DESC'
  // The id decides between equal values. Without it their order would be open, and a row could
  // show up on two pages or on none.
  const sort = sortColumn ? `${quoteIdentifier(sortColumn.columnName)} ${direction},` : ''
  // Each filter has its own parentheses, for the search joins its columns with OR, which binds
  // weaker than AND. With a sort alone there is no filter, and `1 = 1` keeps the statement valid.
  const ids = listIds(
    db,
    `
    SELECT id
    FROM ${tableNameOf(worksheet)}
    WHERE ${filters.map((filter) => `(${filter})`).join(' AND ') || '1 = 1'}
    ORDER BY ${sort} id DESC`,
    search ? [search] : [],
  )
  return readListedRows(db, worksheet, ids, page)
}

/** The plain list: the database finds such a page, and the total, without a look at every row. */
function readNewestRows(
  db: Connection,
  worksheet: WorksheetDefinition,
  { limit, offset }: Page,
): PageContent {
  const table = tableNameOf(worksheet)
  return {
    total: countRows(db, worksheet.name),
    rows: db.all(`SELECT * FROM ${table} ORDER BY id DESC LIMIT ? OFFSET ?`, [limit, offset]),
  }
}

function readListedRows(
  db: Connection,
  worksheet: WorksheetDefinition,
  ids: readonly number[],
  { limit, offset }: Page,
): PageContent {
  const table = tableNameOf(worksheet)
  // `page.key` is the position in the JSON array, so the rows come back in the order of the ids,
  // which a join alone does not promise. An offset past the end gives an empty array and no rows,
  // while the total still counts every match.
  const rows = db.all<WorksheetRecordRow>(
    `
    SELECT ${table}.*
    FROM json_each(?) AS page
    JOIN ${table} ON ${table}.id = page.value
    ORDER BY page.key`,
    [JSON.stringify(ids.slice(offset, offset + limit))],
  )
  return { total: ids.length, rows }
}
