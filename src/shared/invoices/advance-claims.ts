/** A colleague's scan says that he has paid a bill in advance, while its invoice names another payee. */

import { isSameName } from '../identity.ts'
import { type TableRow, textOf } from '../reimbursement/tables.ts'
import type { StoredValues } from '../sync/changes.ts'
import { toTrimmedText } from '../text.ts'
import { BANK_CHECK_TAG } from './bank-defaults.ts'

const claimOf = (claimant: string, payee: string) =>
  `"${claimant}"扫码登记这张发票由本人垫付，当前收款人是"${payee}"，请核对应付给谁`
/** With the tag nobody has decided yet whom to pay; a saved form and a push take it away. */
const CLAIM = new RegExp(`(\\${BANK_CHECK_TAG} )?(${claimOf('([^"\\n]+)', '[^"\\n]*')})`, 'g')

/** For the invoice's notes; nothing when it needs none, or has had it. */
export function advanceClaimOf(claimant: string, invoice: TableRow): string | undefined {
  if (isSameName(claimant, invoice.payee_name)) return undefined
  const claim = claimOf(claimant, toTrimmedText(invoice.payee_name))
  return textOf(invoice.notes).includes(claim) ? undefined : `${BANK_CHECK_TAG} ${claim}`
}

/**
 * Who may be due the money that a batch pays to `payee`: whoever claims it undecided, or has become
 * the invoice's payee since.
 */
export function claimantsPassedOver(payee: string, invoice: TableRow): string[] {
  return readClaims(invoice)
    .filter(({ isOpen, claimant }) => isOpen || isSameName(claimant, invoice.payee_name))
    .flatMap(({ claimant }) => (isSameName(claimant, payee) ? [] : claimant))
}

export function withClaimsSettled(notes: string): string {
  return notes.replace(CLAIM, '$2')
}

/** The notes of the kept version with the undecided claims of the other one. */
export function joinAdvanceClaims(kept: TableRow, other: TableRow): StoredValues {
  // A deleted invoice pays nobody.
  if (kept.notes === undefined) return {}
  const claims = readClaims(other).flatMap(
    ({ isOpen, claimant }) => (isOpen && advanceClaimOf(claimant, kept)) || [],
  )
  return claims.length ? { notes: [...claims, textOf(kept.notes)].filter(Boolean).join('\n') } : {}
}

function readClaims({ notes }: TableRow) {
  return [...textOf(notes).matchAll(CLAIM)].map(([, tag, , claimant]) => ({
    isOpen: Boolean(tag),
    claimant,
  }))
}
