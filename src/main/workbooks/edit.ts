/**
 * Changes single cells of somebody's own xlsx. Loading and saving it with a library would lose
 * whatever the library does not know.
 */

import path from 'node:path'
import { isZip, packArchive, readCheckedArchive } from './archive.ts'
import { type CellEdit, editCells } from './edit-cells.ts'
import { attributeOf, findElements, replaceElements, withAttributes, withContent } from './xml.ts'

const WORKBOOK = 'xl/workbook.xml'
const RELATIONS = 'xl/_rels/workbook.xml.rels'
const STYLES = 'xl/styles.xml'
const CALCULATION_CHAIN = 'xl/calcChain.xml'
const TWO_DECIMALS = 2

type Entries = Map<string, Buffer>

/** The workbook with the edits made, marked to be recalculated when opened; nothing if no xlsx. */
export async function editXlsxSheet(
  bytes: Buffer,
  sheetName: string,
  edits: readonly CellEdit[],
): Promise<Buffer | undefined> {
  const entries: Entries = isZip(bytes) ? await readCheckedArchive(bytes) : new Map()
  if (!entries.has(WORKBOOK)) return undefined

  const styles = amountStyles(textOf(entries, STYLES))
  rewrite(entries, sheetEntryName(entries, sheetName), (xml) => editCells(xml, edits, styles.idFor))
  rewrite(entries, STYLES, styles.addTo)
  rewrite(entries, WORKBOOK, withFullCalculation)
  dropCalculationChain(entries)
  return packArchive(entries, { compress: true })
}

function sheetEntryName(entries: Entries, sheetName: string) {
  const find = (entry: string, element: string, attribute: string, value?: string) =>
    findElements(textOf(entries, entry), element).find(
      ({ xml }) => attributeOf(xml, attribute) === value,
    )?.xml ?? ''
  const id = attributeOf(find(WORKBOOK, 'sheet', 'name', sheetName), 'id')
  const target = attributeOf(find(RELATIONS, 'Relationship', 'Id', id), 'Target') ?? ''
  const name = path.posix.resolve('/xl', target).slice(1)
  if (!entries.has(name)) throw new Error(`文件中找不到工作表“${sheetName}”的内容`)
  return name
}

/** Gives for each cell style the one that differs from it only in the format 0.00. */
function amountStyles(stylesXml: string) {
  const [list] = findElements(stylesXml, 'cellXfs')
  const formats = findElements(list?.content ?? '', 'xf').map(({ xml }) => xml)
  return {
    idFor(styleId: number) {
      if (!formats[styleId]) return styleId
      const format = withAttributes(formats[styleId], {
        numFmtId: TWO_DECIMALS,
        applyNumberFormat: 1,
      })
      if (format === formats[styleId]) return styleId
      if (!formats.includes(format)) formats.push(format)
      return formats.indexOf(format)
    },
    addTo: (styles: string) =>
      replaceElements(styles, 'cellXfs', ({ xml }) =>
        withAttributes(withContent(xml, formats.join('')), { count: formats.length }),
      ),
  }
}

function withFullCalculation(workbook: string) {
  if (findElements(workbook, 'calcPr').length)
    return replaceElements(workbook, 'calcPr', ({ xml }) =>
      withAttributes(xml, { fullCalcOnLoad: 1 }),
    )
  // Excel insists on the order of the elements.
  const [before] = ['definedNames', 'externalReferences', 'functionGroups', 'sheets'].flatMap(
    (name) => findElements(workbook, name),
  )
  return workbook.replace(before.xml, `$&<${before.prefix}calcPr fullCalcOnLoad="1"/>`)
}

/** Excel builds this list of formula cells anew, but calls a file damaged if it names one too many. */
function dropCalculationChain(entries: Entries) {
  if (!entries.delete(CALCULATION_CHAIN)) return
  const unlessChain = ({ xml }: { xml: string }) => (xml.includes('calcChain.xml') ? '' : xml)
  rewrite(entries, RELATIONS, (xml) => replaceElements(xml, 'Relationship', unlessChain))
  rewrite(entries, '[Content_Types].xml', (xml) => replaceElements(xml, 'Override', unlessChain))
}

function rewrite(entries: Entries, name: string, change: (xml: string) => string) {
  if (entries.has(name)) entries.set(name, Buffer.from(change(textOf(entries, name))))
}

function textOf(entries: Entries, name: string) {
  return entries.get(name)?.toString() ?? ''
}
