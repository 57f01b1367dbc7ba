/*
 * Stores register lines as invoices in one pass. Both dictionaries are loaded once and turned into
 * lookups by name, each line is merged over the defaults found for it and inserted, and the whole
 * batch is marked at the end by its shared creation time.
 */
import { formatLocalDateTime } from '../../../shared/dates.ts'
import { normalizeNameKey } from '../../../shared/identity.ts'
import { withoutEmptyMembers } from '../../../shared/invoices/parse.ts'
import type { StoredRow, TableRow } from '../../../shared/reimbursement/tables.ts'
import { now } from '../../app/clock.ts'
import type { Connection } from '../../app/database/index.ts'
import { listNamesakes } from '../../personnel/index.ts'
import { markStoredTogether, repos } from '../../reimbursement/index.ts'

/** Fills each line's gaps from the dictionaries. A suspected duplicate is marked, never left out. */
export function insertRegisterLines(db: Connection, lines: TableRow[]) {
  // Among names with the same key, the row with the lowest id wins.
  const subjectOf = byName(db.all('SELECT * FROM account_subject ORDER BY id'), 'name')
  const accounts = db.all<StoredRow>('SELECT * FROM bank_account ORDER BY id')
  const accountOf = byName(accounts, 'payee_name')
  const namesakes = new Set(listNamesakes(db))
  // Taken once, because the closing call finds the batch by this exact value.
  const created_at = formatLocalDateTime(now())
  for (const line of lines) {
    const subject = subjectOf(line.reimbursement_subject)
    // A name shared by namesakes gets no account, as it can't tell whose to use. Otherwise an
    // exact spelling beats one that only matches by key.
    const account = namesakes.has(normalizeNameKey(line.payee_name))
      ? undefined
      : (accounts.find(({ payee_name }) => payee_name === line.payee_name) ??
        accountOf(line.payee_name))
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
    // The line is spread last, so what the register says overrides the dictionaries.
    repos.invoice.insert(db, { ...defaults, ...line })
  }
  markStoredTogether(db, created_at)
}

/** Finds the first row of a name, whatever blanks either has, and whatever width its brackets. */
function byName(rows: StoredRow[], column: string) {
  const groups = Map.groupBy(rows, (row) => normalizeNameKey(row[column]))
  return (name: unknown): StoredRow | undefined => groups.get(normalizeNameKey(name))?.[0]
}
