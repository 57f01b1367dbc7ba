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
    failure: '',
    load,
    select: (batchNo: string) => load(() => batchNo),
    showMonth: () => load(([first]) => first?.batch_no),
    reset() {
      archive.month = currentMonth()
      archive.keyword = ''
      return archive.showMonth()
    },
  })

  /** Batches, selection and invoices change together, so they always belong to one another. */
  async function load(choose?: (batches: BatchSummary[]) => string | undefined): Promise<void> {
    const isLatest = reads.begin()
    const yearMonth = archive.month || undefined
    try {
      const { listBatches, listArchived } = api.reimbursement
      const batches = openEnvelope(await callInBackground(listBatches, yearMonth)).data
      const wanted = choose ? choose(batches) : archive.batchNo
      const batchNo = batches.find(({ batch_no }) => batch_no === wanted)?.batch_no
      const filter = { yearMonth, batchNo, keyword: archive.keyword.trim() || undefined }
      const invoices = openEnvelope(await callInBackground(listArchived, filter)).data
      if (isLatest())
        Object.assign(archive, { batches, batchNo: batchNo ?? '', invoices, failure: '' })
    } catch (error) {
      if (isLatest()) archive.failure = reasonOf(error)
    }
  }

  return archive
}

function currentMonth() {
  return formatLocalDate(new Date()).slice(0, 7)
}
