/*
 * Collects what the personnel child worksheets store under one identity number, one group per
 * worksheet with its fields and rows. The number itself is left out of the fields, but stays in
 * the rows, which are read whole.
 */
import {
  getWorksheetLocalColumns,
  type PersonnelChildRecordGroup,
} from '../../../shared/worksheets/worksheets.ts'
import { getDatabase, quoteIdentifier } from '../../app/database/index.ts'
import { loadWorksheetDefinitions, tableNameOf } from '../definitions/index.ts'
import { PERSONNEL_CHILD_WORKSHEET_IDS } from '../identity/index.ts'

const ID_CARD_FIELD = '教职工身份证号'

/** What the child worksheets hold of a person. */
export async function listPersonnelChildRecords(
  idCard: string,
): Promise<PersonnelChildRecordGroup[]> {
  // An empty number would otherwise match rows whose own number is empty.
  if (!idCard) return []
  const db = await getDatabase()
  return PERSONNEL_CHILD_WORKSHEET_IDS.flatMap((id) => {
    const worksheet = loadWorksheetDefinitions().find(({ worksheetId }) => worksheetId === id)
    const columns = worksheet ? getWorksheetLocalColumns(worksheet) : []
    const idCardColumn = columns.find(({ name }) => name === ID_CARD_FIELD)
    // `flatMap` drops the empty list, so an undefined worksheet gives no group, whereas one
    // without matching rows gives a group with empty `rows`.
    if (!worksheet || !idCardColumn) return []
    return {
      worksheetName: worksheet.name,
      fields: columns
        .filter(({ name }) => name !== ID_CARD_FIELD)
        .map(({ name, columnName }) => ({ name, columnName })),
      rows: db.all(
        `
        SELECT *
        FROM ${tableNameOf(worksheet)}
        WHERE ${quoteIdentifier(idCardColumn.columnName)} = ?
        ORDER BY id`,
        [idCard],
      ),
    }
  })
}
