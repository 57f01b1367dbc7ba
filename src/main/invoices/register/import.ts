import { formatLocalDateTime } from '../../../shared/dates.ts'
import { normalizeNameKey } from '../../../shared/identity.ts'
import { withoutEmptyMembers } from '../../../shared/invoices/parse.ts'
import { distinct } from '../../../shared/lists.ts'
import type { StoredRow, TableRow } from '../../../shared/reimbursement/tables.ts'
import { now } from '../../app/clock.ts'
import type { Connection } from '../../app/database/index.ts'
import { findUsualAccount, repos } from '../../reimbursement/index.ts'

/** Fills each line's gaps from the dictionaries. A suspected duplicate is marked, never left out. */
export function insertRegisterLines(db: Connection, lines: TableRow[]) {
  const subjects = Map.groupBy(
    db.all<StoredRow>('SELECT * FROM account_subject ORDER BY id'),
    ({ name }) => normalizeNameKey(name),
  )
  const payees = distinct(lines.map(({ payee_name }) => payee_name))
  const accounts = new Map(payees.map((payee) => [payee, findUsualAccount(db, payee)]))
  const created_at = formatLocalDateTime(now())
  for (const line of lines) {
    const subject = subjects.get(normalizeNameKey(line.reimbursement_subject))?.[0]
    const account = accounts.get(line.payee_name)
    const defaults = withoutEmptyMembers({
      subject_id: subject?.id,
      budget_project: subject?.budget_project,
      gov_eco_class: subject?.gov_eco_class,
      dept_eco_class: subject?.dept_eco_class,
      indicator_source: subject?.indicator_source,
      summary: subject?.default_summary,
      payee_account: account?.payee_account,
      payee_bank: account?.payee_bank,
      created_at,
    })
    repos.invoice.insert(db, { ...defaults, ...line })
  }
}
