/** An archived month seen as rows of the salary tables, wherever its records came from. */

import { normalizeIdCardKey } from '../../identity.ts'
import { toTrimmedText, withoutBlanks } from '../../text.ts'
import { type HistorySalaryRecordInput, LOCAL_SALARY_TYPE_IDS } from '../history/history.ts'

export type HistoryRow = Record<string, unknown> &
  Record<'证件号码' | '姓名' | '工资类别名称' | '工资批次编码', string>

type TableName = keyof typeof LOCAL_SALARY_TYPE_IDS

/** Records without an identity number are left out. */
export function historyRowsOfTable(
  tableName: TableName,
  records: readonly HistorySalaryRecordInput[],
): HistoryRow[] {
  return records.flatMap((record) => {
    const row = rowOf(record)
    const belongs = record.salaryTypeId.startsWith('local-')
      ? record.salaryTypeId === LOCAL_SALARY_TYPE_IDS[tableName]
      : tableOfCategory(row.工资类别名称) === tableName
    return belongs && row.证件号码 ? [row] : []
  })
}

/** The portal spells some fields with blanks or half-width brackets. */
function rowOf(record: HistorySalaryRecordInput): HistoryRow {
  const respelled = Object.entries(record.values).map(([field, value]) => [
    withoutBlanks(field).replaceAll('(', '（').replaceAll(')', '）'),
    value,
  ])
  const values: Record<string, unknown> = { ...Object.fromEntries(respelled), ...record.values }
  return {
    ...values,
    证件号码: normalizeIdCardKey(record.idCard || values.证件号码),
    姓名: toTrimmedText(record.name || values.姓名),
    工资类别名称: toTrimmedText(values.工资类别名称) || record.salaryCategory,
    工资批次编码: toTrimmedText(values.工资批次编码) || record.batchId.trim(),
  }
}

function tableOfCategory(category: string): TableName {
  if (/退休|离休/.test(category)) return '退休工资'
  return /其他|遗属|遗补/.test(category) ? '其他工资' : '在职工资'
}
