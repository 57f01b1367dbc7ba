/*
 * Looks up stored invoices that resemble the one being typed, and keeps the result only while it
 * fits. Each check first clears the old hint and begins a new turn, so that an answer to an
 * earlier check is dropped.
 */
import { reactive, shallowRef } from 'vue'
import type { SoftDuplicateQuery } from '../../../shared/invoices/intake.ts'
import { type DuplicateHint, duplicateHintOf } from '../../../shared/invoices/soft-duplicates.ts'
import { latestOnly } from '../../kit/index.ts'
import { findSoftDuplicates } from '../requests.ts'

/** The hint beside an invoice that is being typed; `currentQuery` reads its present values. */
export function useDuplicateHint(currentQuery: () => SoftDuplicateQuery) {
  const hint = shallowRef<DuplicateHint>()
  const checks = latestOnly()

  function clear() {
    hint.value = undefined
    return checks.begin()
  }

  async function check() {
    const isLatest = clear()
    const query = currentQuery()
    if (!query.payeeName || !query.invoiceDate || !query.payAmount) return
    const matches = await findSoftDuplicates(query)
    // The fields may have changed during the lookup without another check, so they are read again.
    const isUnchanged = JSON.stringify(currentQuery()) === JSON.stringify(query)
    if (isLatest() && isUnchanged) hint.value = duplicateHintOf(matches)
  }

  return reactive({ hint, check, clear })
}
