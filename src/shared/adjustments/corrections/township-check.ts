/** 其他一 of 在职工资 pays the person's township allowance plus the unit's remote allowance. */

import type { MonthlyPayrollSettings } from '../../app/settings.ts'
import { normalizeIdCardKey } from '../../identity.ts'
import { parseNumberLoose, roundCents } from '../../money.ts'
import { toTrimmedText } from '../../text.ts'
import {
  type Change,
  flagOf,
  groupByIdCard,
  groupFirstBatch,
  type NamedPerson,
  type StoredRow,
} from './changes.ts'

/** 备注一 says what 其他一 holds. */
export const TOWNSHIP_OTHER_ONE_REMARK = '乡镇补贴'
export const TOWNSHIP_FLAG_TEXTS = { normal: '', decrease: '应发低于现发', zeroing: '应发为 0' }
export const NOT_IN_TOWNSHIP_TABLE = '乡镇补贴表里没有此人'

/**
 * Matches anywhere in the status, so longer wordings that contain one of these words also count as
 * inactive. An empty status counts as active.
 */
const TOWNSHIP_INACTIVE_STATUS_WORDS = /退休|调出|去世|离职|其他/
/**
 * How many names a warning spells out before it gives only the total.
 */
const LISTED_NAMES = 8

export interface TownshipCheckChange extends Change, NamedPerson {
  current: number
  expected: number
  township: number
  remote: number
  /**
   * Also true when the table holds the person only under an inactive status, since those rows are
   * dropped before the lookup.
   */
  notInTable: boolean
}

export interface TownshipCheckPreview {
  mode: MonthlyPayrollSettings['dataSourceMode']
  remoteStandard: number
  tableCount: number
  lastIncreaseYear: number | null
  /** The check has just raised the years and standards in 乡镇补贴. */
  hasAddedYear: boolean
  changes: TownshipCheckChange[]
  tableOnly: NamedPerson[]
  warnings: string[]
}

export interface TownshipCheckApplyResult {
  mode: MonthlyPayrollSettings['dataSourceMode']
  updatedRows: number
  exportPath?: string
  messages: string[]
}

/** Each difference comes with its row of 在职工资. */
export function compareTownshipAllowance(
  tableRows: readonly StoredRow[],
  salaryRows: readonly StoredRow[],
  remote: number,
) {
  // Filtering comes before grouping, so an inactive row gives no standard, doesn't make its person
  // a duplicate and isn't reported in `tableOnly`.
  const listed = tableRows.filter(
    (row) => !TOWNSHIP_INACTIVE_STATUS_WORDS.test(toTrimmedText(row.人员状态)),
  )
  const standards = groupByIdCard(listed, '身份证号')
  // Serves twice: the loop goes through it, and `tableOnly` takes from it who has no salary row in
  // the first batch.
  const paid = groupFirstBatch(salaryRows)
  const differences: { change: TownshipCheckChange; row: StoredRow }[] = []
  const duplicates: string[] = []
  const otherAllowances: string[] = []

  for (const [idCard, [row, secondRow]] of paid) {
    // A second row on either side is read only to learn that it exists.
    const [standard, secondStandard] = standards.get(idCard) ?? []
    const name = nameOf(row)
    const remark = toTrimmedText(row.备注一)
    const township = roundCents(parseNumberLoose(standard?.新标准))
    // With a township standard of 300 and a remote allowance of 200, 500 is expected: a current
    // 500 gives nothing, a current 450 gives a difference.
    const expected = roundCents(township + remote)
    const current = roundCents(parseNumberLoose(row.其他一))
    // Duplicates come first, because with several rows neither the amount nor the remark can be
    // relied on. A remark that names another allowance rules out the comparison, while an empty
    // one does not.
    if (secondRow || secondStandard) duplicates.push(name || idCard)
    else if (remark && remark !== TOWNSHIP_OTHER_ONE_REMARK)
      otherAllowances.push(`${name}（${remark}）`)
    else if (current !== expected) {
      const flag = flagOf(current, expected)
      differences.push({
        row,
        change: {
          key: idCard,
          idCard,
          name,
          current,
          expected,
          township,
          remote,
          flag,
          notInTable: !standard,
        },
      })
    }
  }

  // These rows can't be tied to a salary row, so they are named in a warning instead. Inactive
  // rows are already gone from `listed`.
  const unidentified = listed.filter((row) => !normalizeIdCardKey(row.身份证号)).map(nameOf)
  return {
    differences,
    tableOnly: [...standards]
      .filter(([idCard]) => !paid.has(idCard))
      .map(([idCard, [row]]) => ({ idCard, name: nameOf(row) })),
    warnings: [
      warnOf(
        unidentified,
        (names) => `乡镇补贴表里 ${names} 没有身份证号，无法核对，请先在乡镇补贴页「补全身份证号」`,
      ),
      warnOf(
        otherAllowances,
        (names) =>
          `${names} 的「其他一」记的是别的补贴（见括号里的备注一），未核对乡镇补贴，请人工处理`,
      ),
      warnOf(
        duplicates,
        (names) => `${names} 在在职工资 001 批次或乡镇补贴表里有多条记录，未核对，请先清理`,
      ),
    ].flat(),
  }
}

/**
 * Returns a list of one warning or none, so that `flat()` in the caller leaves no gaps.
 */
function warnOf(names: readonly string[], warning: (names: string) => string): string[] {
  // Ten names become the first eight followed by 等 10 人; exactly eight are listed without a total.
  const more = names.length > LISTED_NAMES ? ` 等 ${names.length} 人` : ''
  return names.length ? [warning(names.slice(0, LISTED_NAMES).join('、') + more)] : []
}

function nameOf(row: StoredRow): string {
  return toTrimmedText(row.姓名)
}
