/*
 * Turns a pivot configuration into a single SQL query and its rows into records under readable
 * names. Worksheets get the aliases T0, T1 and so on, and fields become quoted columns of those
 * aliases. An inner SELECT joins and filters, and the outer one groups and aggregates. Joins
 * compare cleaned identity numbers with those of the primary worksheet. Unknown worksheets or
 * fields throw before the query runs.
 */
import type {
  PivotConfig,
  PivotField,
  PivotFilter,
  PivotJoin,
  PivotResult,
  PivotValue,
} from '../../shared/reports/pivot.ts'
import { toTrimmedText } from '../../shared/text.ts'
import {
  findWorksheetColumn,
  type WorksheetDefinition,
  type WorksheetValue,
} from '../../shared/worksheets/worksheets.ts'
import { type Connection, quoteIdentifier } from '../app/database/index.ts'
import { loadWorksheetDefinitions, tableNameOf } from '../worksheets/definitions/index.ts'

/**
 * Groups beyond this number are cut off by the LIMIT, so totalRows counts the rows returned and
 * not all that exist.
 */
const MOST_RECORDS = 5000
const IDENTITY_CONTROL = 7
const IDENTITY_FIELD_NAMES = ['证件号码*', '证件号码', '身份证号', '身份证号码']

/** A worksheet of the query, under its alias. */
interface Source {
  worksheet: WorksheetDefinition
  alias: string
}

export function runPivotQuery(db: Connection, config: PivotConfig): PivotResult {
  const { joins = [], rows = [], columns = [], values = [], filters = [] } = config
  const primary = findSource(config.primaryWorksheetId, 0, '未找到主表')
  const joined = joins.map(({ worksheetId }, index) =>
    findSource(worksheetId, index + 1, '关联表未找到'),
  )
  const sources = new Map(
    [primary, ...joined].map((source) => [source.worksheet.worksheetId, source]),
  )
  const sourceOf = ({ worksheetId, fieldName }: PivotField) => {
    const source = sources.get(worksheetId)
    if (!source) throw new Error(`字段所在表未参与查询：${fieldName}`)
    return source
  }
  const sqlOf = (field: PivotField) => columnSql(sourceOf(field), field.fieldName)

  const dimensions = [...rows, ...columns].map(sqlOf)
  if (!dimensions.length && !values.length) throw new Error('请至少选择一个数值字段')
  // A filter without enough values yields nothing and drops out here. The parameters are later
  // bound in this same order, as the WHERE clause holds the only placeholders.
  const conditions = filters.flatMap((filter) => buildPivotFilterSql(sqlOf(filter), filter) ?? [])
  // Numbered, and named only afterwards: a name is whatever the user typed.
  const groups = dimensions.map((_, index) => `c${index}`)
  const met = [
    ...dimensions.map((sql, index) => `${sql} AS c${index}`),
    ...values.map((value, index) => `${onceInGroup(value)} AS v${index}`),
  ]
  // Results go on counting where the dimensions stop: with two dimensions, c0 and c1, the first
  // value v0 becomes c2.
  const results = values.map(
    ({ agg }, index) => `${pivotAggregateSql(`v${index}`, agg)} AS c${dimensions.length + index}`,
  )
  // With joins, each alias names a WITH table that carries the identity key; without them T0 is
  // the worksheet's table itself. With no dimensions there is no GROUP BY, and the aggregates give
  // one row.
  const records = db.all<Record<string, WorksheetValue>>(
    `
    ${joined.length ? `WITH ${[primary, ...joined].map(identifiedSql).join(', ')}` : ''}
    SELECT ${[...groups, ...results].join(', ')}
    FROM (
      SELECT ${met.join(', ')}
      FROM ${joined.length ? '' : tableNameOf(primary.worksheet)} ${primary.alias}
      ${joined.map(({ alias }, index) => joinSql(alias, joins[index])).join('\n')}
      ${conditions.length ? `WHERE ${conditions.map(({ sql }) => sql).join(' AND ')}` : ''})
    ${groups.length ? `GROUP BY ${groups} ORDER BY ${groups}` : ''}
    LIMIT ${MOST_RECORDS}`,
    conditions.flatMap(({ parameters }) => parameters),
  )

  /** Among several partners a row meets each of them, yet its value counts once. */
  function onceInGroup(value: PivotValue) {
    if (!joined.length) return sqlOf(value)
    // A row worth 100 that meets three partners in one group appears three times; only the first
    // keeps 100 and the others become NULL, so the sum is 100 and not 300. No order is needed,
    // since the value is the same in all three.
    const partition = [...dimensions, `${sourceOf(value).alias}.id`]
    return `IIF(ROW_NUMBER() OVER (PARTITION BY ${partition}) = 1, ${sqlOf(value)}, NULL)`
  }

  // Filled in the order rows, columns, values, which is the order of c0, c1 and so on. The records
  // must be built after the three lists, because they find each value by the index of its name.
  const names: string[] = []
  const nameOf = (field: PivotField, wanted: string) =>
    takeFreeName(names, wanted, sourceOf(field).worksheet.name)
  return {
    rowDimensions: rows.map((field) => nameOf(field, field.fieldName)),
    columnDimensions: columns.map((field) => nameOf(field, field.fieldName)),
    valueAliases: values.map((value, index) =>
      nameOf(value, toTrimmedText(value.alias) || `${value.agg}_${value.fieldName}_${index}`),
    ),
    rows: records.map((record) =>
      Object.fromEntries(names.map((name, index) => [name, record[`c${index}`]])),
    ),
    totalRows: records.length,
  }
}

function findSource(id: string, position: number, refusal: string): Source {
  const worksheet = loadWorksheetDefinitions().find(({ worksheetId }) => worksheetId === id)
  if (!worksheet) throw new Error(refusal)
  return { worksheet, alias: `T${position}` }
}

/**
 * The column name comes from the worksheet's definition, so a field name that is not defined there
 * never gets into the SQL.
 */
function columnSql({ worksheet, alias }: Source, fieldName: string): string {
  const column = findWorksheetColumn(worksheet, fieldName)
  if (!column) throw new Error(`字段不存在：${fieldName}`)
  return `${alias}.${quoteIdentifier(column.columnName)}`
}

/** A worksheet's rows with their identity numbers as they are compared; an empty one meets nobody. */
function identifiedSql(source: Source): string {
  const { worksheet, alias } = source
  const fieldName = findWorksheetIdCardFieldName(worksheet)
  if (!fieldName) throw new Error(`「${worksheet.name}」缺少身份证字段，无法关联`)
  // Removes plain spaces, full-width spaces and tabs; with the upper-casing below, '12 3x' and
  // '123X' become the same key.
  const withoutBlanks = [' ', '\u3000', '\t'].reduce(
    (sql, blank) => `REPLACE(${sql}, '${blank}', '')`,
    columnSql(source, fieldName),
  )
  // MATERIALIZED has SQLite compute the keys once and keep them for the join. The worksheet's own
  // columns stay available beside the key.
  return `${alias} AS MATERIALIZED (
      SELECT *, NULLIF(UPPER(${withoutBlanks}), '') AS identity_key
      FROM ${tableNameOf(worksheet)} ${alias})`
}

function joinSql(alias: string, { joinType }: PivotJoin): string {
  // Every partner is joined to T0 and not to the one before it, so a row with 2 matches in one and
  // 3 in another appears 6 times. Any type other than inner keeps primary rows without a partner.
  return `${joinType === 'inner' ? 'INNER' : 'LEFT'} JOIN ${alias} ON T0.identity_key = ${alias}.identity_key`
}

function findWorksheetIdCardFieldName({ fields }: WorksheetDefinition): string | undefined {
  // The control type decides first. Failing that, the known names are tried in the order of their
  // list, not in that of the fields.
  return (
    fields.find(({ controlType }) => controlType === IDENTITY_CONTROL)?.name ??
    IDENTITY_FIELD_NAMES.find((known) => fields.some(({ name }) => name === known))
  )
}

function pivotAggregateSql(sql: string, agg: PivotValue['agg']): string {
  switch (agg) {
    case 'sum':
      // TOTAL answers 0 for a group without values, where SUM would answer NULL.
      return `TOTAL(CAST(${sql} AS REAL))`
    case 'avg':
    case 'max':
    case 'min':
      // NULL is left out of these, but text that does not start with a number is cast to 0 and
      // takes part.
      return `${agg.toUpperCase()}(CAST(${sql} AS REAL))`
    case 'count_distinct':
      return `COUNT(DISTINCT ${sql})`
    default:
      // COUNT passes over NULL, so the repeats that onceInGroup blanked out are not counted.
      return `COUNT(${sql})`
  }
}

/** Nothing for a filter that lacks the values it needs. */
function buildPivotFilterSql(sql: string, { op, values = [] }: PivotFilter) {
  const condition = (text: string, ...parameters: string[]) => ({ sql: text, parameters })
  if (op === 'is_null') return condition(`(${sql} IS NULL OR ${sql} = '')`)
  if (op === 'not_null') return condition(`(${sql} IS NOT NULL AND ${sql} <> '')`)
  if (!values.length) return
  if (op === 'eq') return condition(`${sql} = ?`, values[0])
  // In SQL a comparison with NULL is not true, so rows whose cell is NULL do not pass this filter.
  if (op === 'ne') return condition(`${sql} <> ?`, values[0])
  if (op === 'contains') return condition(`${sql} LIKE ?`, `%${values[0]}%`)
  // The array of question marks turns into text joined by commas, one mark for each value.
  if (op === 'in') return condition(`${sql} IN (${values.map(() => '?')})`, ...values)
  // Compares as numbers and includes both ends. With a single value nothing is returned and the
  // filter is ignored.
  if (op === 'between' && values.length > 1)
    return condition(
      `CAST(${sql} AS REAL) BETWEEN CAST(? AS REAL) AND CAST(? AS REAL)`,
      values[0],
      values[1],
    )
}

/** 姓名, then 姓名（人事信息）, 姓名（人事信息2） and so on. */
function takeFreeName(taken: string[], wanted: string, worksheetName: string): string {
  // The names become the keys of each record, so two equal ones would cost a column.
  let name = wanted
  for (let number = 1; taken.includes(name); number++)
    name = `${wanted}（${worksheetName}${number > 1 ? number : ''}）`
  taken.push(name)
  return name
}
