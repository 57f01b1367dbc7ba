/*
 * Compares a line of a batch with the registration as the unit holds it now, and reads the day it
 * was registered. Both functions look up the master copy on each call and go through
 * registrationOf, so corrections and voids count. Neither writes anything; they are handed over
 * together as journeyChecks.
 */
import { normalizeNameKey } from '../../../shared/identity.ts'
import { sameCents } from '../../../shared/money.ts'
import { twoDecimalAmountText } from '../../../shared/reimbursement/amount-texts.ts'
import type { LedgerLine } from '../../../shared/reimbursement/batches.ts'
import { textOf } from '../../../shared/reimbursement/tables.ts'
import { splitPayeeAndCompanions } from '../../../shared/travel-mobile/batch.ts'
import { toFiniteNumber } from '../../../shared/travel-mobile/edit.ts'
import { travelNumberOf } from '../../../shared/travel-mobile/registration.ts'
import type { Connection } from '../../app/database/index.ts'
import { findMasterCopy, registrationOf } from './master-copy.ts'

export const journeyChecks = { describeChange, registrationDayOf }

/** While one PC puts a journey into a batch, the other may void or correct it. */
function describeChange(
  db: Connection,
  { sourceType, sourceId, payeeName, amount }: LedgerLine,
): string | undefined {
  // A line from another source, or a journey with no copy here, gives the same undefined as an
  // unchanged one.
  const copy = sourceType === 'travel' ? findMasterCopy(db, sourceId) : undefined
  if (!copy) return undefined
  const journey = registrationOf(copy)
  const total = toFiniteNumber(journey.total_amount)
  const traveller = splitPayeeAndCompanions(journey.applicant_name).payeeName
  const name = `“${payeeName}”的差旅登记 ${travelNumberOf(journey)} `
  if (journey.status === 'voided') return `${name}已作废，不应再付款，请撤销该批。`
  // Each check yields false or a text. A line of 100.00 whose registration now says 120.00 leaves
  // one text if the payee is the same, and two joined by a comma if not.
  const changes = [
    !sameCents(total, amount) &&
      `金额已改为 ${twoDecimalAmountText(total)}，本批是 ${twoDecimalAmountText(amount)}`,
    normalizeNameKey(traveller) !== normalizeNameKey(payeeName) && `收款人已改为“${traveller}”`,
  ].filter(Boolean)
  if (!changes.length) return undefined
  return `${name}${changes.join('，')}。请撤销该批，按现在的登记重新报账。`
}

function registrationDayOf(db: Connection, { sourceId }: LedgerLine): string {
  const copy = findMasterCopy(db, sourceId)
  return copy ? textOf(registrationOf(copy).created_at).slice(0, 10) : ''
}
