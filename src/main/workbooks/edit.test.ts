import assert from 'node:assert/strict'
import { test } from 'node:test'
import { workbookBytes } from '../../../tests/support/workbooks.ts'
import { packUncompressed, readCheckedArchive } from './archive.ts'
import { editXlsxSheet } from './edit.ts'
import { editCells } from './edit-cells.ts'
import { shiftFormula } from './formulas.ts'

const sheetOf = (rows: string) =>
  `<cols><col min="2" max="3" style="4"/></cols><sheetData>${rows}</sheetData>`
const writeB1 = (sheet: string) =>
  editCells(sheet, [{ row: 0, column: 1, amount: 1.5 }], (style) => style + 100)

const cases: [name: string, before: string, after: string][] = [
  [
    'a text',
    '<row r="1"><c r="B1" s="2" t="inlineStr"><is><t>无</t></is></c></row>',
    '<row r="1"><c r="B1" s="102"><v>1.5</v></c></row>',
  ],
  [
    'a missing cell',
    '<row r="1" spans="1:3"><c r="A1"/><c r="C1"/></row>',
    '<row r="1"><c r="A1"/><c r="B1" s="104"><v>1.5</v></c><c r="C1"/></row>',
  ],
  [
    'a cell with a prefix and without an address',
    '<x:row><x:c/><x:c/></x:row><x:row><x:c/><x:c/></x:row>',
    '<x:row><x:c/><x:c s="100"><x:v>1.5</x:v></x:c></x:row><x:row><x:c/><x:c/></x:row>',
  ],
  [
    'the first cell of a formula that was filled down',
    '<row r="1"><c r="B1"><f t="shared" ref="B1:B2" si="0">A1&lt;$A$1</f><v>0</v></c></row><row r="2"><c r="B2"><f t="shared" si="0"/><v>7</v></c></row>',
    '<row r="1"><c r="B1" s="100"><v>1.5</v></c></row><row r="2"><c r="B2"><f>A2&lt;$A$1</f><v>7</v></c></row>',
  ],
]
for (const [name, before, after] of cases)
  test(`an amount takes the place of ${name}`, () =>
    assert.equal(writeB1(sheetOf(before)), sheetOf(after)))

test('a part of an array is not overwritten', () => {
  const array = '<row r="1"><c r="B1"><f t="array" ref="B1:B2">A1:A2</f><v>0</v></c></row>'
  assert.throws(() => writeB1(sheetOf(array)), /B1 属于数组公式 B1:B2/)
})

test('only the relative references of a formula shift', () => {
  assert.equal(
    shiftFormula(`LOG10(Z1)+SUM($A1:B$2,A:$C,1:2)&"A1"&'A1 表'!C3+税率A1+[1]Q1!A1*1E5`, 2, 1),
    `LOG10(AA3)+SUM($A3:C$2,B:$C,3:4)&"A1"&'A1 表'!D5+税率A1+[1]Q1!B3*1E5`,
  )
})

test('the rest of the file stays, and Excel is told to calculate anew', async () => {
  const before = await readCheckedArchive(workbookBytes({ 别的: [[1]], '甲&乙': [[1]] }))
  const types = String(before.get('[Content_Types].xml'))
  const chainType = '<Override PartName="/xl/calcChain.xml" ContentType="chain"/></Types>'
  before.set('customXml/item1.xml', Buffer.from('<own/>'))
  const source = new Map(before)
    .set('xl/calcChain.xml', Buffer.from('<calcChain/>'))
    .set('[Content_Types].xml', Buffer.from(types.replace('</Types>', chainType)))

  const edits = [{ row: 0, column: 0, amount: 2 }]
  const edited = await editXlsxSheet(await packUncompressed(source), '甲&乙', edits)
  const after = await readCheckedArchive(edited as Buffer)
  const changed = [...after].filter(([name, content]) => !before.get(name)?.equals(content))
  assert.deepEqual(changed.map(([name]) => name).sort(), [
    'xl/styles.xml',
    'xl/workbook.xml',
    'xl/worksheets/sheet2.xml',
  ])
  assert.equal(after.size, before.size)
  assert.match(String(after.get('xl/workbook.xml')), /<\/sheets><calcPr fullCalcOnLoad="1"\/>/)
  assert.match(String(after.get('xl/styles.xml')), /<cellXfs count="2">.*<xf numFmtId="2"/)
})
