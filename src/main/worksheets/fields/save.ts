import {
  getWorksheetLocalColumns,
  type WorksheetDefinition,
  type WorksheetField,
} from '../../../shared/worksheets/worksheets.ts'
import { now } from '../../app/clock.ts'
import { type Connection, columnNamesOf, transact } from '../../app/database/index.ts'
import {
  addMissingWorksheetColumns,
  getWorksheetById,
  loadWorksheetDefinitions,
  saveWorksheetDefinitions,
} from '../definitions/index.ts'
import { mergeWorksheetFields } from './merge.ts'

/** Runs in the transaction that gives a table new columns. */
export type ColumnsListener = (db: Connection, tableName: string) => void

/** From here on every request works with the new fields; their columns are there at once. */
export async function applyWorksheetFieldEdits(
  worksheetId: string,
  edited: readonly WorksheetField[],
  onColumnsAdded?: ColumnsListener,
) {
  let replaced: WorksheetDefinition[] | undefined
  try {
    await transact((db) => {
      const worksheet = getWorksheetById(worksheetId)
      const fields = mergeWorksheetFields(worksheet, edited, now())
      const changed = { ...worksheet, fields, fieldCount: fields.length }
      assertNewColumnsFit(changed, columnNamesOf(db, worksheet.name))

      addMissingWorksheetColumns(db, [changed])
      onColumnsAdded?.(db, worksheet.name)
      const definitions = loadWorksheetDefinitions()
      saveWorksheetDefinitions(definitions.map((other) => (other === worksheet ? changed : other)))
      replaced = definitions
    })
  } catch (error) {
    // The commit failed, as on a full disk: there are no columns for the new fields.
    if (replaced) saveWorksheetDefinitions(replaced)
    throw error
  }
}

/** The table may still have the column of a field that once had another name. */
function assertNewColumnsFit(worksheet: WorksheetDefinition, present: ReadonlySet<string>) {
  const presentByKey = new Map([...present].map((name) => [name.toLowerCase(), name]))
  for (const { columnName } of getWorksheetLocalColumns(worksheet)) {
    const similar = presentByKey.get(columnName.toLowerCase())
    if (similar && similar !== columnName)
      throw new Error(
        `字段名称 ${columnName} 与表中原有的列 ${similar} 只有字母大小写不同，请换一个名称`,
      )
  }
}
