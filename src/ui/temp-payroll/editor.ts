/*
 * Keeps the draft of one person's row from opening to saving, where it becomes part of a new
 * version of the whole month. The month on view, the busy flags and the notices belong to the
 * ledger and are shared with it. A draft goes away when it is saved, closed or given up; a failed
 * save leaves it in place. Questions and requests leave time for changes, so applyPersonEdit looks
 * at the month and the draft again before it saves.
 */
import { computed, ref } from 'vue'
import { blankLedgerRow, zeroFilledLedgerRow } from '../../shared/temp-payroll/fields.ts'
import {
  computeTemporaryPayrollRowTotals,
  type TemporaryRowContent,
} from '../../shared/temp-payroll/row.ts'
import { confirmDeed, errorMessage, showToast } from '../kit/index.ts'
import { type Ledger, readMonth } from './ledger.ts'
import {
  beginDraft,
  findDraftFault,
  hasChanges,
  isNetPayLeftBehind,
  type PersonDraft,
} from './person-draft.ts'
import { formatLedgerAmount } from './texts.ts'

export type Editor = ReturnType<typeof useEditor>

/** The one place where the page holds something that is not stored yet. */
export function useEditor(ledger: Ledger) {
  const { view, activity, isLoading, isEditableNow, notices } = ledger
  const draft = ref<PersonDraft>()
  const hasUnsavedChanges = computed(() => !!draft.value && hasChanges(draft.value))

  /** Without a row, for a new person. */
  function openPersonEditor(row?: TemporaryRowContent) {
    // An existing row opens even in a month that cannot be edited; only a new person needs an
    // editable one.
    if (!view.value || activity.value || isLoading.value || !(row || isEditableNow.value)) return
    // The final row index is given by applyPersonEdit when the person is saved.
    const newcomer = { ...blankLedgerRow(0), preTaxNetPay: 0, netHousingIncluded: true }
    notices.saveError = ''
    draft.value = beginDraft(row ?? newcomer, view.value.period, !row)
  }

  async function closePersonEditor() {
    // During a save the draft is still needed, as a failure must leave it open.
    if (activity.value) return
    const mayClose =
      !hasUnsavedChanges.value ||
      (await confirmDeed({
        title: '放弃人员修改',
        message: '此人的修改尚未加入本月工资，确定放弃吗？',
        deed: '放弃修改',
        cancel: '继续编辑',
      }))
    if (!mayClose) return
    draft.value = undefined
    // The page has no button to catch up with what changed meanwhile.
    if (notices.hasUpdate || notices.saveError) await ledger.loadLedger()
  }

  // True means that the caller may go on, and the draft is then already gone. The action goes into
  // the wording of the question, for example 导入新工资表 before an import.
  async function confirmLeave(action = '离开'): Promise<boolean> {
    if (activity.value) {
      showToast('warning', '正在保存或输出，请完成后再切换。')
      return false
    }
    const mayLeave =
      !hasUnsavedChanges.value ||
      (await confirmDeed({
        title: `${action}前请确认`,
        message: `校聘工资还有未保存的修改。${action}会放弃这些修改，已保存的工资不受影响。`,
        deed: `放弃修改并${action}`,
        cancel: '继续编辑',
      }))
    if (mayLeave) draft.value = undefined
    return mayLeave
  }

  async function applyPersonEdit() {
    // Kept to compare by identity at the end: if another draft has taken its place meanwhile,
    // nothing is saved.
    const edited = draft.value
    if (!edited || !isEditableNow.value) return
    const fault = findDraftFault(edited)
    if (fault) return showToast('warning', fault)
    const person = { ...zeroFilledLedgerRow(edited.person), name: edited.person.name.trim() }
    if (isNetPayLeftBehind(edited) && !(await confirmNetPay(edited, person))) return
    // The draft belongs to the month it was opened in. If the page has moved on, that month is
    // read back first, so the rows below do not come from another one.
    if (edited.period !== view.value?.period && !(await turnToMonth(edited.period))) return

    const stored = view.value?.rows ?? []
    // The month may have been reloaded without this row. The map below would then match nothing
    // and save the rows without the edit.
    if (!edited.isNew && !stored.some(({ rowIndex }) => rowIndex === person.rowIndex))
      return showToast('error', '本月已没有这条记录，请重新读取后核对。')
    // A version holds all rows of the month: a new person is appended, an edited one replaces the
    // row with the same rowIndex.
    const rows = edited.isNew
      ? [...stored, { ...person, rowIndex: ledger.nextRowIndex(edited.period) }]
      : stored.map((row) => (row.rowIndex === person.rowIndex ? person : row))
    if (draft.value !== edited || !(await ledger.saveLedgerVersion(rows))) return
    draft.value = undefined
    ledger.announceChange()
  }

  // Reports its own failures and answers false, so the caller just stops and the draft remains.
  async function turnToMonth(period: string): Promise<boolean> {
    isLoading.value = true
    try {
      const month = await readMonth(period)
      // The month must be the one asked for, be current and carry no reason for being read-only;
      // otherwise the view stays where it is.
      const isOpen = month.period === period && month.isCurrent && !month.readOnlyReason
      if (isOpen) ledger.applyLedgerView(month)
      else showToast('warning', '目标月份不可编辑')
      return isOpen
    } catch (error) {
      notices.saveError = `读取目标月份失败，编辑已保留。${errorMessage(error, '请重试。')}`
      return false
    } finally {
      isLoading.value = false
    }
  }

  return {
    draft,
    hasUnsavedChanges,
    openPersonEditor,
    closePersonEditor,
    confirmLeave,
    applyPersonEdit,
  }
}

function confirmNetPay({ isNew, atOpening }: PersonDraft, person: TemporaryRowContent) {
  // The totals are computed for the row as it was opened and as it is now, which lets the question
  // name the change.
  const [before, now] = [atOpening, person].map(computeTemporaryPayrollRowTotals)
  const [gross, stated, net] = [now.grossPay, person.preTaxNetPay, now.netPay].map(
    formatLedgerAmount,
  )
  // A new person has no earlier amounts to compare, so the message gives the present figures
  // instead.
  const finding = isNew
    ? `应发 ${gross}，而扣五险后个税前金额是 ${stated}，实发将按 ${net} 保存。该金额不随津贴补贴、绩效工资、加班延时补助和补发工资变化；`
    : `应发${changeText(before.grossPay, now.grossPay)}，而扣五险后个税前金额${changeText(atOpening.preTaxNetPay, person.preTaxNetPay)}，实发将按 ${net} 保存。`
  return confirmDeed({
    title: '请核对实发金额',
    message: `${finding}可返回“补充资料”填写，或清空后按应发减扣款计算。`,
    deed: '仍按此保存',
    cancel: '返回修改',
  })
}

function changeText(before: number | null, after: number | null): string {
  // Compares the formatted texts, so a difference that the format does not show counts as none. A
  // rise from 3000 to 3200 takes the 由…变为 wording.
  const [from, to] = [before, after].map(formatLedgerAmount)
  return from === to ? `仍是 ${to}` : `由 ${from} 变为 ${to}`
}
