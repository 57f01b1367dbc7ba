/*
 * Stops an import when the file and the local salary worksheets place the same person on opposite
 * sides. Rows are grouped by the target that the caller's function gives them, each group is
 * reduced to identity numbers with names, and these are looked up in the opposite worksheet.
 * Conflicts in both directions are gathered into one error; rows with another target or none are
 * ignored.
 */
import { normalizeIdCardKey } from '../../../shared/identity.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import type { Connection } from '../../app/database/index.ts'
import { listIdCards } from '../identity/index.ts'
import { headersIn } from './rows.ts'
import type { FileRow } from './values.ts'

const IDENTITY_HEADERS = ['证件号码', '身份证号码', '身份证号', '公民身份号码']

/** Refuses a file that contradicts the salary worksheets about who has retired. */
export function assertRetirementDirection(
  db: Connection,
  rows: readonly FileRow[],
  targetOf: (row: FileRow) => string | undefined,
) {
  const rowsByTarget = Map.groupBy(rows, targetOf)
  const retiredInFile = peopleIn(rowsByTarget.get('退休工资') ?? [])
  const activeInFile = peopleIn(rowsByTarget.get('在职工资') ?? [])
  // A worksheet is queried only when the file has people to look up in it.
  const stillActive = retiredInFile.size ? listedIn(db, '在职工资', retiredInFile) : []
  const alreadyRetired = activeInFile.size ? listedIn(db, '退休工资', activeInFile) : []
  if (!stillActive.length && !alreadyRetired.length) return

  const lines = ['导入已暂停，本文件未写入任何数据：']
  if (stillActive.length)
    lines.push(
      `${joinNames(stillActive)} 在文件里是退休人员，但本地「在职工资」里还有记录。请先在在职工资里对他们执行「转退休」，再重新导入。`,
    )
  if (alreadyRetired.length)
    lines.push(
      `${joinNames(alreadyRetired)} 在文件里是在职人员，但本地已经转入「退休工资」。这通常是旧的在职文件，请核实后删去这些行再导入。`,
    )
  throw new Error(lines.join('\n'))
}

/** Identity keys with the name to show for them. */
function peopleIn(rows: readonly FileRow[]): Map<string, string> {
  const headers = headersIn(rows)
  const findHeader = (names: readonly string[]) =>
    headers.find((header) => names.includes(header.replace(/[\s*＊]+/g, ''))) ?? ''
  const idCardHeader = findHeader(IDENTITY_HEADERS)
  const nameHeader = findHeader(['姓名'])

  const people = new Map<string, string>()
  for (const row of rows) {
    // A row without an identity number cannot be compared and is passed over. The first row of a
    // person settles the name, and the number stands in when that row has none.
    const idCard = normalizeIdCardKey(row[idCardHeader])
    if (idCard && !people.has(idCard)) people.set(idCard, toTrimmedText(row[nameHeader]) || idCard)
  }
  return people
}

/** The names of those people whom the worksheet lists. */
function listedIn(
  db: Connection,
  worksheetName: string,
  people: ReadonlyMap<string, string>,
): string[] {
  const listed = listIdCards(db, worksheetName)
  return [...people].filter(([idCard]) => listed.has(idCard)).map(([, name]) => name)
}

function joinNames(names: readonly string[]): string {
  // Eleven names give the first eight followed by 等 11 人; eight or fewer are all written out.
  const more = names.length > 8 ? ` 等 ${names.length} 人` : ''
  return `${names.slice(0, 8).join('、')}${more}`
}
