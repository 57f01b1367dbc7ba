/** What an installation has gathered in the ten years before the sample month. */

import {
  type Connection,
  closeDatabase,
  useSchemaSteps,
} from '../../src/main/app/database/index.ts'
import { useShell } from '../../src/main/app/environment.ts'
import { repos } from '../../src/main/reimbursement/index.ts'
import { SCHEMA_STEPS } from '../../src/main/start/schema-steps.ts'
import type { TestCore } from './core.ts'
import { sampleInvoice } from './invoices.ts'
import { createScriptedShell } from './scripted-shell.ts'

export const TEN_YEARS = Array.from({ length: 120 }, (_, index) => ({
  year: 2015 + Math.floor(index / 12),
  month: (index % 12) + 1,
}))
export const INVOICE_COUNT = 20_000
export const INVOICES_A_BATCH = 20
const INVOICES_A_YEAR = INVOICE_COUNT / 10

/** All of them are reimbursed. */
export function storeTenYearsOfInvoices(db: Connection) {
  for (let number = 0; number < INVOICE_COUNT; number++) {
    const date = `${2015 + Math.floor(number / INVOICES_A_YEAR)}-03-14`
    const sequence = Math.floor((number % INVOICES_A_YEAR) / INVOICES_A_BATCH) + 1
    const batchNo = date.replaceAll('-', '') + String(sequence).padStart(3, '0')
    const reimbursed = { status: '已报销', reimbursement_date: date, batch_no: batchNo }
    // Invoices of one day and amount are compared with each other: these are all of one day.
    const amount = 100 + (number % INVOICES_A_YEAR)
    const own = { payee_name: `收款人${number}`, total_amount: amount, pay_amount: amount }
    repos.invoice.insert(db, sampleInvoice(number, { ...reimbursed, ...own }))
    db.run('INSERT INTO reimbursement_batch (batch_no) VALUES (?) ON CONFLICT DO NOTHING', [
      batchNo,
    ])
  }
}

/** Each month gets a closed run like the only one that the core has. */
export async function copyRunIntoTenYears(core: TestCore) {
  await core.sql(`
    INSERT INTO monthly_payroll_runs (year, month, unit_full_name, report_snapshot, archived_at)
    WITH RECURSIVE number(n) AS (SELECT 0 UNION ALL SELECT n + 1 FROM number WHERE n < 119)
    SELECT 2015 + n / 12, n % 12 + 1, unit_full_name, json_set(report_snapshot, '$.message', n),
      date('2015-01-28', n || ' months')
    FROM number, monthly_payroll_runs`)
}

/** Opens the database of a stopped core in this process. */
export async function withDatabaseOf<Result>({ root }: TestCore, work: () => Promise<Result>) {
  useShell(createScriptedShell({ root }))
  useSchemaSteps(SCHEMA_STEPS)
  return work().finally(closeDatabase)
}
