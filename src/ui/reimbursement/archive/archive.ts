/** The batches of a month and their fully reimbursed invoices, as the filters choose them. */

import { reactive } from 'vue'
import { formatLocalDate } from '../../../shared/dates.ts'
import type { BatchSummary } from '../../../shared/reimbursement/batches.ts'
import { openEnvelope } from '../../../shared/reimbursement/envelope.ts'
import type { StoredRow } from '../../../shared/reimbursement/tables.ts'
import { api } from '../../bridge.ts'
import { callInBackground, latestOnly } from '../../kit/index.ts'
import { reasonOf } from '../failures.ts'

export function useArchive() {
  const reads = latestOnly()
  const archive = reactive({
    /** Empty for all months. */
    month: currentMonth(),
    keyword: '',
    /** Empty for all batches. */
    batchNo: '',
    batches: [] as BatchSummary[],
    /** Nothing until they have been read. */
    invoices: undefined as StoredRow[] | undefined,
    /** What has been chosen and is not here yet: until then the former choice is on view. */
    awaited: 'month' as 'month' | 'invoices' | undefined,
    failure: '',
    load,
    search() {
      archive.awaited ??= 'invoices'
      return load()
    },
    select(batchNo: string) {
      archive.batchNo = batchNo
      return archive.search()
    },
    showMonth() {
      archive.awaited = 'month'
      return load()
    },
    reset() {
      archive.month = currentMonth()
      archive.keyword = ''
      return archive.showMonth()
    },
  })

  /** Another month shows its first batch, also where a later read has overtaken the one for it. */
  async function load(): Promise<void> {
    const isLatest = reads.begin()
    const yearMonth = archive.month || undefined
    try {
      const { listBatches, listArchived } = api.reimbursement
      const batches = openEnvelope(await callInBackground(listBatches, yearMonth)).data
      const wanted = archive.awaited === 'month' ? batches[0]?.batch_no : archive.batchNo
      const batchNo = batches.find(({ batch_no }) => batch_no === wanted)?.batch_no
      const filter = { yearMonth, batchNo, keyword: archive.keyword.trim() || undefined }
      const invoices = openEnvelope(await callInBackground(listArchived, filter)).data
      if (!isLatest()) return
      const shown = { batches, batchNo: batchNo ?? '', invoices }
      Object.assign(archive, shown, { awaited: undefined, failure: '' })
    } catch (error) {
      if (isLatest()) archive.failure = reasonOf(error)
    }
  }

  return archive
}

function currentMonth() {
  return formatLocalDate(new Date()).slice(0, 7)
}
