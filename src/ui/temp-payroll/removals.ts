/*
 * Removes people from the ledger once the user has confirmed. One person is removed by saving the
 * remaining rows as the month's next version; a selection across months goes to the core in a
 * single call, after which the ledger is read again. Either way the change is announced only when
 * it is stored.
 */
import { sixDigitMonth } from '../../shared/periods.ts'
import type { TemporaryRowContent } from '../../shared/temp-payroll/row.ts'
import { salaryApi } from '../bridge.ts'
import { callExclusively, confirmDeed, showToast } from '../kit/index.ts'
import type { Ledger } from './ledger.ts'
import type { LedgerEntry } from './table.ts'

export async function removePerson(ledger: Ledger, { name, rowIndex }: TemporaryRowContent) {
  if (!ledger.isEditableNow.value) return
  const shown = ledger.view.value
  const isConfirmed = await confirmDeed({
    title: '移除人员',
    message: `将从本月工资中移除“${name}”。确认后立即保存，已保存的旧版本会保留。`,
    deed: '移除',
    isRemoval: true,
  })
  if (!isConfirmed || !shown) return
  const { period, importVersion } = ledger.view.value ?? {}
  // The ledger may have been reloaded while the question stood open, and the row index would then
  // point into other rows.
  if (period !== shown.period || importVersion !== shown.importVersion)
    return showToast('warning', '记录已变化，请重新选择')
  const others = shown.rows.filter((row) => row.rowIndex !== rowIndex)
  if (await ledger.saveLedgerVersion(others)) ledger.announceChange()
}

export async function removeLedgerRecords(
  ledger: Ledger,
  entries: readonly LedgerEntry[],
  isWholeTable: boolean,
) {
  if (!entries.length) return
  // One read-only month refuses the whole selection, so nothing is removed in part.
  if (entries.some(({ month }) => month.readOnlyReason))
    return showToast('warning', '所选记录包含已归档月份，不能移除。请只选择可编辑月份。')
  // Groups by the month object itself, which the entries of one month share. The version goes
  // along as the one the user saw.
  const months = [...Map.groupBy(entries, ({ month }) => month)].map(([month, ofMonth]) => ({
    period: month.period,
    expectedVersion: month.importVersion,
    rowIndexes: ofMonth.map(({ rowIndex }) => rowIndex),
  }))
  const counts = months.map(
    ({ period, rowIndexes }) => `${sixDigitMonth(period)}：${rowIndexes.length}行`,
  )
  const deed = isWholeTable ? '清空校聘工资全表（包括搜索未显示的记录）' : '移除选中记录'
  const isConfirmed = await confirmDeed({
    title: isWholeTable ? '清空本表' : '删除选中',
    message: `${counts.join('；')}。${deed}，旧版本和已生成报表保留。`,
    deed: '确认移除',
    isRemoval: true,
  })
  if (!isConfirmed) return

  const isRemoved = await ledger.whileBusy('saving', '移除校聘工资失败', async () => {
    await callExclusively(salaryApi.deleteTemporaryPayrollRecords, { months })
    await ledger.loadLedger()
    showToast('success', '已移除，旧版本保留。')
    return true
  })
  // Announced after `whileBusy` has cleared the activity; undefined means a failure or another
  // task running.
  if (isRemoved) ledger.announceChange()
}
