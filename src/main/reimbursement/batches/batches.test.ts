/*
 * Drives the reimbursement actions of a running test core through the life of a batch: prepare,
 * confirm, push, revert. Preparing yields a number, a report and a workbook; confirming hands that
 * same result back and stores it, and the checks then read lists, reports, push doubts or the
 * tables directly. One core and database serve all the tests, so the three ledger tables and the
 * output folder are emptied before each, while other tables and files are left to the test that
 * changes them. Numbers such as 20250314001 in the expectations rely on that clean start.
 */
import assert from 'node:assert/strict'
import { rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { after, beforeEach, test } from 'node:test'
import excel from 'exceljs'
import { startTestCore } from '../../../../tests/support/core.ts'
import {
  askReimbursement,
  listPushDoubts,
  sampleInvoice,
} from '../../../../tests/support/invoices.ts'
import type {
  BatchOverrides,
  BatchSummary,
  PreparedBatch,
} from '../../../shared/reimbursement/batches.ts'
import type { TableRow } from '../../../shared/reimbursement/tables.ts'

/**
 * Both the day of the core's clock and the default date of a batch, hence the 20250314 at the
 * start of most batch numbers here.
 */
const DAY = '2025-03-14'

const core = await startTestCore({ now: `${DAY}T09:05:00` })
await core.login()
await core.storeSchool()
after(() => core.stop())
beforeEach(async () => {
  // The next batch number is one above the greatest in any of these three tables, so a row left in
  // one would shift the numbers that the tests expect.
  for (const table of ['invoice', 'reimbursement_batch', 'reimbursement_source_item'])
    await core.sql(`DELETE FROM ${table}`)
  // A workbook left from an earlier test would make the next one of that number come out with
  // "(2)" in its name.
  rmSync(core.instance.dataOutputRoot, { recursive: true, force: true })
})

const ask = (action: string, ...values: unknown[]) =>
  askReimbursement(core, `reimbursement:${action}`, ...values)
const crud = (action: string, ...values: unknown[]) =>
  askReimbursement(core, `crud:${action}`, 'invoice', ...values)
/**
 * The action takes the date before the overrides, the other way round from this helper. The ids
 * are unknown[] so that a test can pass a wrong type such as '1'.
 */
const prepare = (ids: unknown[], overrides = {}, date = DAY): Promise<PreparedBatch> =>
  ask('prepareBatchPackage', ids, date, overrides)
/**
 * Date and number come from the preparation, which also goes back whole, since the core compares
 * it with the invoices as they are now.
 */
const confirm = (ids: number[], prepared: PreparedBatch, overrides = {}) =>
  ask('confirmBatch', ids, prepared.date, prepared.batchNo, overrides, prepared)

/** They get the ids 1, 2, 3 … */
async function storeInvoices(...changes: TableRow[]) {
  // One after another, so that the ids follow the order of the arguments. The number given to
  // sampleInvoice tells the invoices apart: using 1 twice makes a duplicate, which a test below
  // relies on.
  for (const [index, change] of changes.entries())
    await crud('insert', sampleInvoice(index + 1, change))
}

/**
 * The overrides are keyed by invoice id and must be the same for both steps. Without an amount the
 * whole remainder is paid.
 */
async function reimburse(ids: number[], overrides: BatchOverrides = {}, date = DAY) {
  const prepared = await prepare(ids, overrides, date)
  await confirm(ids, prepared, overrides)
  return prepared
}

async function standing() {
  // Looks at the first invoice only, so it suits tests that hold a single one at that moment.
  const [{ status, remaining_amount, batch_no }] = await crud('findAll')
  return [status, remaining_amount, batch_no]
}

test('an invoice is reimbursed in two installments, and the first is reverted', async () => {
  await storeInvoices({})
  // 30 of 100 leaves 70. The invoice stays open, carries no batch number and is not yet archived.
  const first = await reimburse([1], { 1: { amount: 30 } })
  assert.equal(path.basename(first.importPath), '报账导入_20250314001.xlsx')
  assert.deepEqual(await standing(), ['待报销', 70, null])
  assert.deepEqual(await ask('listArchived', {}), [])

  // Without an override this pays the remaining 70, which closes the invoice under the second
  // batch.
  await reimburse([1])
  assert.deepEqual(await standing(), ['已报销', 0, '20250314002'])
  assert.equal((await ask('listArchived', { yearMonth: '2025-03', keyword: '文汇' })).length, 1)
  await assert.rejects(prepare([1]), /发票 #1 当前状态不是待报销/)

  // The typed confirmation is trimmed and its case ignored, but it has to be the whole word: ' OK
  // ' passes and 'okay' does not.
  await assert.rejects(ask('revertBatch', first.batchNo, 'okay'), /未确认撤销/)
  assert.deepEqual(await ask('revertBatch', first.batchNo, ' OK '), {
    affected: 1,
    wasPushed: false,
  })
  // Reverting again is no error, it just affects nothing. Of the 100, the 70 of the second batch
  // still count as paid, so 30 are open.
  assert.equal((await ask('revertBatch', first.batchNo, 'ok')).affected, 0)
  assert.deepEqual(await standing(), ['待报销', 30, null])
  await assert.rejects(ask('getBatchReport', first.batchNo), /该批次已撤销或不存在/)
  await ask('revertBatch', '20250314002', 'ok')
  // A reverted batch keeps its row, so its number is not given out again: after 001 and 002 comes
  // 003, though both are reverted.
  assert.equal((await prepare([1])).batchNo, '20250314003')
})

test('a bill of which only a part is paid is closed by lowering its amount to that', async () => {
  const bill = { pay_amount: 480, total_amount: null, invoice_no: '' }
  await storeInvoices(bill)
  const { batchNo } = await reimburse([1], { 1: { amount: 350 } })
  // The status is sent along as a form would send it, yet the core works it out anew: at 350 the
  // invoice ends up as 已报销.
  const setAmount = (pay_amount: number) => crud('update', 1, { pay_amount, status: '待报销' })
  // With 350 of 480 paid, the amount may move down as far as 350 but not up. At 400 there are 50
  // left; at 350 nothing is left and the bill closes under its batch, after which the amount is
  // locked.
  await assert.rejects(setAmount(349.99), /不能低于已报账的 350\.00 元/)
  await assert.rejects(setAmount(481), /该字段关联报账记录/)
  await setAmount(400)
  assert.deepEqual(await standing(), ['待报销', 50, null])
  await setAmount(350)
  assert.deepEqual(await standing(), ['已报销', 0, batchNo])
  await assert.rejects(crud('update', 1, { pay_amount: 340 }), /该字段关联报账记录/)
  // A register that has grown brings it back with its whole amount.
  const id = await crud('insert', sampleInvoice(1, bill))
  assert.deepEqual(await core.sql('SELECT id FROM invoice WHERE dup_warning_id = 1'), [{ id }])
  await crud('delete', id)
  await ask('revertBatch', batchNo, 'ok')
  // The revert frees the 350 that were paid, not the 480 of the start, because the lowered amount
  // stays.
  assert.deepEqual(await standing(), ['待报销', 350, null])
})

test('the portal gets office equipment as office expenses; the voucher keeps the subject', async () => {
  const equipment = { reimbursement_subject: '办公设备购置' }
  await storeInvoices(
    { ...equipment, pay_amount: 1000.1 },
    { pay_amount: 0.1 },
    { ...equipment, pay_amount: 50.2 },
  )
  const { totalAmount, voucherRows, mappingNotes, importPath } = await reimburse([3, 2, 1])
  // 1000.1 + 0.1 + 50.2, compared exactly, so no rounding error of the sum may show. The voucher
  // joins the two equipment invoices into 1050.3.
  assert.equal(totalAmount, 1050.4)
  assert.deepEqual(voucherRows.map(Object.values), [
    [1, '办公设备购置', 1050.3, '31002', '支付办公设备购置'],
    [2, '办公费', 0.1, '30201', '支付办公费'],
  ])
  assert.deepEqual(mappingNotes, [
    '本批含 2 笔办公设备购置共 1,050.30 元，导入表已按规则映射为办公费；发票登记仍保留办公设备购置，请在一体化完成报销后补做固定资产入账凭证，账务检查将按年累计核验',
  ])

  // A heading and three invoices make four rows. They follow the order of the chosen ids, so row 2
  // is invoice 3 with 50.2: its code and subject are those of office expenses, while its summary
  // still names the equipment.
  const [sheet] = (await new excel.Workbook().xlsx.readFile(importPath)).worksheets
  assert.deepEqual(
    [sheet.name, sheet.rowCount, sheet.getCell('F2').numFmt],
    ['导入用', 4, '#,##0.00'],
  )
  assert.deepEqual(Object.values(sheet.getRow(2).values), [
    ...['440101', '澄阜县实验小学', '30201', '办公费', '支付办公设备购置', 50.2],
    ...['澄阜县文汇文具店', '澄阜农商银行城东支行', '6200000000000000011', '', '', '', '是'],
  ])

  // An equipment line from travel in the year before must not turn up among the candidates, which
  // stay the two invoices.
  await storeTravelLine('20241231001', '2024-12-31', '31002')
  const { assetCandidates } = await ask('getAccountingCheckData')
  assert.deepEqual(
    assetCandidates.map(({ amount }: { amount: number }) => amount),
    [1000.1, 50.2],
  )
})

test('a preparation refuses what could not be paid', async () => {
  // Invoice 1 is complete; 2 to 6 each lack the payee's name and bank, which the last case counts.
  await storeInvoices({}, ...Array(5).fill({ payee_name: '', payee_bank: ' ' }))
  // In the last case five rows with two gaps each make ten. The message lists eight, ending with
  // the bank of row 4, and counts the other two. '1' and 1 are the same invoice.
  const cases: [call: Parameters<typeof prepare>, error: RegExp][] = [
    [[[]], /未选择发票/],
    [[Array.from({ length: 101 }, (_, id) => id)], /单次报账最多100行/],
    [[[1, '1']], /发票不能重复选择/],
    [[[1, 99]], /部分发票不存在/],
    [[[1], {}, '2025/03/14'], /报账日期无效/],
    [[[1], { 1: { amount: 0 } }], /发票 #1 本次报账须大于零且不超过剩余 100.00 元/],
    [[[1], { 1: { amount: 100.01 } }], /不超过剩余/],
    [[[1], { 1: { amount: 10.005 } }], /最多两位小数/],
    [[[1], { 1: { reimbursementSubject: '' } }], /第1行\(澄阜县文汇文具店\)缺记账科目；/],
    [[[1], { 1: { deptEcoClass: '' } }], /缺部门经济科目代码$/],
    [[[2, 3, 4, 5, 6]], /第4行\(澄阜县文汇文具店\)缺收款人开户行；另有2项$/],
  ]
  for (const [call, error] of cases) await assert.rejects(prepare(...call), error)

  // A travel line alone is enough to take up a number, so 007 leads to 008. With 999 on an invoice
  // the next would be 1000, which no longer fits three digits. The date may also come without
  // dashes.
  await storeTravelLine('20250314007')
  assert.equal((await prepare([1], {}, '20250314')).batchNo, '20250314008')
  await core.sql(`UPDATE invoice SET batch_no = '20250314999' WHERE id = 2`)
  await assert.rejects(prepare([1]), /当天报账批次已达上限/)
})

test('a confirmation stores what was shown, once and whole, or nothing', async () => {
  await storeInvoices({}, {})
  const shown = await prepare([1, 2])
  // Changing the payee's account after the preparation makes what was shown outdated, so the
  // confirmation must fail.
  await crud('update', 2, { payee_account: '6200000000000000022' })
  await assert.rejects(confirm([1, 2], shown), /发票内容或剩余金额已改变，请重新生成报账表/)

  const prepared = await prepare([1, 2])
  // The first preparation reserved no number but left its file, so the number is 001 again and
  // only the file name differs.
  assert.equal(path.basename(prepared.importPath), '报账导入_20250314001(2).xlsx')
  for (const importPath of [
    path.join(core.root, 'a.xlsx'),
    prepared.importPath.replace('xlsx', 'exe'),
  ])
    await assert.rejects(confirm([1, 2], { ...prepared, importPath }), /报账导入表/)
  // Makes the insert of the batch fail in the middle of a confirmation. That no batch is listed
  // afterwards shows that nothing was half stored. It must be dropped before the next
  // confirmation.
  await core.sql(
    `CREATE TEMP TRIGGER refuse BEFORE INSERT ON reimbursement_batch BEGIN SELECT RAISE(ABORT, '写入失败'); END`,
  )
  await assert.rejects(confirm([1, 2], prepared), /写入失败/)
  await core.sql('DROP TRIGGER refuse')
  assert.deepEqual(await ask('listBatches'), [])

  // As on a double click: both are sent before either has answered. The first stores the batch
  // with its two invoices, and the second finds the number taken.
  const [once, twice] = await Promise.allSettled([
    confirm([1, 2], prepared),
    confirm([1, 2], prepared),
  ])
  assert.deepEqual(once, { status: 'fulfilled', value: { batchNo: '20250314001', count: 2 } })
  assert.match((twice as PromiseRejectedResult).reason.message, /批次号 20250314001 已存在/)
})

test('lists and reports follow the ledgers, travel lines included', async () => {
  await storeInvoices({ notes: ' 手机导入 ' })
  await reimburse([1], { 1: { amount: 1 } }, '2025-02-28')
  const { batchNo } = await reimburse([1], { 1: { amount: 30 } })
  await storeTravelLine(batchNo)
  const [{ cnt, total_amount, push_status }, ...others] = await ask('listBatches', '2025-03')
  // The invoice's 30 and the travel line's 120.5 make 150.5. The February batch is left out by the
  // month and comes second, after the newer one, when no month is given.
  assert.deepEqual([cnt, total_amount, push_status, others], [2, 150.5, 'pending', []])
  assert.equal((await ask('listBatches'))[1].batch_no, '20250228001')

  // The travel line was added after the report was stored, so the two disagree and the report is
  // refused. Once the stored text cannot be parsed, the report is built from the ledgers instead,
  // with both lines and the trimmed note.
  await assert.rejects(ask('getBatchReport', batchNo), /批次明细与历史报表不一致/)
  await core.sql(`UPDATE reimbursement_batch SET report_json = '{'`)
  const { detailRows }: PreparedBatch = await ask('getBatchReport', batchNo)
  assert.deepEqual(
    detailRows.map(({ sourceType, summary, notes }) => [sourceType, summary, notes]),
    [
      ['invoice', '支付办公费', '手机导入'],
      ['travel', '支付差旅费', ''],
    ],
  )
  // Both the invoice and the travel line are released. A travel line whose batch has no row of its
  // own is still listed, marked as travel only.
  assert.equal((await ask('revertBatch', batchNo, 'ok')).affected, 2)
  assert.equal((await ask('listBatches')).length, 1)
  await storeTravelLine('20250314009')
  const batches: BatchSummary[] = await ask('listBatches')
  assert.deepEqual(
    batches.map(({ isTravelOnly }) => isTravelOnly),
    [true, undefined],
  )

  for (const [ledger, error] of [
    ['{}', /明细损坏/],
    ['[{"batchNo":"1","cents":0.5,"snapshot":{}}]', /明细无效/],
  ] as const) {
    // Unreadable entries stop the list with an error, so that no batch is shown with a wrong sum.
    await core.sql('UPDATE invoice SET reimbursement_entries = ?', ledger)
    await assert.rejects(ask('listBatches'), error)
  }
})

test('a batch remembers how its push went, also past its revert', async () => {
  await storeInvoices({ notes: '不入库' })
  const { batchNo, importPath } = await reimburse([1])
  // Reads the row afresh on each call, since every push step changes it.
  const row = async () => (await core.sql('SELECT * FROM reimbursement_batch'))[0]
  assert.deepEqual(await ask('openBatchReport', batchNo), {
    importPath,
    regenerated: false,
    openedPath: importPath,
  })
  await ask('markBatchImportPushResult', { batchNo, success: false })
  assert.equal((await row()).last_error, '导入表推送失败')

  // With the workbook gone, preparing the push writes it again, clears the last error and stores
  // the hash of the new file.
  rmSync(importPath)
  const { message, importFileHash, records } = await ask('prepareBatchImportPush', batchNo)
  assert.equal(message, '导入表已重建，等待推送')
  assert.partialDeepStrictEqual(records, [
    {
      pay_sum_amt: '100.00',
      payee_acct_name: '澄阜县文汇文具店',
      payee_acct_bank_name: '澄阜农商银行城东支行',
      payee_acct_no: '6200000000000000011',
      is_gov_pur_pay: '2',
    },
  ])
  const ready = await row()
  assert.deepEqual(
    [ready.push_status, ready.last_error, ready.import_file_hash],
    ['pending', null, importFileHash],
  )
  // Notes are taken out of the report before it is stored.
  assert.doesNotMatch(ready.report_json, /不入库/)

  await ask('markBatchImportPushResult', { batchNo, success: true, result: { saved: 1 } })
  // Preparing another push does not take back the earlier success, so the revert still tells that
  // the batch was pushed.
  await ask('prepareBatchImportPush', batchNo)
  assert.deepEqual(await ask('revertBatch', batchNo, 'ok'), { affected: 1, wasPushed: true })
  assert.match(
    (await row()).push_message,
    /^已在本地撤销（2025\/3\/14 09:\d\d:\d\d）；撤销前已推送/,
  )
})

test('a push is asked about for a pushed predecessor and for a payee’s new account', async () => {
  // The accounts are not emptied before each test, so this one starts by clearing them.
  await core.sql('DELETE FROM bank_account')
  // The blanks in '1111 2' and in '张 三' are there on purpose: names and accounts must match
  // without regard to spaces, so no doubt arises.
  await storeInvoices({ payee_name: '张三', payee_account: '1111 2' }, { payee_name: '李四' })
  const addAccount = (payee_account: string) =>
    askReimbursement(core, 'crud:insert', 'bankAccount', { payee_name: '张 三', payee_account })
  await addAccount('11112')
  const first = await reimburse([1, 2])
  assert.deepEqual(await listPushDoubts(core, first.batchNo), [])

  // As the other PC does, of whose push this one has not heard when it reverts.
  await ask('revertBatch', first.batchNo, 'ok')
  const second = await reimburse([1, 2])
  assert.deepEqual(await listPushDoubts(core, second.batchNo), [])
  // The result arrives for a batch that is already reverted. It is recorded all the same, and from
  // then on its successor is asked about.
  await ask('markBatchImportPushResult', { batchNo: first.batchNo, success: true })
  await core.sql(`UPDATE bank_account SET payee_account = '2222'`)
  const doubts = await listPushDoubts(core, second.batchNo)
  assert.match(doubts[0], /^有报账曾在已撤销的批次 20250314001 中.*\n张三\n李四$/)
  assert.match(doubts[1], /^“张三”在「银行账号」里是 2222，本批仍付到 11112。/)
  // One matching account among several of a payee is enough, so only the question about the
  // predecessor remains.
  await addAccount('11112')
  assert.equal((await listPushDoubts(core, second.batchNo)).length, 1)
})

test('an earlier payment is asked about under its payee, also once the invoice was entered again', async () => {
  await storeInvoices({ payee_name: '甲店' })
  const first = await reimburse([1], { 1: { amount: 30 } })
  await ask('markBatchImportPushResult', { batchNo: first.batchNo, success: true })
  const second = await reimburse([1])
  // The first batch still stands, so its 30 are a known part of this invoice and no sign of a
  // double payment.
  assert.deepEqual(await listPushDoubts(core, second.batchNo), [], 'an earlier installment')

  for (const { batchNo } of [first, second]) await ask('revertBatch', batchNo, 'ok')
  await crud('update', 1, { payee_name: '顾明山' })
  // The question names 甲店, to whom the pushed batch paid, and not the invoice's present payee.
  const [wanted] = await listPushDoubts(core, (await reimburse([1])).batchNo)
  assert.match(wanted, /^有报账曾在已撤销的批次 20250314001 中.*\n甲店$/)

  await ask('revertBatch', '20250314003', 'ok')
  // With the invoice deleted and entered again, the earlier payment is still found, and the
  // question now names the invoice number as well.
  await crud('delete', 1)
  await storeInvoices({ payee_name: '顾明山' })
  const doubts = await listPushDoubts(core, (await reimburse([1])).batchNo)
  assert.equal(doubts.length, 1)
  assert.match(
    doubts[0],
    /^有发票也在批次 20250314001 中报过账.*\n甲店的发票 25332000000000000001$/,
  )
})

test('a batch counts as perhaps pushed, also once reverted, unless the portal clearly refused it each time', async () => {
  const push = async (batchNo: string, ...outcomes: (string | undefined)[]) => {
    for (const outcome of outcomes) {
      await ask('prepareBatchImportPush', batchNo)
      const result = { ok: outcome === 'success', outcome }
      // An undefined outcome stands for a push that was prepared but never reported back.
      if (outcome) await ask('markBatchImportPushResult', { batchNo, success: result.ok, result })
    }
  }
  await storeInvoices({})
  let { batchNo } = await reimburse([1])
  // Only refusals throughout leave no doubt. A refusal after an unknown, successful or unreported
  // push does not settle whether that earlier one arrived.
  for (const [outcomes, isAsked] of [
    [['failed', 'failed'], false],
    [['unknown', 'failed'], true],
    [['success', 'failed'], true],
    [[undefined, 'failed'], true],
    [['failed', undefined], true],
  ] as const) {
    await push(batchNo, ...outcomes)
    const ownDoubts = (await listPushDoubts(core, batchNo)).join()
    await ask('revertBatch', batchNo, 'ok')
    const successor = await reimburse([1])
    const doubts = (await listPushDoubts(core, successor.batchNo)).join()
    // Asked twice per round: about the batch itself before its revert, then about it as the
    // predecessor of the next. The successor may also be asked about older rounds, hence the
    // search for this one's number.
    assert.deepEqual(
      [ownDoubts.includes('本批次已经推送过'), doubts.includes(`批次 ${batchNo} 中`)],
      [isAsked, isAsked],
      outcomes.join(),
    )
    // The successor has not been pushed yet, so each round starts with a clean history of its own.
    batchNo = successor.batchNo
  }
})

test('after a restore, bills that are no younger are asked about in whatever month they are paid', async (t) => {
  const marker = path.join(core.instance.userDataRoot, 'last-business-restore.json')
  writeFileSync(marker, JSON.stringify({ restoredAt: '2025-02-20T08:00:00.000Z' }))
  // Removed even when the test fails, since the marker lies outside what is emptied before each
  // test and would add doubts to others.
  t.after(() => rmSync(marker))
  // The restore was on 20 February. 甲店 is dated that very day and counts, 乙店 a day later does not.
  // Without an invoice date the day of entry decides, so 丙店 counts and 丁店 does not.
  await storeInvoices(
    { payee_name: '甲店', invoice_date: '2025-02-20' },
    { payee_name: '乙店', invoice_date: '2025-02-21' },
    { payee_name: '丙店', invoice_date: '', created_at: '2025-02-19 10:00:00' },
    { payee_name: '丁店', invoice_date: '', created_at: '2025-02-21 10:00:00' },
  )
  const doubtsOn = async (day: string) => {
    const { batchNo } = await reimburse([1, 2, 3, 4], {}, day)
    const doubts = await listPushDoubts(core, batchNo)
    // Frees the four invoices so that the next call can pay them again on another day.
    await ask('revertBatch', batchNo, 'ok')
    return doubts
  }
  const advice = '，请先到一体化核对，确认没有再推送，避免重复支付。\n甲店\n丙店'
  const bills = '无法确定本批次的报账是否已在别的批次推送过'
  assert.deepEqual(await doubtsOn(DAY), [`恢复过备份，${bills}${advice}`])
  // A batch dated in the month of the restore is itself in doubt too, on top of the same two
  // bills.
  assert.deepEqual(await doubtsOn('2025-02-28'), [
    `恢复过备份，无法确定本批次是否推送过，也${bills}${advice}`,
  ])
})

/**
 * Writes straight into the table, so a test can choose any batch number, and no batch row is made
 * for it. The amount is fixed at 120.5, which the sums above count on.
 */
function storeTravelLine(batchNo: string, date = DAY, deptEcoClass = '30211') {
  return core.sql(
    `
    INSERT INTO reimbursement_source_item (batch_no, reimbursement_date, dept_eco_class, source_type,
      source_id, source_no, payee_name, payee_bank, payee_account, amount, reimbursement_subject)
    VALUES (?, ?, ?, 'travel', 1, 'CL001', '张三', '澄阜农商银行', '6200000000000000033', 120.5, '差旅费')`,
    batchNo,
    date,
    deptEcoClass,
  )
}
