/*
 * Checks that account numbers lose their blanks both when they are entered and when stored ones
 * are passed on. The first test sends one account through five ways of entry and reads it back.
 * The second puts blanks straight into the database, then looks at the generated report and the
 * records for the portal. Both use one core with a month prepared up front.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { startTestCore } from './support/core.ts'
import { askReimbursement, reimburseInvoices, sampleInvoice } from './support/invoices.ts'
import { generateMonth, prepareMonth, SAMPLE_DAY } from './support/month.ts'
import { selectColumn } from './support/queries.ts'
import { inventSchoolHiredStaff, saveLedger, withSchoolHiredStaff } from './support/school-hired.ts'

const core = await startTestCore({ now: SAMPLE_DAY })
after(() => core.stop())
const month = await prepareMonth(core, { school: withSchoolHiredStaff() })

/**
 * Has a leading and an inner blank, full-width digits and a zero-width space at the end. The
 * hyphen and the letter stay as they are.
 */
const PRINTED = ' 6222 ０２１２-00a1\u200b'
const PLAIN = '62220212-00a1'

const insert = (repo: string, row: object) => askReimbursement(core, 'crud:insert', repo, row)
const storedUnit = async () => JSON.parse((await unitSettings())[0])
const unitSettings = () => selectColumn(core, `SELECT value FROM app_settings WHERE key = 'unit'`)

test('an account is stored without its blanks, whichever form it was typed in', async () => {
  const unit = { ...(await storedUnit()), housingPayeeAccount: PRINTED }
  assert.equal((await core.request('unit-settings:set', unit)).housingPayeeAccount, PLAIN)

  await core.request('worksheet:create-record', 'school-directory', { 协议号: PRINTED })
  await insert('bankAccount', { payee_name: '张三', payee_account: PRINTED })
  await insert('invoice', sampleInvoice(1, { payee_account: PRINTED }))
  const [hired] = inventSchoolHiredStaff(1)
  await saveLedger(core, '2024-06', [{ ...hired, bankAccount: PRINTED }])
  const columns = {
    学校对照表: '协议号',
    bank_account: 'payee_account',
    invoice: 'payee_account',
    temporary_payroll_records: 'bank_account',
  }
  // Rows without an account are skipped; exactly one plain account must remain in each table.
  for (const [table, column] of Object.entries(columns))
    assert.deepEqual(
      await selectColumn(core, `SELECT ${column} FROM ${table} WHERE ${column} <> ''`),
      [PLAIN],
      table,
    )
})

test('accounts that were stored with blanks reach the portal without them', async () => {
  const unit = { ...(await storedUnit()), socialPayeeAccount: PRINTED }
  // Written by SQL, since the request would already remove the blanks.
  await core.sql(`UPDATE app_settings SET value = ? WHERE key = 'unit'`, JSON.stringify(unit))
  const { report } = await generateMonth(core, month)
  const insurance = report.sheets.find(({ name }) => name === '保险导入')
  const accounts = insurance?.rows.map((row) => row[8])
  // The set folds equal accounts into one, so a single deviating row fails the test, as does a
  // missing sheet.
  assert.deepEqual([...new Set(accounts)], [PLAIN])

  const { batchNo } = await reimburseInvoices(core, '2025-03-10', [{ payee_account: PLAIN }])
  // Puts the blanks back into the finished batch, as if it had been stored that way.
  await core.sql(
    'UPDATE reimbursement_batch SET report_json = replace(report_json, ?, ?)',
    ...[PLAIN, PRINTED],
  )
  const push = await askReimbursement(core, 'reimbursement:prepareBatchImportPush', batchNo)
  assert.equal(push.records[0].payee_acct_no, PLAIN)
})
