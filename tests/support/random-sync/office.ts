/** What the users of either PC do all day, always to the same few people, accounts and invoices. */

import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { formatLocalDate } from '../../../src/shared/dates.ts'
import type { BatchSummary } from '../../../src/shared/reimbursement/batches.ts'
import { lastInstallmentOf } from '../../../src/shared/reimbursement/ledger.ts'
import type { TableRow } from '../../../src/shared/reimbursement/tables.ts'
import type { TestCore } from '../core.ts'
import { salaryExportBytes } from '../history.ts'
import { askReimbursement, reimburse, sampleInvoice } from '../invoices.ts'
import { closeMonth, generateMonth, listRuns, prepareMonth } from '../month.ts'
import { inventSchool } from '../school.ts'
import { writeSourceFiles } from '../source-files.ts'
import { eventually } from '../waiting.ts'
import { workbookBytes } from '../workbooks.ts'
import type { Dice } from './dice.ts'
import { giveBackPay, giveMoreBackPay } from './months.ts'

/** `mark` is a number that no other step uses. A deed that the program refuses just fails. */
export type Deed = (pc: TestCore, dice: Dice, mark: number) => Promise<unknown>

const SALARIES = 'salary-active'
const REPOSITORIES = { bank_account: 'bankAccount', invoice: 'invoice' }
/**
 * Of these six people the indexes 0, 3, 4 and 5 are in service, and the slice keeps the first
 * three. Index 0 also stands in the sample month, so adding this one can give a person a second
 * salary row.
 */
const NEWCOMERS = inventSchool(6).rows.在职工资.slice(0, 3)
/**
 * The first two belong to the furnished office. New and edited accounts draw from all four, so one
 * number can turn up in several rows and on both PCs.
 */
const ACCOUNTS = ['6200000000000901', '6200000000000902', '6200000000000903', '6200000000000904']

/**
 * The weights add up to 62. The table names deeds that are declared further down, which works at
 * load time because function declarations are hoisted; arrow functions in constants would not
 * exist yet. Closing generates the month first, so it closes the run just made.
 */
export const OFFICE_DEEDS: Record<string, [weight: number, deed: Deed]> = {
  'adds a person': [4, addPerson],
  'edits a person': [9, editPerson],
  'gives back pay': [5, giveMoreBackPay],
  'deletes a person': [2, (pc, dice) => deleteAny(pc, dice, '在职工资')],
  'restores from the recycle bin': [3, restoreDeleted],
  'adds an account': [
    4,
    (pc, dice, mark) => crud(pc, 'insert', 'bankAccount', account(dice, mark)),
  ],
  'edits an account': [8, editAccount],
  'deletes an account': [2, (pc, dice) => deleteAny(pc, dice, 'bank_account')],
  'adds an invoice': [4, (pc, dice) => crud(pc, 'insert', 'invoice', sampleInvoice(dice.below(4)))],
  'edits an invoice': [6, editInvoice],
  'deletes an invoice': [2, (pc, dice) => deleteAny(pc, dice, 'invoice')],
  'reimburses invoices': [5, reimburseAny],
  'reverts a batch': [2, async (pc, dice) => revertBatch(pc, await anyBatch(pc, dice))],
  'imports accounts': [1, importAccounts],
  'imports salaries': [1, importSalaries],
  'generates the month': [1, generate],
  'closes the month': [1, async (pc) => closeMonth(pc, (await generate(pc)).run.id)],
  'cancels the close': [2, cancelClose],
}

/** The sample month with its run, two accounts and two invoices. */
export async function furnishOffice(pc: TestCore) {
  // The rows of the retired are exchanged, while `people` still lists three. Of the indexes 0 to
  // 39 the retired are 1, 8, 15, 22, 29 and 36, hence six rows.
  const school = inventSchool()
  // Nobody edits most of them. The month is where most rows stand, and whoever is added has his own.
  school.rows.退休工资 = inventSchool(40).rows.退休工资
  const input = await prepareMonth(pc, { school })
  await giveBackPay(pc)
  await generateMonth(pc, input)
  for (const number of [0, 1]) {
    await crud(pc, 'insert', 'bankAccount', {
      payee_name: '收款人',
      payee_account: ACCOUNTS[number],
    })
    await crud(pc, 'insert', 'invoice', sampleInvoice(number))
  }
}

export async function anyBatch(pc: TestCore, dice: Dice): Promise<string> {
  const batches: BatchSummary[] = await askReimbursement(pc, 'reimbursement:listBatches')
  if (!batches.length) throw new Error('There is none')
  return dice.pick(batches).batch_no
}

export async function listInvoicesOf(pc: TestCore, batchNo: string) {
  // The batch is worked out from the installments of each invoice, so whole rows are loaded and
  // filtered here. An invoice without an installment has no batch and drops out.
  const invoices = await pc.sql('SELECT * FROM invoice ORDER BY id')
  return invoices.filter((it) => payingBatchOf(it) === batchNo)
}

/** No deed pays an invoice in several installments. */
export function payingBatchOf(invoice: TableRow): string | undefined {
  return lastInstallmentOf(invoice)?.batchNo
}

/** A paid invoice can't be deleted before its batch is reverted. */
export async function deleteRow(pc: TestCore, table: string, id: number) {
  const [invoice] =
    table === 'invoice' ? await pc.sql('SELECT * FROM invoice WHERE id = ?', id) : []
  const batchNo = invoice && payingBatchOf(invoice)
  // Reverting takes the whole batch, so deleting one invoice also undoes the payment of the others
  // in it.
  if (batchNo) await revertBatch(pc, batchNo)
  // A table other than 在职工资 needs an entry in REPOSITORIES, since the cast keeps the type check
  // from noticing a missing one.
  return table === '在职工资'
    ? pc.request('worksheet:delete-record', SALARIES, id)
    : crud(pc, 'delete', REPOSITORIES[table as keyof typeof REPOSITORIES], id)
}

function crud(pc: TestCore, action: string, ...values: unknown[]) {
  return askReimbursement(pc, `crud:${action}`, ...values)
}

async function anyId(pc: TestCore, dice: Dice, table: string): Promise<number> {
  // SQL promises no order by itself; with a fixed one, the same throw of the dice finds the same
  // row again.
  const row = dice.pick(await pc.sql(`SELECT id FROM "${table}" ORDER BY id`))
  if (!row) throw new Error('There is none')
  return row.id
}

async function deleteAny(pc: TestCore, dice: Dice, table: string) {
  return deleteRow(pc, table, await anyId(pc, dice, table))
}

async function addPerson(pc: TestCore, dice: Dice, mark: number) {
  // The period comes from 退休工资 because deletions may have emptied 在职工资. It is spread after the
  // newcomer and so replaces the 2025 and 3 that the invented row brings along.
  const [period] = await pc.sql('SELECT 业务年度, 月份 FROM 退休工资')
  const person = { ...dice.pick(NEWCOMERS), ...period, 备注: `第 ${mark} 步` }
  return pc.request('worksheet:create-record', SALARIES, person)
}

async function editPerson(pc: TestCore, dice: Dice, mark: number) {
  const id = await anyId(pc, dice, '在职工资')
  // Two of the three entries are an amount that no other step writes; the third is 0, which both
  // PCs can reach independently.
  return pc.request('worksheet:update-record', SALARIES, id, { 交通费: dice.pick([mark, mark, 0]) })
}

async function restoreDeleted(pc: TestCore, dice: Dice) {
  const batches: { id: number }[] = await pc.request('recycle-bin:list-batches', 3)
  const { restoredRows } = await pc.request('recycle-bin:restore-batch', dice.pick(batches)?.id)
  if (!restoredRows) throw new Error('Nothing came back')
}

function account(dice: Dice, mark: number) {
  return {
    payee_name: `收款人${mark}`,
    payee_bank: '澄阜农商银行',
    payee_account: dice.pick(ACCOUNTS),
  }
}

/** Now and then to the same text as the other PC, or to another number. */
async function editAccount(pc: TestCore, dice: Dice, mark: number) {
  const { payee_name, payee_account } = account(dice, mark)
  const patch = dice.pick([
    { payee_name },
    { payee_name },
    { payee_name: '同名' },
    { payee_account },
  ])
  return crud(pc, 'update', 'bankAccount', await anyId(pc, dice, 'bank_account'), patch)
}

async function editInvoice(pc: TestCore, dice: Dice, mark: number) {
  return crud(pc, 'update', 'invoice', await anyId(pc, dice, 'invoice'), {
    remark: `第 ${mark} 步`,
  })
}

/** Each step on a day of its own, so that no two batches get one number. */
async function reimburseAny(pc: TestCore, dice: Dice, mark: number) {
  const open = await pc.sql(`SELECT id FROM invoice WHERE status = '待报销' ORDER BY id`)
  // The filter ignores the id and throws the dice once for each open invoice, so each is in or out
  // by chance, and the list can end up empty.
  const ids = open.map(({ id }) => id).filter(() => dice.below(2))
  // Month 3 is April, and days past its end roll on into the following months: mark 31 is 1 May
  // and mark 45 is 15 May 2025.
  return reimburse(pc, ids, formatLocalDate(new Date(2025, 3, mark)))
}

function revertBatch(pc: TestCore, batchNo: string) {
  return askReimbursement(pc, 'reimbursement:revertBatch', batchNo, 'ok')
}

async function importAccounts(pc: TestCore, dice: Dice, mark: number) {
  const row = account(dice, mark)
  const filePath = join(pc.instance.dataOutputRoot, `账号${mark}.xlsx`)
  // Headings and values come from one object in one order, so each value stands under its own
  // column name, and the mapping can lead each name to itself.
  writeFileSync(filePath, workbookBytes({ 账号: [Object.keys(row), Object.values(row)] }))
  return askReimbursement(pc, 'import:execute', {
    filePath,
    tableName: 'bank_account',
    mapping: Object.fromEntries(Object.keys(row).map((column) => [column, column])),
    duplicateStrategy: 'overwrite',
  })
}

async function importSalaries(pc: TestCore, _dice: Dice, mark: number) {
  const school = inventSchool(4)
  for (const row of school.rows.在职工资) row.备注 = `第 ${mark} 步`
  const name = `在职工资${mark}.xlsx`
  const { importFolder } = pc.instance
  writeFileSync(join(importFolder, name), salaryExportBytes(school, '在职工资'))
  await eventually(() => !existsSync(join(importFolder, name)))
  // That the file has left the folder does not yet prove an import; its arrival in 已导入 does.
  if (!existsSync(join(importFolder, '已导入', name))) throw new Error('It was not imported')
}

/** The declaration and the tax file name whoever this PC pays just now. */
async function generate(pc: TestCore) {
  const school = inventSchool(6)
  const paid = (await pc.sql('SELECT 证件号码 FROM 在职工资')).map((row) => row.证件号码)
  // Retired people and survivors stay in any case. Someone in service stays while a salary row has
  // the same identity number.
  school.people = school.people.filter((it) => it.table !== '在职工资' || paid.includes(it.idCard))
  const { salaryWorkbookPath, ...files } = writeSourceFiles(pc.instance.importFolder, school)
  return generateMonth(pc, { ...school.period, dataSourceMode: 'integrated', ...files })
}

async function cancelClose(pc: TestCore) {
  const closed = (await listRuns(pc)).find(({ archivedAt }) => archivedAt)
  return pc.request('monthly-payroll:cancel-month-close', closed?.id)
}
