/*
 * Runs two live cores, p and q, that exchange change packages through one shared folder, and
 * checks what each of them applies, refuses, warns of and asks its user to decide. A typical test
 * edits a record on one or both PCs, syncs them in a chosen order, and then resolves what is left
 * by a choice or a deletion. The cores, their databases and the folder last for the whole run, so
 * later tests build on accounts, invoices and salaries that earlier ones left, and the order of
 * the tests matters. The hook after each test brings both PCs in step again, which is also the
 * real check of the tests that end on a bare edit or decision.
 */
import assert from 'node:assert/strict'
import { existsSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { after, afterEach, test } from 'node:test'
import { startTestCore, type TestCore } from '../../../tests/support/core.ts'
import {
  askReimbursement,
  reimburse as confirmAsBatch,
  listPushDoubts,
  reimburseInvoices,
  sampleInvoice,
} from '../../../tests/support/invoices.ts'
import {
  closeMonth,
  generateMonth,
  listRuns,
  prepareMonth,
  preprocessMonth,
} from '../../../tests/support/month.ts'
import { selectColumn } from '../../../tests/support/queries.ts'
import { inventSchool } from '../../../tests/support/school.ts'
import { writeSourceFiles } from '../../../tests/support/source-files.ts'
import {
  assertInStep,
  decideAll,
  listConflicts,
  PAYDAY_PC,
  packagesIn,
  pairPcs,
  repackage,
  sync,
  syncStatus,
  syncUntilStill,
} from '../../../tests/support/two-pcs.ts'
import { advanceClaimOf } from '../../shared/invoices/advance-claims.ts'
import type { MonthlyPayrollInput } from '../../shared/payroll/month/input.ts'
import type { BatchSummary } from '../../shared/reimbursement/batches.ts'
import { historyMonthSyncUid } from './history/states.ts'

const [p, q] = await Promise.all([1, 2].map(() => startTestCore(PAYDAY_PC)))
await prepareMonth(p)
await q.login()
const folder = await pairPcs(p, q)
after(() => Promise.all([p.stop(), q.stop()]))
// A test can stop right after its last edit, because the exchange and the comparison happen here.
// It also gives the next test two PCs that agree.
afterEach(() => assertInStep(p, q))

const said = async (pc: TestCore) => (await sync(pc)).message
/**
 * Returns the id of the new row on that PC, which the collision tests need to delete it again. The
 * account number is the business key, so adding the same one on both PCs makes a collision, not a
 * conflict.
 */
const addAccount = (pc: TestCore, payee_account: string, payee_name = '原') =>
  askReimbursement(pc, 'crud:insert', 'bankAccount', { payee_account, payee_name })
/**
 * Writes past the request handlers, straight to the table; the sync has to notice such an edit as
 * well. An account that is not there is no error, the update just matches no row.
 */
const rename = (pc: TestCore, account: string, name: string) =>
  pc.sql('UPDATE bank_account SET payee_name = ? WHERE payee_account = ?', name, account)
/**
 * The query gives a list, and turning it into a string yields the name for one row and '' for
 * none. A test can therefore compare with '' to show that a record has not arrived.
 */
const nameOf = async (pc: TestCore, account: string) =>
  String(
    await selectColumn(pc, 'SELECT payee_name FROM bank_account WHERE payee_account = ?', account),
  )

/**
 * Wraps and flattens the argument, so that 5 and [5, 6] both end up as a plain list of ids.
 */
const reimburse = async (pc: TestCore, ids: number | number[], date: string) =>
  (await confirmAsBatch(pc, [ids].flat(), date)).batchNo

/**
 * Changes the first row of the salary sheet only. The id is looked up on the PC at hand, so
 * callers need not know it.
 */
async function setFare(pc: TestCore, 交通费: number) {
  const [id] = await selectColumn(pc, 'SELECT id FROM 在职工资')
  await pc.request('worksheet:update-record', 'salary-active', id, { 交通费 })
}

const generate = (pc: TestCore) => generateMonth(pc, monthInput(pc))

/**
 * Writes the source files anew into the PC's own import folder at each call. The salary workbook
 * is left out of the input, so that the month takes its salaries from the sheet that setFare
 * edits.
 */
function monthInput(pc: TestCore): MonthlyPayrollInput {
  const school = inventSchool()
  const { salaryWorkbookPath, ...files } = writeSourceFiles(pc.instance.importFolder, school)
  return { ...school.period, dataSourceMode: 'integrated', ...files }
}

/** An account that both PCs hold, and that each has renamed after itself since. */
async function contest(account: string) {
  await addAccount(p, account)
  // Without this exchange q would not hold the account yet, and its rename below would silently
  // change nothing.
  await assertInStep(p, q)
  await rename(p, account, 'P')
  await rename(q, account, 'Q')
}

/** Each PC sends before it gets the other one's package. */
async function crossPackages() {
  await sync(p)
  // Takes the first package found, so the folder must hold no other one when this is called.
  const [file] = packagesIn(folder)
  const bytes = readFileSync(file)
  // While p's package exists only in memory, q sends without having seen it. Then p reads q's
  // package, and only after that does q find p's bytes, put back under another name. With contest
  // before it, p ends up with local P against incoming Q, and q with the reverse.
  rmSync(file)
  await sync(q)
  await sync(p)
  writeFileSync(join(folder, '数据包-20250101-000000.zip'), bytes)
  await sync(q)
}

test('a new account travels, and a run with nothing to tell writes no file', async () => {
  assert.equal(await said(q), '接收 0 条，发送 0 条')
  assert.deepEqual(packagesIn(folder), [])
  await addAccount(p, '1')
  assert.equal(await said(p), '接收 0 条，发送 1 条')
  assert.equal(await said(q), '接收 1 条，发送 0 条，清理 1 个包')
  assert.equal((await sync(p)).status.pendingChanges, 0)
  // Both calls start before either is awaited: a second sync on the same PC is turned away, not
  // queued. Promise.allSettled is needed to look at the rejection without failing the test.
  const [first, second] = await Promise.allSettled([sync(p), sync(p)])
  assert.deepEqual([first.status, second.status], ['fulfilled', 'rejected'])
})

test('a conflict keeps the local text, also when the next edit happens to fit its revision', async () => {
  await contest('2')
  await sync(p)
  assert.match(await said(q), /^接收 0 条，发送 0 条，冲突 1 条/)
  // P2 arrives while the conflict over Q and P is still open, and Q2 is written after that. Still
  // one conflict is expected, showing the latest text of each side: Q2 against P2.
  await rename(p, '2', 'P2')
  await sync(p)
  await sync(q)
  await rename(q, '2', 'Q2')
  const sides = (await listConflicts(q)).map((it) => [
    it.localValues.payee_name,
    it.incomingValues.payee_name,
  ])
  assert.deepEqual(sides, [['Q2', 'P2']])
  await decideAll(q, 'take-peer')
  assert.equal(await nameOf(q, '2'), 'P2')
})

test('keeping the local version does not overwrite what the other PC wrote since', async () => {
  await contest('3')
  await rename(q, '3', 'Q2')
  await sync(p)
  await sync(q)
  // P2 is written after P went out, so q decides with only P before it. When q's choice reaches p,
  // it must meet P2 as a new conflict and leave it in place.
  await rename(p, '3', 'P2')
  await decideAll(q, 'keep-local')
  await sync(q)
  assert.equal((await sync(p)).conflicts, 1)
  assert.equal(await nameOf(p, '3'), 'P2')
  await decideAll(p, 'take-peer')
})

test('two users who each take the other version hear of it', async () => {
  await contest('4')
  await crossPackages()
  // Each gives up its own text for the other's, so p now holds Q and q holds P: they have merely
  // swapped. The next exchange has to show this as a conflict again.
  for (const pc of [p, q]) await decideAll(pc, 'take-peer')
  await sync(p)
  assert.equal((await sync(q)).conflicts, 1)
  await decideAll(q, 'keep-local')
})

test('equal content is no conflict and ends one; a setting made on both PCs is one record', async () => {
  await contest('5')
  await crossPackages()
  // p now holds Q, the text that q has had all along. The conflict still open on q must end by
  // itself, since nobody decides it there.
  await decideAll(p, 'take-peer')
  for (const pc of [p, q])
    await pc.sql(
      `INSERT OR IGNORE INTO app_settings (key, value, updated_at) VALUES ('invoice_config.a', '1', '')`,
    )
})

test('what a lost package told of a record is not told again once both PCs agree on it', async () => {
  await addAccount(p, '55')
  await assertInStep(p, q)
  await rename(q, '55', '旧')
  await sync(q)
  // q has sent 旧 and counts on its arrival, but p will not see it.
  for (const file of packagesIn(folder)) rmSync(file)
  await rename(q, '55', '同')
  await rename(p, '55', '别')
  // p reaches 同 by way of 别, so both PCs have edits of their own and yet the same final text. No
  // choice is made below, so a conflict left open would be caught by the hook.
  await rename(p, '55', '同')
  await sync(p)
  await sync(q)
})

test('the same account on both PCs fails the whole package until one is deleted, on the PC that is told', async () => {
  await addAccount(p, '6')
  const own = new Map([
    [p, await addAccount(p, '7', 'P')],
    [q, await addAccount(q, '7', 'Q')],
  ])
  await sync(p)
  const { message, warnings } = await sync(q)
  assert.match(message, /失败包 1 个/)
  assert.match(warnings[0], /同一个业务键（payee_account=7）.*「银行账号」.*自动重试。$/)
  // Account 6 travelled in the same package as the colliding 7 and has no quarrel of its own. That
  // it is missing on q shows that a package is applied as a whole or not at all.
  assert.equal(await nameOf(q, '6'), '')
  const isTold = ([warning]: string[]) => /请删除本机/.test(warning)
  // Which PC must give way is not fixed here; the test follows the advice. What it demands is that
  // the two warnings fit together: if q is told to delete, p must not be, and the name that
  // remains is P.
  const loser = isTold(warnings) ? q : p
  assert.equal(isTold((await sync(p)).warnings), loser === p)
  await askReimbursement(loser, 'crud:delete', 'bankAccount', own.get(loser))
  await assertInStep(p, q)
  assert.equal(await nameOf(q, '7'), loser === q ? 'P' : 'Q')
})

test('a subject that both PCs have added is there once, where each does what it is told', async () => {
  const ids = new Map<TestCore, number>()
  for (const pc of [p, q])
    ids.set(pc, await askReimbursement(pc, 'crud:insert', 'accountSubject', { name: '绿化费' }))
  await sync(p)
  // q goes first so that p has something of q's to read, and its second turn lets it act on what p
  // has sent since. A deletion is made only on the PC whose own warning asks for it.
  for (const pc of [q, p, q])
    if (/请删除本机「记账科目」里绿化费/.test((await sync(pc)).warnings.join()))
      await askReimbursement(pc, 'crud:delete', 'accountSubject', ids.get(pc))
  await assertInStep(p, q)
  const names = await selectColumn(p, `SELECT name FROM account_subject WHERE name = '绿化费'`)
  assert.equal(names.length, 1)
})

test('of one invoice on two PCs both name the same one to keep: the reimbursed, else the first', async () => {
  const advice = async (pc: TestCore) => (await sync(pc)).warnings.join()
  const keepsOwn = (text: string) => /只保留本机上的/.test(text)
  const store = (pc: TestCore, number: number) =>
    askReimbursement(pc, 'crud:insert', 'invoice', sampleInvoice(number))
  const ids = new Map([
    [p, await store(p, 70)],
    [q, await store(q, 70)],
  ])
  await sync(p)
  // The awaits run from left to right, so q syncs before p; p can only give its advice once q's
  // package is there.
  const [atQ, atP] = [await advice(q), await advice(p)]
  // Exactly one PC may be told to keep its own. If both were, the collision would stay; if
  // neither, the invoice could be lost on both.
  assert.equal(keepsOwn(atP), !keepsOwn(atQ))
  const loser = keepsOwn(atP) ? q : p
  assert.match(loser === q ? atQ : atP, /请在本机的「发票登记」里删除/)
  await askReimbursement(loser, 'crud:delete', 'invoice', ids.get(loser))
  await assertInStep(p, q)
  assert.equal((await selectColumn(p, 'SELECT id FROM invoice')).length, 1)

  const { detailRows } = await reimburseInvoices(q, '2025-03-10', [{}])
  const id = await store(p, 71)
  // Gives p's unpaid invoice the number of the one that q has already reimbursed. Now the paid one
  // has to win, whichever was entered first.
  await p.sql('UPDATE invoice SET invoice_no = ? WHERE id = ?', detailRows[0].invoiceNo, id)
  await sync(q)
  assert.match(await advice(p), /只保留对方机器上的那一条（已报账）/)
  assert.match(await advice(q), /只保留本机上的那一条（已报账）/)
  await askReimbursement(p, 'crud:delete', 'invoice', id)
})

test('a change waits for the one that frees its key, and two records can swap theirs', async () => {
  const renumber = (from: string, to: string) =>
    p.sql('UPDATE bank_account SET payee_account = ? WHERE payee_account = ?', to, from)
  // On q the number 1 still belongs to the old record, so the new account 1 can go in only after
  // that one has become 8. The rename that follows makes the old record the one changed last, so
  // going by the time of the change would try the new account too early.
  await renumber('1', '8')
  await addAccount(p, '1')
  await rename(p, '8', '后改')
  // Number 9 is only a stepping stone on p. Seen from q, one record goes from 6 to 7 and the other
  // from 7 to 6, so neither can be written first without hitting the other.
  await renumber('6', '9')
  await renumber('7', '6')
  await renumber('9', '7')
})

test('a deletion that would take along a row the other PC has not seen is a conflict', async () => {
  const log = `INSERT INTO file_operation_logs (batch_id, action, file_path)
    SELECT id, 'move', 'a' FROM operation_batches WHERE kind = 'test'`
  await p.sql(`INSERT INTO operation_batches (kind) VALUES ('test')`)
  await assertInStep(p, q)
  await p.sql(`DELETE FROM operation_batches WHERE kind = 'test'`)
  // Finds the batch by its kind, as ids may differ between the PCs. It has to run before q hears
  // of the deletion, since with the batch gone the select would insert nothing.
  await q.sql(log)
  await sync(p)
  assert.equal((await sync(q)).conflicts, 1)
  await decideAll(q, 'take-peer')
})

test('no choice makes a paid invoice payable again, unless both PCs have paid it', async () => {
  // The counter is declared below but read only when add is called, so the invoices are numbered
  // 701, 702 and 703.
  const add = () => askReimbursement(p, 'crud:insert', 'invoice', sampleInvoice(700 + ++invoices))
  let invoices = 0
  // Row ids are local, so each PC is asked for its own. The newest invoice is the right one only
  // as long as nothing else has been added since the last exchange.
  const idOn = async (pc: TestCore) => (await selectColumn(pc, 'SELECT MAX(id) FROM invoice'))[0]
  const statusOn = (pc: TestCore) =>
    selectColumn(pc, 'SELECT status FROM invoice ORDER BY id DESC LIMIT 1')

  await add()
  await assertInStep(p, q)
  const batchNo = await reimburse(p, await idOn(p), '2025-03-08')
  const edit = (change: object) =>
    idOn(q).then((id) => askReimbursement(q, 'crud:update', 'invoice', id, change))
  // This makes a conflict with p's reimbursed invoice, yet an altered summary and an emptied bank
  // raise no doubt about the push. The changed account number below does, because it decides where
  // the money goes.
  await edit({ summary: '改过的摘要', payee_bank: '' })
  const hear = async () => {
    // p sends its batch, q answers with its own edit, and p's second turn reads it. Only then can
    // p name both account numbers.
    for (const pc of [p, q, p]) await sync(pc)
    return listPushDoubts(p, batchNo)
  }
  assert.deepEqual(await hear(), [])
  await edit({ payee_account: '6200000000000000099' })
  const [doubt] = await hear()
  assert.match(
    doubt,
    /：账号本机是 6200000000000000011，另一台电脑是 6200000000000000099。.*\n.*的发票 /,
  )
  // q's version of the invoice belongs to no batch, so keeping it would make a paid invoice
  // payable again. The refusal names the batch and the choice that is left.
  await assert.rejects(
    decideAll(q, 'keep-local'),
    new RegExp(`已在批次 ${batchNo} 中报销.*“采用对端”。本机改过的.*撤销该批`),
  )
  await decideAll(q, 'take-peer')
  await assertInStep(p, q)
  assert.deepEqual(await statusOn(q), ['已报销'])

  await add()
  await assertInStep(p, q)
  const paidOnP = await reimburse(p, await idOn(p), '2025-03-07')
  const paidOnQ = await reimburse(q, await idOn(q), '2025-03-06')
  const claim = advanceClaimOf('顾明山', { payee_name: '文具店' })
  // Marks the invoice on p as paid in advance by a person, while the payee is a shop. That is a
  // doubt of its own, apart from the double payment.
  await p.sql('UPDATE invoice SET notes = ? WHERE id = ?', claim, await idOn(p))
  await sync(p)
  await sync(q)
  await sync(p)
  const conflict = '报账，.*冲突（可能列在另一台电脑上）'
  const [twice, ofClaim] = await listPushDoubts(q, paidOnQ)
  assert.match(twice, new RegExp(`在另一台电脑上已由批次 ${paidOnP} ${conflict}`))
  assert.match(ofClaim, /^“顾明山”扫码登记了由本人垫付的发票/)
  const [doubtOnP] = await listPushDoubts(p, paidOnP)
  assert.match(doubtOnP, new RegExp(`在另一台电脑上已由批次 ${paidOnQ} ${conflict}`))
  // Allowed this time, because q's version is reimbursed too and the invoice stays paid either
  // way. Afterwards the doubt about paying twice is gone, while the one about the advance remains.
  await decideAll(q, 'keep-local')
  await assertInStep(p, q)
  assert.deepEqual(await listPushDoubts(q, paidOnQ), [ofClaim])

  // Both batches of one day bear the same number: the one that was reverted is not the one that pays.
  await add()
  await assertInStep(p, q)
  const ours = await reimburse(p, await idOn(p), '2025-03-05')
  assert.equal(await reimburse(q, await idOn(q), '2025-03-05'), ours)
  await askReimbursement(q, 'reimbursement:revertBatch', ours, 'ok')
  await sync(p)
  await sync(q)
  await assert.rejects(decideAll(q, 'keep-local'), new RegExp(`已在批次 ${ours} 中报销`))
  await decideAll(q, 'take-peer')
  await assertInStep(p, q)
  assert.deepEqual(await statusOn(q), ['已报销'])
})

/**
 * The success flag is derived from the outcome, so the two cannot contradict each other.
 */
const report = (pc: TestCore, batchNo: string, outcome: string, message?: string) =>
  askReimbursement(pc, 'reimbursement:markBatchImportPushResult', {
    batchNo,
    message,
    success: outcome === 'success',
    result: { outcome },
  })

test('a push counts on the other PC before and after a conflict, whatever is kept there', async () => {
  // The PC that syncs second is the one that lists the conflict, so each choice is tried with the
  // conflict on either side.
  for (const [choice, lister, other] of [
    ['keep-local', q, p],
    ['take-peer', q, p],
    ['keep-local', p, q],
    ['take-peer', p, q],
  ] as const) {
    const { batchNo, detailRows } = await reimburseInvoices(p, '2025-03-12', [{}])
    await assertInStep(p, q)
    // A push that failed on one PC, with no other report against it, raises no doubt on either.
    await report(q, batchNo, 'failed', '系统忙')
    await assertInStep(p, q)
    for (const pc of [p, q]) assert.deepEqual(await listPushDoubts(pc, batchNo), [])

    await report(q, batchNo, 'failed', '余额不足')
    await report(p, batchNo, 'success')
    await sync(other)
    assert.equal((await sync(lister)).conflicts, 1)
    // When p is the lister, q has synced before p sent its success, so this is the run that brings
    // it to q. From then on q must count the batch as pushed, although its own report says failed.
    await sync(other)
    assert.match((await listPushDoubts(q, batchNo)).join(), /^本批次已经推送过/)
    const { wasPushed } = await askReimbursement(q, 'reimbursement:revertBatch', batchNo, 'ok')
    assert.ok(wasPushed)
    const successor = await reimburse(q, detailRows[0].id, '2025-03-12')
    const [doubt] = await listPushDoubts(q, successor)
    // The reverted batch and its successor have to reach the other PC before the choice is made.
    // The doubt read above is then expected word for word on both PCs, whichever side is kept.
    await syncUntilStill([p, q])
    await decideAll(lister, choice)
    await assertInStep(p, q)
    for (const pc of [p, q]) assert.deepEqual(await listPushDoubts(pc, successor), [doubt])
    assert.match(doubt, new RegExp(`已撤销的批次 ${batchNo} 中`))
  }
})

test('a batch that the other PC has pushed and reverted counts before the conflict is decided', async () => {
  const id = await askReimbursement(p, 'crud:insert', 'invoice', sampleInvoice(810))
  await assertInStep(p, q)
  const pushed = await reimburse(p, id, '2025-03-18')
  await report(p, pushed, 'success')
  await askReimbursement(p, 'reimbursement:revertBatch', pushed, 'ok')
  const [idOnQ] = await selectColumn(q, 'SELECT MAX(id) FROM invoice')
  // Serves only to make the invoice contested, so that p's version of it waits on q instead of
  // being applied. The payment that p pushed and took back must be known on q all the same.
  await askReimbursement(q, 'crud:update', 'invoice', idOnQ, { summary: '改过的摘要' })
  await sync(p)
  assert.equal((await sync(q)).conflicts, 1)
  const anew = await reimburse(q, idOnQ, '2025-03-19')
  const doubts = await listPushDoubts(q, anew)
  assert.match(doubts.join(), new RegExp(`已撤销的批次 ${pushed} 中`))
  await decideAll(q, 'keep-local')
  await assertInStep(p, q)
  for (const pc of [p, q]) assert.deepEqual(await listPushDoubts(pc, anew), doubts)
})

test('a pushed batch that has lost its invoice counts, also while that is contested anew', async () => {
  const id = await askReimbursement(p, 'crud:insert', 'invoice', sampleInvoice(811))
  await assertInStep(p, q)
  const pushed = await reimburse(p, id, '2025-03-20')
  await report(p, pushed, 'success')
  const [idOnQ] = await selectColumn(q, 'SELECT MAX(id) FROM invoice')
  const kept = await reimburse(q, idOnQ, '2025-03-21')
  for (const pc of [q, p]) await sync(pc)
  // p gives the invoice to q's batch, so its own batch has been pushed but no longer holds what it
  // paid. Unlike in the test before, that batch is not reverted, and the doubt is worded
  // accordingly.
  await decideAll(p, 'take-peer')
  // The revert on q crosses p's decision, which has not been sent yet. That is what makes the
  // invoice contested a second time.
  await askReimbursement(q, 'reimbursement:revertBatch', kept, 'ok')
  await sync(p)
  assert.equal((await sync(q)).conflicts, 1)
  const anew = await reimburse(q, idOnQ, '2025-03-22')
  const doubts = await listPushDoubts(q, anew)
  assert.match(doubts.join(), new RegExp(`也在批次 ${pushed} 中报过账`))
  await decideAll(q, 'keep-local')
  await assertInStep(p, q)
  for (const pc of [p, q]) assert.deepEqual(await listPushDoubts(pc, anew), doubts)
})

test('once it is decided which batch pays an invoice, the other one names the way out', async () => {
  const numbers = [801, 802, 803]
  for (const number of numbers)
    await askReimbursement(p, 'crud:insert', 'invoice', sampleInvoice(number))
  await assertInStep(p, q)
  const [disputed, restOfP, restOfQ] = numbers.map((number) => sampleInvoice(number).invoice_no)
  // Looks the invoices up by number, since ids are local to a PC. The list is bound as one JSON
  // parameter, so it can have any length.
  const idsOn = (pc: TestCore, ...invoices: unknown[]) =>
    selectColumn(
      pc,
      'SELECT id FROM invoice WHERE invoice_no IN (SELECT value FROM json_each(?))',
      JSON.stringify(invoices),
    )
  // The two batches overlap in one invoice: p pays 801 and 802, q pays 801 and 803. Only 801 is
  // contested, but it holds up the reports of both batches until it is decided.
  const loser = await reimburse(p, await idsOn(p, disputed, restOfP), '2025-03-14')
  await report(p, loser, 'success')
  const winner = await reimburse(q, await idsOn(q, disputed, restOfQ), '2025-03-15')
  const reportOf = (pc: TestCore, batchNo = loser) =>
    askReimbursement(pc, 'reimbursement:getBatchReport', batchNo)
  for (const pc of [p, q, p]) await sync(pc)
  await assert.rejects(reportOf(q), /请先处理同步冲突/)
  await assert.rejects(reportOf(p, winner), /请先处理同步冲突/)
  await decideAll(q, 'keep-local')
  await assertInStep(p, q)

  for (const pc of [p, q]) {
    await assert.rejects(
      reportOf(pc),
      new RegExp(`^Error: 发票 ${disputed} 现在由批次 ${winner} 报账，.*「撤销该批」`),
    )
    const doubts = await listPushDoubts(pc, winner)
    assert.equal(doubts.length, 1)
    assert.match(doubts[0], new RegExp(`也在批次 ${loser} 中报过账.*\\n.*的发票 ${disputed}$`))
  }
  await askReimbursement(p, 'reimbursement:revertBatch', loser, 'ok')
  // Reverting the loser has freed 802 for a new batch. It was in a push that succeeded, so the new
  // batch is doubted, and the doubt about 801 in the winner stays as well.
  const anew = await reimburse(p, await idsOn(p, restOfP), '2025-03-16')
  assert.match((await listPushDoubts(p, anew)).join(), new RegExp(`已撤销的批次 ${loser} 中`))
  assert.equal((await listPushDoubts(p, winner)).length, 1)
})

test('of two batches with one number the reverted one makes room', async () => {
  const { batchNo } = await reimburseInvoices(p, '2025-03-10', [{ summary: 'P' }])
  const reverted = await reimburseInvoices(q, '2025-03-10', [{ summary: 'Q' }])
  await askReimbursement(p, 'reimbursement:markBatchImportPushResult', { batchNo, success: true })
  await sync(p)
  const [file] = packagesIn(folder)
  // Makes the package look old enough to be cleared away. As q cannot apply it while the numbers
  // collide, it must stay in the folder for the next attempt.
  utimesSync(file, new Date('2025-02-01'), new Date('2025-02-01'))
  assert.match((await sync(q)).warnings[0], /同号批次.*这个包会自动重试/)
  assert.ok(existsSync(file))
  assert.match((await sync(p)).warnings[0], /同号批次/)
  await askReimbursement(q, 'reimbursement:revertBatch', batchNo, 'ok')
  for (const pc of [q, p]) assert.deepEqual((await sync(pc)).warnings, [])
  // On q the number now fits its own reverted batch and the one that came from p. Asking by number
  // has to give p's invoice on both PCs.
  for (const pc of [q, p]) {
    const { detailRows } = await askReimbursement(pc, 'reimbursement:getBatchReport', batchNo)
    assert.deepEqual(
      detailRows.map(({ summary }: { summary: string }) => summary),
      ['P'],
    )
  }
  const { importPath } = await askReimbursement(q, 'reimbursement:openBatchReport', batchNo)
  // The report file must be made under q's own root, not looked for at a path that came from p.
  assert.ok(importPath.startsWith(q.root) && existsSync(importPath))

  // That P has pushed its batch is no reason to doubt what Q reimburses again.
  const successor = await reimburse(q, reverted.detailRows[0].id, '2025-03-10')
  assert.deepEqual(await listPushDoubts(q, successor), [])
})

test('of two batches with one number both PCs name the same one to revert, and it gets a free one', async () => {
  for (const [index, busier] of [p, q].entries()) {
    const day = `2025-03-${17 + index}`
    // On the first day p makes two batches and q one, on the second day it is the other way round.
    // The first batches of the two PCs collide, and the busier PC's second one has a number that
    // the replacement must not hit.
    for (const pc of [p, q, busier]) await reimburseInvoices(pc, day, [{}])
    await sync(p)
    const reverted: string[] = []
    for (const pc of [q, p, q, p]) {
      const { warnings } = await sync(pc)
      // Without such advice the fallback leaves batchNo undefined and the turn ends. The four
      // turns give each PC two chances to be told.
      const [, batchNo] = /要撤销的是本机的批次 (\d+)/.exec(warnings.join()) ?? []
      if (!batchNo) continue
      // The invoice id is read before the revert, as it is needed to reimburse the same invoice
      // again.
      const { detailRows } = await askReimbursement(pc, 'reimbursement:getBatchReport', batchNo)
      await askReimbursement(pc, 'reimbursement:revertBatch', batchNo, 'ok')
      await reimburse(pc, detailRows[0].id, day)
      reverted.push(batchNo)
    }
    await assertInStep(p, q)
    const batches: BatchSummary[] = await askReimbursement(p, 'reimbursement:listBatches')
    const counts = batches.filter(({ date }) => date === day).map(({ cnt }) => cnt)
    // Three batches are made, one is reverted and one replaces it: 3 - 1 + 1 leaves three with one
    // invoice each. A second collision would show as a second revert.
    assert.deepEqual([reverted.length, counts], [1, [1, 1, 1]])
  }
})

test('a reverted batch that was pushed stays known, though the other PC has its number', async () => {
  const { batchNo } = await reimburseInvoices(p, '2025-03-11', [{ summary: 'P' }])
  const reverted = await reimburseInvoices(q, '2025-03-11', [{ summary: 'Q' }])
  await askReimbursement(q, 'reimbursement:markBatchImportPushResult', { batchNo, success: true })
  await askReimbursement(q, 'reimbursement:revertBatch', batchNo, 'ok')
  await sync(p)
  // p's live batch takes over the number without a warning, since q's batch of that number is
  // reverted. The push of q's batch must not be forgotten over it.
  for (const pc of [q, p]) assert.deepEqual((await sync(pc)).warnings, [])
  const successor = await reimburse(q, reverted.detailRows[0].id, '2025-03-11')
  const [doubt] = await listPushDoubts(q, successor)
  assert.match(doubt, new RegExp(`已撤销的批次 ${batchNo} 中`))
})

test('a push counts also while a collision keeps its package out, and under another identity', async () => {
  const invoice = sampleInvoice(750, { payee_name: '甲店' })
  const id = await askReimbursement(p, 'crud:insert', 'invoice', invoice)
  await assertInStep(p, q)
  const [oldId] = await selectColumn(q, 'SELECT MAX(id) FROM invoice')

  await askReimbursement(p, 'crud:delete', 'invoice', id)
  // Same content, but a new record: q still holds the deleted one under the old identity. The
  // payment on p has to be matched with it nevertheless.
  const newId = await askReimbursement(p, 'crud:insert', 'invoice', invoice)
  const batchNo = await reimburse(p, newId, '2025-03-13')
  await report(p, batchNo, 'success')
  assert.equal(await reimburse(q, oldId, '2025-03-13'), batchNo)
  await sync(p)
  assert.equal((await sync(q)).failedPackages, 1)
  const [doubt] = await listPushDoubts(q, batchNo)
  assert.match(doubt, new RegExp(`^有单据在另一台电脑上已由批次 ${batchNo} 报账.*\\n甲店$`))

  // As the warning of the sync advises: what has been paid stays.
  await askReimbursement(q, 'reimbursement:revertBatch', batchNo, 'ok')
  await askReimbursement(q, 'crud:delete', 'invoice', oldId)
  await assertInStep(p, q)
  // The pattern allows one sentence and nothing after it: the batch's own push is reported, and no
  // other batch or invoice.
  for (const pc of [p, q])
    assert.match((await listPushDoubts(pc, batchNo)).join(), /^本批次已经推送过[^。]+。$/)
})

test('a package that lay in a drawer for weeks is read before it is swept away', async () => {
  await addAccount(p, '9')
  await sync(p)
  const [file] = packagesIn(folder)
  // By its file time the package is old enough to be removed. The one change received shows that
  // it is read first.
  utimesSync(file, new Date('2025-02-01'), new Date('2025-02-01'))
  assert.equal(await said(q), '接收 1 条，发送 0 条，清理 1 个包')
})

test('a changed byte is refused and put aside; the change comes again; old packages go', async () => {
  await addAccount(p, '10')
  await sync(p)
  const [file] = packagesIn(folder)
  // Alters one byte of the payload, so that its content no longer matches the recorded hash.
  await repackage(file, (entries) => entries['payload.enc'][40]++)
  assert.match((await sync(q)).warnings[0], /内容哈希不符.*，已移入「已拒收」$/)
  const rejected = join(folder, '已拒收', basename(file))
  // q has applied nothing, so p must put the change into a package again. The refused file is kept
  // beside it and goes only once it is old.
  await sync(p)
  assert.match(await said(q), /^接收 1 条/)
  assert.ok(existsSync(rejected))
  utimesSync(rejected, new Date('2025-03-02'), new Date('2025-03-02'))
  await sync(q)
  assert.ok(!existsSync(rejected))
})

test('an edit of a field that was just added travels', async () => {
  for (const pc of [p, q]) {
    const { worksheets } = await pc.request('app:get-summary')
    const { worksheetId, fields } = worksheets.find(
      ({ name }: { name: string }) => name === '人事信息',
    )
    // Each PC gets the field by a request of its own; an empty fieldId marks it as new, and the
    // first field lends the other properties. What travels is the value written below.
    await pc.request('worksheet:save-fields', worksheetId, [
      ...fields,
      { ...fields[0], fieldId: '', name: '特长' },
    ])
  }
  await p.sql(`UPDATE 人事信息 SET 特长 = '书法'`)
})

test('a run is outdated by what arrives, on both PCs even if the salary is changed back', async () => {
  await setFare(q, 0)
  await preprocessMonth(q, monthInput(q))
  await assertInStep(p, q)
  await generate(q)
  await setFare(p, 10)
  await sync(p)
  await sync(q)
  assert.equal((await listRuns(q))[0].outdatedReason, '同步收到对方的工资数据变更，请重新生成报表')

  await setFare(q, 0)
  await assertInStep(p, q)
  await generate(q)
  await sync(q)
  // The run was made with a fare of 0. The 20 is sent before the fare goes back to 0, so comparing
  // values alone would find the run current again; both PCs must still agree that it is outdated.
  await setFare(p, 20)
  await sync(p)
  await setFare(p, 0)
})

test('a run keeps the pushes of both PCs, and one that was pushed is not deleted unseen', async () => {
  const { id } = (await generate(p)).run
  await assertInStep(p, q)
  const idOn = new Map([
    [p, id],
    [q, (await listRuns(q))[0].id],
  ])
  // The month can be closed only where its run was generated, even though the run is listed on q
  // too.
  await assert.rejects(closeMonth(q, Number(idOn.get(q))), /月报表是在另一台电脑上生成的/)
  const push = (pc: TestCore, target: string, status: string) =>
    pc.request('monthly-payroll:update-push-status', idOn.get(pc), target, status)
  const statusesOn = async (pc: TestCore) => {
    const [{ insurancePushStatus, voucherPushStatus, pushFileResults }] = await listRuns(pc)
    return [insurancePushStatus, voucherPushStatus, pushFileResults.length]
  }
  for (const choice of ['keep-local', 'take-peer'] as const) {
    await push(p, 'insurance', 'success')
    for (const pc of [p, q])
      await pc.request('monthly-payroll:record-push-file-result', idOn.get(pc), {
        kind: 'salary',
        fileName: '工资.xls',
        outcome: 'success',
      })
    await sync(p)
    assert.equal((await sync(q)).conflicts, 1)
    // Q has nothing else to tell, and P will list no conflict.
    await push(q, 'voucher', 'queued')
    await sync(q)
    await sync(p)
    // The expected state joins both sides: the insurance push from p, the voucher push from q, and
    // one uploaded file from each. It must not depend on whether the conflict is decided yet, nor
    // on how.
    for (const pc of [p, q]) assert.deepEqual(await statusesOn(pc), ['success', 'queued', 2])
    await decideAll(q, choice)
    await assertInStep(p, q)
    for (const pc of [p, q]) assert.deepEqual(await statusesOn(pc), ['success', 'queued', 2])
    // Sets the run back for the second choice, and checks that a reset travels too instead of
    // being undone by merging in the old pushes.
    await p.sql(`UPDATE monthly_payroll_runs
      SET insurance_push_status = 'not-pushed', voucher_push_status = 'not-pushed', push_file_results = '[]'`)
    await assertInStep(p, q)
    assert.deepEqual(await statusesOn(p), ['not-pushed', 'not-pushed', 0])
  }

  await q.request('monthly-payroll:delete-run', idOn.get(q))
  await push(p, 'insurance', 'success')
  await sync(p)
  await sync(q)
  // q has deleted its run and makes a new one for the same month. The insurance push that p
  // recorded on the old run has to be held against it, and the deletion cannot be upheld.
  const { run } = await generate(q)
  const { untracedTargets } = await q.request('monthly-payroll:assert-pushable', run.id)
  assert.deepEqual(untracedTargets, ['insurance'])
  await assert.rejects(decideAll(q, 'keep-local'), /已经推送过或可能推送过.*“采用对端”/)
  await decideAll(q, 'take-peer')
})

test('back pay that the other PC has uploaded does not go up again while a collision keeps its package out', async () => {
  const { id } = (await generate(p)).run
  await assertInStep(p, q)
  const prepare = async () =>
    (await p.request('monthly-payroll:prepare-salary-push', id)).backpayFiles[0]
  const { kind, fileName, rowKeys, blockedReason } = await prepare()
  assert.equal(blockedReason, undefined)
  // Copies the kind, name and row keys from p's own offer, so that q's record speaks of the very
  // same payments.
  const uploaded = { kind, fileName, rowKeys, outcome: 'success' }
  const [{ id: idOnQ }] = await listRuns(q)
  await q.request('monthly-payroll:record-push-file-result', idOnQ, uploaded)
  const account = await addAccount(p, '13')
  // The same account on both PCs blocks q's package on p, and with it the record of the upload.
  // The check on p must know of the upload even so.
  await addAccount(q, '13')
  await sync(q)
  assert.equal((await sync(p)).failedPackages, 1)
  assert.match((await prepare()).blockedReason, /本期已经上传过/)
  await askReimbursement(p, 'crud:delete', 'bankAccount', account)
})

test('a month closed on both PCs is one conflict, decided as a whole, and sent only once', async () => {
  assert.equal(
    historyMonthSyncUid({ unit: '440101', year: 2024, month: 3 }),
    'history-month.v1.924d98cca3635ded2ca76ab31c6b041eb889d1bdd3fbfae8bc8f27113cca92ef',
  )
  // Only q gets the new fare, and nothing is exchanged before both close the month. Hence the
  // conflict shows 30 on q against 0 from p.
  await setFare(q, 30)
  for (const pc of [p, q]) await closeMonth(pc, (await generate(pc)).run.id)
  // A close that no run has seen yet must not pass for a month that was always there.
  await q.restart()
  await q.login()
  await sync(p)
  await sync(q)
  const months = (await listConflicts(q)).flatMap(({ historyMonth }) => historyMonth ?? [])
  assert.equal(months.length, 1)
  const fare = months[0].differences.find(({ field }) => field === '交通费')
  assert.deepEqual([fare?.local, fare?.peer], ['30', '0'])

  // Changes the month after its conflict was listed. A choice made for the listed state is
  // refused, while decideAll then goes through; the id, once settled, cannot be decided again.
  await q.sql(`UPDATE history_salary_records SET row_index = row_index + 10`)
  const [id] = await selectColumn(
    q,
    `SELECT id FROM sync_conflicts WHERE status = 'open' AND base_revision = 0 AND table_name GLOB 'history*'`,
  )
  await assert.rejects(q.request('sync:resolve-conflict', id, 'keep-local'), /本月数据已变化/)
  await decideAll(q, 'keep-local')
  await assert.rejects(q.request('sync:resolve-conflict', id, 'keep-local'), /已经处理/)
  await assertInStep(p, q)
  const fares = await selectColumn(p, `SELECT values_json ->> '交通费' FROM history_salary_records`)
  assert.ok(fares.map(Number).includes(30))

  await p.sql(`INSERT INTO history_salary_periods (unit_key, year, month, row_count, salary_categories)
    VALUES ('440101', 2024, 3, 0, '[]')`)
  // The new month has no rows and counts as one change. Any other number would mean that months
  // already exchanged are sent again.
  assert.equal((await sync(p)).sentChanges, 1)
})

test('a rebuild ends the pairing, keeps the data and lets the PCs pair the other way round', async () => {
  const { batchNo } = await reimburseInvoices(q, '2025-03-20', [{}])
  await assertInStep(p, q)
  await report(p, batchNo, 'success')
  await report(q, batchNo, 'failed', '余额不足')
  await syncUntilStill([q, p])
  for (const pc of [p, q]) {
    const { paired, lastResetBackupPath } = await pc.request('sync:reset')
    assert.ok(!paired && existsSync(lastResetBackupPath))
  }
  // Added while there is no pairing, so it does not count as pending. It can reach p only through
  // the new pairing, and the rename at the end needs it there.
  await addAccount(q, '11')
  assert.equal((await syncStatus(q)).pendingChanges, 0)
  await assert.rejects(sync(q), /尚未完成两端配对/)
  // At the start p was the first argument; now the roles are exchanged.
  await pairPcs(q, p)
  // Q never listed the conflict, and P's version is gone.
  assert.match((await listPushDoubts(q, batchNo)).join(), /^本批次已经推送过/)
  await rename(p, '11', '重建后')
})
