import {
  findWorksheetColumn,
  getWorksheetLocalColumns,
  type WorksheetDefinition,
} from '../../../shared/worksheets/worksheets.ts'
import {
  type Connection,
  columnNamesOf,
  getDatabase,
  quoteIdentifier,
} from '../../app/database/index.ts'
import { loadWorksheetDefinitions, tableNameOf } from '../definitions/index.ts'

interface IdentityDuplicateIssue {
  worksheetName: string
  identityFieldName: string
  idCard: string
  count: number
}

/** What may occur only once in a worksheet: the identity number, in some together with more. */
export interface IdentityKey {
  fieldName: string
  idCardColumn: string
  columns: string[]
}

const IDENTITY_FIELD_NAMES = ['身份证号码', '身份证号', '证件号码*', '证件号码']
/** Of education, certificates, teaching and career: several rows for each person. */
export const PERSONNEL_CHILD_WORKSHEET_IDS = [
  'local-hr-edu',
  'local-hr-cert',
  'local-hr-teach',
  'local-hr-work',
]
const IDENTITY_EXEMPT_WORKSHEET_IDS = new Set(PERSONNEL_CHILD_WORKSHEET_IDS)
const IDENTITY_EXEMPT_WORKSHEET_NAMES = ['职级简历', '个税明细', '公积金明细', '人员明细导出']
/** One person may have a row for each pay batch there. */
const IDENTITY_EXTRA_KEY_COLUMNS: Record<string, string[]> = {
  在职工资: ['工资批次编码'],
  退休工资: ['工资批次编码'],
  其他工资: ['工资批次编码'],
}

/** At most 20 per worksheet. */
export async function listIdentityDuplicateIssues(): Promise<IdentityDuplicateIssue[]> {
  const db = await getDatabase()
  return loadWorksheetDefinitions().flatMap((worksheet) => {
    const key = mayRepeatPeople(worksheet) ? undefined : identityKeyOf(db, worksheet)
    if (!key) return []
    return findDuplicateGroups(db, worksheet, key, 20).map((group) => ({
      worksheetName: worksheet.name,
      identityFieldName: key.fieldName,
      ...group,
    }))
  })
}

/** True for worksheets that hold a history or a list of things per person. */
export function mayRepeatPeople({ worksheetId, name }: WorksheetDefinition): boolean {
  return (
    IDENTITY_EXEMPT_WORKSHEET_IDS.has(worksheetId) || IDENTITY_EXEMPT_WORKSHEET_NAMES.includes(name)
  )
}

/** The column by which rows are told apart, in the table and in a file that is imported. */
export function findIdentityKeyColumn(worksheet: WorksheetDefinition) {
  return getWorksheetLocalColumns(worksheet).find(({ name }) => IDENTITY_FIELD_NAMES.includes(name))
}

export function identityKeyOf(
  db: Connection,
  worksheet: WorksheetDefinition,
): IdentityKey | undefined {
  const idCard = findIdentityKeyColumn(worksheet)
  const present = columnNamesOf(db, worksheet.name)
  if (!idCard || !present.has(idCard.columnName)) return undefined
  const extraColumns = (IDENTITY_EXTRA_KEY_COLUMNS[worksheet.name] ?? [])
    .map((fieldName) => findWorksheetColumn(worksheet, fieldName)?.columnName ?? '')
    .filter((column) => present.has(column))
  return {
    fieldName: idCard.name,
    idCardColumn: idCard.columnName,
    columns: [idCard.columnName, ...extraColumns],
  }
}

export function findDuplicateGroups(
  db: Connection,
  worksheet: WorksheetDefinition,
  { idCardColumn, columns }: IdentityKey,
  limit: number,
): { idCard: string; count: number }[] {
  const idCard = quoteIdentifier(idCardColumn)
  return db.all(
    `SELECT ${idCard} AS idCard, COUNT(*) AS count
    FROM ${tableNameOf(worksheet)}
    WHERE ${idCard} IS NOT NULL AND ${idCard} <> ''
    GROUP BY ${columns.map(quoteIdentifier).join(', ')}
    HAVING COUNT(*) > 1
    ORDER BY MIN(id)
    LIMIT ?`,
    [limit],
  )
}
