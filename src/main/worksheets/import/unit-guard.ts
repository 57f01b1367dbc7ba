/*
 * Compares the units found in a file with the unit settings and throws one error that lists the
 * differences. Headers are first sorted into names and codes, then the distinct values of those
 * columns are collected and compared in normalized form. Messages show the texts as they were
 * written.
 */
import { toTrimmedText, withoutBlanks } from '../../../shared/text.ts'
import type { WorksheetColumn, WorksheetDefinition } from '../../../shared/worksheets/worksheets.ts'
import type { Connection } from '../../app/database/index.ts'
import { readUnitSettings } from '../../app/settings/index.ts'
import { headerKey } from './headers.ts'
import { headersIn } from './rows.ts'
import type { FileRow } from './values.ts'

type UnitHeaderKind = 'name' | 'code'

/**
 * Refuses a file whose unit names or codes are not those of this installation. The directory of schools
 * lists all of them, and is there to fill in the unit.
 */
export function assertImportUnitMatches(
  db: Connection,
  fileName: string,
  worksheet: WorksheetDefinition,
  rows: readonly FileRow[],
  columnMap: ReadonlyMap<string, WorksheetColumn>,
) {
  if (worksheet.name === '学校对照表') return
  const found = collectUnits(rows, columnMap)
  const { unitFullName, unitImportCode } = readUnitSettings(db)
  const problems = [
    ...differences(found.name, unitFullName, withoutBlanks, '单位名称', '单位全称'),
    ...differences(found.code, unitImportCode, normalizeUnitCode, '单位预算编码', '预算单位编码'),
  ]
  if (!problems.length) return
  // At most six differences are listed; with eight, a last line gives the total of 8.
  throw new Error(
    [
      `导入已暂停：${fileName} 的单位信息与系统设置不一致，不能导入 ${worksheet.name}。`,
      ...problems.slice(0, 6).map((problem) => `- ${problem}`),
      ...(problems.length > 6 ? [`等 ${problems.length} 项`] : []),
      '请确认文件单位和「系统设置 → 单位信息」一致后再导入。',
    ].join('\n'),
  )
}

/** A header such as 单位编码; a plain 单位 is not tested. */
function unitHeaderKind(header: string): UnitHeaderKind | undefined {
  const text = withoutBlanks(header)
  if (!text.includes('单位')) return undefined
  // Names are tested first, so a header that mentions both a name and a code counts as a name.
  if (/名称|全称/.test(text)) return 'name'
  return /编码|代码/.test(text) ? 'code' : undefined
}

/**
 * Spreadsheets tend to drop leading zeros and add decimals: "12,345.0" loses its comma, then its
 * ".0", and is padded to "012345". A code with letters is only stripped and put in upper case.
 */
function normalizeUnitCode(code: string): string {
  const text = code.replace(/[,\s]+/g, '')
  const digits = /^(\d+)(?:\.0+)?$/.exec(text)?.[1]
  return digits ? digits.padStart(6, '0') : text.toUpperCase()
}

/** The distinct units of the file, each under its normal form with the text met first. */
function collectUnits(
  rows: readonly FileRow[],
  columnMap: ReadonlyMap<string, WorksheetColumn>,
): Record<UnitHeaderKind, string[]> {
  const found = { name: new Map<string, string>(), code: new Map<string, string>() }
  for (const header of headersIn(rows)) {
    // The file's own header is judged first; the name of the column it maps to helps when the
    // header says nothing.
    const kind =
      unitHeaderKind(header) ?? unitHeaderKind(columnMap.get(headerKey(header))?.name ?? '')
    if (!kind) continue
    for (const row of rows) {
      const text = toTrimmedText(row[header])
      const key = kind === 'name' ? withoutBlanks(text) : normalizeUnitCode(text)
      // Empty cells are no unit, and a later spelling with the same normal form adds nothing.
      if (key && !found[kind].has(key)) found[kind].set(key, text)
    }
  }
  return { name: [...found.name.values()], code: [...found.code.values()] }
}

function differences(
  texts: readonly string[],
  expected: string,
  normalize: (text: string) => string,
  label: string,
  settingLabel: string,
): string[] {
  // A file without units passes even if the setting is empty. Once it has some, an empty setting
  // is itself the one problem reported.
  if (!texts.length) return []
  if (!normalize(expected)) return [`系统设置中未填写${settingLabel}`]
  return texts
    .filter((text) => normalize(text) !== normalize(expected))
    .map((text) => `${label}为"${text}"，系统设置为"${expected}"`)
}
