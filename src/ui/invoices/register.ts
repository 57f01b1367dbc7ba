/** The invoices that wait for reimbursement, and the dictionaries that the page reads beside them. */

import { computed, reactive, ref, shallowRef } from 'vue'
import { type BankMap, belongsInList, buildBankMap } from '../../shared/invoices/rows.ts'
import { INVOICE_OPEN } from '../../shared/reimbursement/ledger.ts'
import type { AccountSubject, BankAccount, StoredRow } from '../../shared/reimbursement/tables.ts'
import { api } from '../bridge.ts'
import { callInBackground, latestOnly } from '../kit/index.ts'
import { reasonOf } from '../reimbursement/index.ts'
import { hasPermission } from '../state/index.ts'
import { answerOf, quietly } from './requests.ts'

export type InvoiceRegister = ReturnType<typeof useInvoiceRegister>

/** Each read answers whether it succeeded; one that failed leaves what was there. */
export function useInvoiceRegister(afterRefresh: () => Promise<void>) {
  /** Absent until the first search has succeeded. */
  const rows = shallowRef<StoredRow[]>()
  const loadFailure = ref('')
  const keyword = ref('')
  /** Of the search that was begun last, and of the one that brought the rows. */
  const soughtKeyword = ref('')
  const shownKeyword = ref('')
  const isSearching = computed(() => soughtKeyword.value !== shownKeyword.value)
  const banks = shallowRef<BankMap>(new Map())
  const unitName = ref('')
  const subjects = shallowRef<AccountSubject[]>([])
  const canEdit = computed(() => hasPermission('reimbursement.edit'))
  const searches = latestOnly()

  /** By `sync_uid`: the number of a deleted invoice goes to the next one that is entered. */
  const selectedUids = shallowRef<StoredRow['sync_uid'][]>([])
  /** In the order in which they were ticked. */
  const selected = computed({
    get(): StoredRow[] {
      const byUid = new Map(rows.value?.map((row) => [row.sync_uid, row]))
      return selectedUids.value.flatMap((uid) => byUid.get(uid) ?? [])
    },
    set(invoices) {
      selectedUids.value = invoices.map(({ sync_uid }) => sync_uid)
    },
  })

  async function refresh({ keepsTicks = false } = {}): Promise<boolean> {
    const reads = await Promise.all([loadBanks(), loadUnitName(), search({ keepsTicks })])
    await afterRefresh()
    return reads.every(Boolean)
  }

  async function search({ keepsTicks = false } = {}): Promise<boolean> {
    const isLatest = searches.begin()
    // A keyword that is still being typed would take ticked invoices out of the list.
    const searched = keepsTicks ? soughtKeyword.value : keyword.value
    soughtKeyword.value = searched
    // Not with the answer: it would take the ticks that were made since.
    if (!keepsTicks) selected.value = []
    const query = { status: INVOICE_OPEN, ...(searched && { keyword: searched }) }
    const answer = await answerOf(callInBackground(api.crud.search, 'invoice', query))
    if (!isLatest()) return answer.success
    loadFailure.value = answer.success ? '' : reasonOf(answer.error)
    if (!answer.success) {
      soughtKeyword.value = shownKeyword.value
      return false
    }
    rows.value = answer.data
    shownKeyword.value = searched
    return true
  }

  function reset() {
    keyword.value = ''
    return refresh()
  }

  async function loadBanks(): Promise<boolean> {
    const [accounts, namesakes] = await Promise.all([
      quietly(callInBackground(api.crud.findAll, 'bankAccount')),
      quietly(callInBackground(api.reimbursement.listNamesakes)),
    ])
    if (!accounts || !namesakes) return false
    banks.value = buildBankMap(accounts.data as BankAccount[], namesakes.data)
    return true
  }

  async function loadUnitName(): Promise<boolean> {
    const answer = await quietly(callInBackground(api.settings.get, 'unit_name'))
    unitName.value = answer?.data || unitName.value
    return Boolean(answer)
  }

  async function loadSubjects(): Promise<boolean> {
    const answer = await quietly(callInBackground(api.crud.findAll, 'accountSubject'))
    if (answer) subjects.value = answer.data as AccountSubject[]
    return Boolean(answer)
  }

  /** A search may have brought it already. */
  function add(invoice: StoredRow) {
    if (rows.value && belongsInList(invoice, shownKeyword.value))
      rows.value = [invoice, ...rows.value.filter(({ id }) => id !== invoice.id)]
  }

  function remove(invoice: StoredRow) {
    rows.value = rows.value?.filter(({ id }) => id !== invoice.id)
  }

  function replace(invoice: StoredRow) {
    rows.value = rows.value?.map((row) => (row.id === invoice.id ? invoice : row))
  }

  return reactive({
    rows,
    loadFailure,
    keyword,
    shownKeyword,
    isSearching,
    banks,
    unitName,
    subjects,
    canEdit,
    selected,
    refresh,
    search,
    reset,
    loadBanks,
    loadSubjects,
    add,
    remove,
    replace,
  })
}
