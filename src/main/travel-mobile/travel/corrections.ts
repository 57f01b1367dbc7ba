/** What the office does to a registration it holds. The service hears of none of it. */

import { normalizeTravelEdit, type TravelEdit } from '../../../shared/travel-mobile/edit.ts'
import type {
  TravelRegistration,
  VoidedTravelRegistration,
} from '../../../shared/travel-mobile/registration.ts'
import { now } from '../../app/clock.ts'
import { type Connection, updateRow } from '../../app/database/index.ts'
import { findActiveReimbursementSource } from '../../reimbursement/index.ts'
import { findMasterCopy, type MasterCopy, registrationOf } from './master-copy.ts'
import { backfillTravelRegistrationsFromCache } from './receiving.ts'

export function saveTravelApplicationEdit(
  db: Connection,
  serverId: number,
  edit: TravelEdit,
): TravelRegistration {
  const copy = assertTravelRegistrationEditable(db, serverId)
  // The edit is normalized against the registration as it stands, earlier correction included, and
  // then replaces that correction whole. The received version in registration_json is not touched.
  const content = normalizeTravelEdit(edit, registrationOf(copy))
  return registrationOf(change(db, copy, { edited_json: JSON.stringify(content) }))
}

export function revertTravelRegistrationEdit(db: Connection, serverId: number) {
  const copy = assertTravelRegistrationEditable(db, serverId)
  // Without a correction nothing is written, so edited_at keeps its time.
  if (copy.edited_json !== null) change(db, copy, { edited_json: null })
}

/** For good; but everything stays in the row, for later review. */
export function voidTravelApplication(db: Connection, serverId: number): VoidedTravelRegistration {
  const copy = assertTravelRegistrationEditable(db, serverId)
  const { id, application_no, applicant_name, unit_name, total_amount } = registrationOf(copy)
  const time = now().toISOString()
  // One time serves both columns and the answer; the edited_at given here overrides the one that
  // change sets by default.
  change(db, copy, { voided_at: time, edited_at: time })
  return { id, application_no, applicant_name, unit_name, total_amount, deleted_at: time }
}

function assertTravelRegistrationEditable(db: Connection, serverId: number): MasterCopy {
  // Checked first, because a registration in an active batch must keep the content it is being
  // paid by.
  const line = findActiveReimbursementSource(db, 'travel', serverId)
  if (line)
    throw new Error(
      `该差旅登记已进入报账批次 ${line.batchNo}，请先在「已报发票」撤销该批次，再修改或作废登记`,
    )
  // Must come before the lookup: a registration that only the cache holds, or a row without its
  // original, is completed here and would otherwise be refused below.
  backfillTravelRegistrationsFromCache(db)
  const copy = findMasterCopy(db, serverId)
  if (!copy?.registration_json) throw new Error('本机没有这条差旅登记，请先刷新列表接收登记')
  if (copy.voided_at) throw new Error('该差旅登记已作废，不能修改或报账')
  return copy
}

function change(db: Connection, copy: MasterCopy, values: Partial<MasterCopy>): MasterCopy {
  const changes = { edited_at: now().toISOString(), ...values }
  updateRow(db, 'travel_application_edit', copy.id, changes)
  // The merged copy spares a second read, and registrationOf can be applied to it at once.
  return { ...copy, ...changes }
}
