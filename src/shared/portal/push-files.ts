/** A run's voucher and insurance files as the portal page gets them. */

import { normalizeAccount } from '../identity.ts'
import { type PortalPayRecord, procurementCodeOf } from '../reimbursement/portal-records.ts'
import { toTrimmedText } from '../text.ts'

type FileReadResult<Content> = ({ ok: true } & Content) | { ok: false; reason: string }

export type VoucherFileReadResult = FileReadResult<{
  base64: string
  fileName: string
  size: number
}>
export type InsuranceFileReadResult = FileReadResult<{ records: PortalPayRecord[] }>

/** The rows of the insurance import, from its header and from column A on. */
export function insuranceRecordsOf(rows: readonly unknown[][]): PortalPayRecord[] {
  return rows
    .slice(1)
    .map((row) => row.map(toTrimmedText))
    .filter((cells) => cells.some(Boolean))
    .map((cells) => {
      const cell = (column: number) => cells[column] ?? ''
      return {
        agency_code: cell(0),
        agency_code_name: cell(1),
        dep_bgt_eco_code: cell(2),
        dep_bgt_eco_code_name: cell(3),
        use_des: cell(4),
        pay_sum_amt: cell(5) || '0',
        payee_acct_name: cell(6),
        payee_acct_bank_name: cell(7),
        payee_acct_no: normalizeAccount(cell(8)),
        operate_user: cell(9),
        audit_user: cell(10),
        hold1: cell(11),
        is_gov_pur_pay: procurementCodeOf(cell(12)),
      }
    })
}
