/*
 * Checks how fields get their column names and which typed values lose their blanks. The helpers
 * at the end build a worksheet from field names and reduce its columns to their names.
 */
import assert from 'node:assert/strict'
import test from 'node:test'
import {
  getWorksheetLocalColumns,
  plainAccountValue,
  type WorksheetDefinition,
} from './worksheets.ts'

test('every field has a column of its own', () => {
  // In the second case the repeated 工号 has already taken 工号_2, so the field really named 工号_2
  // moves on to 工号_2_2. An empty name falls back to the field's id.
  const cases: [fieldNames: string[], columnNames: string[]][] = [
    [
      ['工号', '工号', '工号'],
      ['工号', '工号_2', '工号_3'],
    ],
    [
      ['工号', '工号', '工号_2'],
      ['工号', '工号_2', '工号_2_2'],
    ],
    [
      ['姓名', ''],
      ['姓名', 'field-1'],
    ],
  ]
  for (const [fieldNames, columnNames] of cases)
    assert.deepEqual(columnsOf(worksheet(fieldNames)), columnNames)

  // The id decides here, not the name: this field keeps its longer column name.
  const renamed = worksheet(['基础绩效'])
  renamed.fields[0] = { fieldId: 'budget_active_v2_051', name: '基础绩效' }
  assert.deepEqual(columnsOf(renamed), ['基础绩效奖（教师奖励性补贴）'])
})

test('only a field of accounts loses its blanks, and only where it holds one account', () => {
  // A line break or Chinese words inside the value keep it whole, and a phone number is no
  // account.
  const cases: [fieldName: string, typed: string, stored: string][] = [
    ['银行卡号', '6217 0000 ', '62170000'],
    ['银行卡号', '6217 0000\n6217 1111', '6217 0000\n6217 1111'],
    ['银行账号', '农商行 6217 0000', '农商行 6217 0000'],
    ['联系电话', '138 0000', '138 0000'],
  ]
  for (const [fieldName, typed, stored] of cases)
    assert.equal(plainAccountValue(fieldName, typed), stored)
})

function worksheet(fieldNames: string[]): WorksheetDefinition {
  const fields = fieldNames.map((name, index) => ({ fieldId: `field-${index}`, name }))
  return { worksheetId: 'test', name: '测试', fields }
}

function columnsOf(definition: WorksheetDefinition): string[] {
  return getWorksheetLocalColumns(definition).map(({ columnName }) => columnName)
}
