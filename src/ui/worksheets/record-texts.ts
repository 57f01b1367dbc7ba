import {
  getVisibleColumns,
  getWorksheetLocalColumns,
  type WorksheetColumn,
  type WorksheetDefinition,
  type WorksheetRecordRow,
} from '../../shared/worksheets/worksheets.ts'
import { cellText, isNumberField } from './cells.ts'

/** A field's name and value; the value is empty when the record has none. */
export interface FieldText {
  name: string
  value: string
  isNumber?: boolean
}

/** Reads one record by what its fields are called. */
export function recordTexts(worksheet: WorksheetDefinition, row: WorksheetRecordRow) {
  const columns = getWorksheetLocalColumns(worksheet)
  const textOf = (column: WorksheetColumn): FieldText => ({
    name: column.name,
    value: cellText(column, row[column.columnName]),
    isNumber: isNumberField(column),
  })
  const all = columns.map(textOf)
  const visible = getVisibleColumns(worksheet).map(textOf)
  const named = (name: string) => all.find((text) => text.name === name)?.value ?? ''

  return {
    all,
    visible,
    named,
    /** The first field that has one of the words in its name. */
    first: (...words: string[]) => all.find(({ name }) => contains(name, words)),
    /**
     * The first value there is: under exactly these names, else under names that contain them.
     * Amounts are left out there: 岗位工资 is no 岗位.
     */
    lookup: (...names: string[]) =>
      names.map(named).find(Boolean) ??
      all.find(({ name, value, isNumber }) => !isNumber && value && contains(name, names))?.value ??
      '',
    visibleNamed: (...names: string[]) =>
      names.flatMap((name) => visible.find((text) => text.name === name) ?? []),
    visibleContaining: (...words: string[]) => visible.filter(({ name }) => contains(name, words)),
  }
}

export type RecordTexts = ReturnType<typeof recordTexts>

function contains(name: string, words: readonly string[]): boolean {
  return words.some((word) => name.includes(word))
}
