/*
 * Exercises the repositories through the requests a page makes, against one running core and its
 * real database. The tests share that core: invoices are cleared before each one, but bank
 * accounts, staff records and the login carry over. A test that changes those must put them right
 * itself. Several tests look at the tables directly to see what a request has left behind.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { after, beforeEach, test } from 'node:test'
import { startTestCore } from '../../../../tests/support/core.ts'
import { askReimbursement, sampleInvoice } from '../../../../tests/support/invoices.ts'
import { selectColumn } from '../../../../tests/support/queries.ts'
import type { TableRow } from '../../../shared/reimbursement/tables.ts'

/**
 * The fixed clock matters below, where the trash folder is named `2025-03`.
 */
const core = await startTestCore({ now: '2025-03-14T09:00:00' })
await core.login()
after(() => core.stop())
beforeEach(() => core.sql('DELETE FROM invoice'))

const crud = (action: string, ...values: unknown[]) =>
  askReimbursement(core, `crud:${action}`, ...values)
/**
 * `findAll` puts the newest id first; reversed, the rows stand in the order of insertion, on which
 * the expected lists rely.
 */
const invoices = async () => (await crud('findAll', 'invoice')).reverse()

test('a page writes only the columns and repositories it may', async () => {
  // Each case is refused at a different point: unknown columns, nothing left once `id` is dropped,
  // a constraint of the database, a missing row, a repository closed to writing, an operation not
  // offered, a protected column. The last asks for `constructor`, which any plain object inherits,
  // so a bare property lookup would find it.
  const cases: [call: [string, ...unknown[]], error: string][] = [
    [
      ['insert', ' bankAccount ', { 'a"b': 1, payee_name: '甲', c: 2 }],
      '字段不属于 bank_account: a"b, c',
    ],
    [['insert', 'bankAccount', { id: 7 }], '没有可写入字段'],
    [
      ['insert', 'accountSubject', { name: '水费' }],
      'UNIQUE constraint failed: account_subject.name',
    ],
    [
      ['update', 'bankAccount', 99, { payee_name: '甲' }, { payee_name: '乙' }],
      '这条记录已被删除，修改没有保存。如仍需要，请重新录入',
    ],
    [['update', 'balance', 1, {}], '额度余额由业务服务计算，禁止通过通用 CRUD 写入'],
    [['delete', 'paymentVoucher', 1], 'Repo operation not allowed: paymentVoucher.delete'],
    [['insert', 'paymentVoucher', { sync_uid: 'a' }], '支付凭证字段不允许写入：sync_uid'],
    [['findAll', 'constructor'], 'Repo not allowed: constructor'],
  ]
  // Uses the raw request because the whole answer is compared, including the exact text the page
  // would show.
  for (const [[action, ...values], error] of cases)
    assert.deepEqual(await core.request(`reimbursement:crud:${action}`, ...values), {
      success: false,
      error,
    })
  assert.match(await core.log(), /"action":"crud.findAll.constructor","success":false/)

  await core.login('viewer')
  await assert.rejects(core.request('reimbursement:crud:delete', 'invoice', 1), /缺少权限/)
  // The core is shared, so the later tests need the full login back.
  await core.login()
})

// The update sends only the unit: the short name changes from 440101 to 实验小学, while the month
// stays 202503 because `settle_date` is not in the patch.
test('a payment voucher derives its month and short unit', async () => {
  const id = await crud('insert', 'paymentVoucher', {
    settle_date: '2025年3月14日',
    budget_unit: '440101',
  })
  const derived = async () =>
    Object.values((await core.sql('SELECT year_month, budget_unit_short FROM payment_voucher'))[0])
  assert.deepEqual(await derived(), ['202503', '440101'])
  await crud('update', 'paymentVoucher', id, { budget_unit: '440101实验小学' })
  assert.deepEqual(await derived(), ['202503', '实验小学'])
})

// Follows three invoices through changes of date, amount and existence, and reads the marks after
// each step.
test('invoices without a number coexist, and one like another is marked', async () => {
  const first = await crud('insert', 'invoice', sampleInvoice(1, { invoice_no: ' ' }))
  // The amount is the text '100' here, and the invoice must still be recognised as like the first.
  const second = await crud(
    'insert',
    'invoice',
    sampleInvoice(2, { invoice_no: '', pay_amount: '100' }),
  )
  // One cent more is enough not to count as alike.
  const third = await crud(
    'insert',
    'invoice',
    sampleInvoice(3, { pay_amount: 100.01, invoice_date: '2025-03-10' }),
  )
  // A repeated invoice number is refused outright by the database instead of being marked.
  await assert.rejects(crud('insert', 'invoice', sampleInvoice(3)), /UNIQUE.*invoice_no/)
  const warnings = async () =>
    (await invoices()).map((row: { dup_warning_id: number }) => row.dup_warning_id)
  assert.deepEqual(await warnings(), [null, first, null])

  // Moving the date away from the first invoice's clears the mark, since the update searches
  // again.
  await crud('update', 'invoice', second, { invoice_date: '2025-03-12' })
  assert.deepEqual(await warnings(), [null, null, null])
  const found = await crud('search', 'invoice', {
    keyword: '文具',
    status: '待报销',
    startDate: '2025-03-11',
  })
  // The start date of 11 March leaves only the second invoice, now dated the 12th.
  assert.deepEqual([found.length, found[0].id, found[0].remaining_amount], [1, second, 100])

  // With date and amount equal again, both later invoices name the first.
  await crud('update', 'invoice', second, { invoice_date: '2025-03-10' })
  await crud('update', 'invoice', third, { pay_amount: 100 })
  assert.deepEqual(await warnings(), [null, first, first])
  await crud('delete', 'invoice', first)
  // With the first gone, the two that named it are searched again and find each other; once the
  // second goes too, the third has nothing left to name.
  assert.deepEqual(await warnings(), [third, second])
  await crud('delete', 'invoice', second)
  assert.deepEqual(await warnings(), [null])
})

test('an advance typed without its number is known when the bill’s own file comes', async () => {
  const hotel = '云帆宾馆（长沙）有限公司'
  await crud('insert', 'bankAccount', { payee_name: hotel, payee_account: '880001' })
  const ascii = '云帆宾馆(长沙)有限公司'
  const advance = { payee_name: '陶一', seller_name: hotel }
  const colleague = { payee_name: '顾明山', seller_name: ascii }
  const paidByUnit = { payee_name: ascii, seller_name: ascii }
  const typed = { invoice_no: '' }
  // A mark is expected where the advance has no number and the other bill is paid to the seller
  // itself. It is not expected when both have numbers, or when the other payee is a second person,
  // who may have a bill of their own.
  const pairs: [bill: TableRow, other: TableRow, isMarked: boolean][] = [
    [{ ...advance, ...typed }, paidByUnit, true],
    [{ ...advance, ...typed }, { ...paidByUnit, ...typed }, true],
    [advance, colleague, false],
    [{ ...advance, ...typed }, { ...colleague, ...typed }, false],
  ]
  for (const [index, [bill, other, isMarked]] of pairs.entries()) {
    // Each pair gets its own day, 1 to 4 March, so that an invoice cannot match one from another
    // pair.
    const invoice_date = `2025-03-0${index + 1}`
    await crud('insert', 'invoice', sampleInvoice(2 * index, { ...bill, invoice_date }))
    await crud('insert', 'invoice', sampleInvoice(2 * index + 1, { ...other, invoice_date }))
    const [first, second] = (await invoices()).slice(-2)
    assert.equal(second.dup_warning_id, isMarked ? first.id : null)
  }
  // The second invoice was sent with ASCII brackets but is stored in the spelling of the bank
  // account entered above.
  assert.equal((await invoices())[1].payee_name, hotel)
  assert.equal((await crud('search', 'bankAccount', { keyword: ascii })).length, 1)
})

const known = () => selectColumn(core, 'SELECT payee_account FROM bank_account ORDER BY id')
/**
 * `confirmed` names what the user agreed to replace; left out, nothing was confirmed.
 */
const remember = (payee_account: string, confirmed?: string) => {
  const payee = { payee_name: '张三', payee_bank: '支行', payee_account }
  return askReimbursement(core, 'reimbursement:rememberAccount', payee, confirmed)
}

// First 1111 is stored, then the confirmed 2222 replaces it. Offering 1111 again, unconfirmed or
// with only the bank confirmed, must not bring it back.
test('an account is replaced by a confirmed one, but not by an older invoice or a namesake’s', async () => {
  await core.sql('DELETE FROM bank_account')
  await remember('1111')
  await remember('2222', 'account')
  await remember('1111')
  await remember('1111', 'bank')
  assert.deepEqual(await known(), ['2222'])

  // Two staff records with different identity numbers make the name ambiguous. The space in the
  // name must not hide that it is the payee's.
  for (const idCard of ['1', '2'])
    await core.sql(
      `INSERT INTO 人事信息 (姓名, 身份证号码, 人员状态) VALUES ('张 三', ?, '在职')`,
      idCard,
    )
  // For namesakes a confirmed account is added beside the old one. 22 22 is the known 2222 with a
  // space, so the count stays at two.
  await remember('3333', 'account')
  await remember('22 22', 'account')
  assert.deepEqual((await known()).length, 2)
  // `beforeEach` clears only invoices, and the next test needs this name to be unambiguous again.
  await core.sql(`DELETE FROM 人事信息 WHERE 姓名 = '张 三'`)
})

test('an account that older rows write in two ways is one, and a new card replaces both', async () => {
  // Writes by plain SQL, past the repository, to get spellings that its own insert might not leave
  // in place.
  const store = (payee_name: string, payee_account: string) =>
    core.sql(
      'INSERT INTO bank_account (payee_name, payee_account) VALUES (?, ?)',
      ...[payee_name, payee_account],
    )
  await core.sql('DELETE FROM bank_account')
  await store('张三', '6222 0211')
  const again = { payee_name: '李四', payee_account: '62220211' }
  // The same digits without the space belong to another payee's row already, so the insert must
  // fail.
  await assert.rejects(crud('insert', 'bankAccount', again), /UNIQUE.*payee_account/)

  await store('张三', '62220211')
  await store('李四', '６２２２0211')
  // Of three rows two remain: the two spellings under 张三 become one, and the row of 李四 is not
  // touched.
  await remember('6222 0211', 'account')
  assert.equal((await known()).length, 2)
  // The new number is stored without its space and takes the place of the old one, again only for
  // 张三.
  await remember('6222 0299', 'account')
  assert.deepEqual(await known(), ['62220299', '６２２２0211'])
})

test('what an installment rests on cannot be changed or deleted', async () => {
  const reimbursed = { status: '已报销', batch_no: 20250101001, reimbursement_entries: '{}' }
  await assert.rejects(
    crud('insert', 'invoice', sampleInvoice(1, { ...reimbursed, pay_amount: -5 })),
    /金额是负数/,
  )
  // The '{}' sent as entries is ignored. With no pay amount the full 100 still counts as
  // reimbursed and 0 remains.
  const id = await crud('insert', 'invoice', sampleInvoice(1, { ...reimbursed, pay_amount: null }))
  const open = await crud('insert', 'invoice', sampleInvoice(2))
  const [stored] = await invoices()
  assert.deepEqual([stored.reimbursed_amount, stored.remaining_amount], [100, 0])

  // Sends the whole row back as a page does. Unchanged guarded columns pass, the new payee is
  // allowed, and the '[]' for the entries is dropped instead of wiping the ledger.
  await crud('update', 'invoice', id, {
    ...stored,
    payee_name: '李四',
    reimbursement_entries: '[]',
  })
  await assert.rejects(crud('update', 'invoice', id, { total_amount: 90 }), /该字段关联报账记录/)
  // This invoice has no installment, yet its status is still guarded, because columns set by
  // batches are closed to page edits in either case.
  await assert.rejects(crud('update', 'invoice', open, { status: '已报销' }), /该字段关联报账记录/)
  await assert.rejects(crud('delete', 'invoice', id), /该发票已有报账记录/)
})

test('an invoice and its file go together, or both stay', async () => {
  const store = path.join(core.instance.dataRoot, 'invoice_files')
  const withFile = (folder: string) => {
    mkdirSync(folder, { recursive: true })
    writeFileSync(path.join(folder, '发票.pdf'), '')
    return crud('insert', 'invoice', { file_path: path.join(folder, '发票.pdf') })
  }
  await crud('delete', 'invoice', await withFile(store))
  await crud('delete', 'invoice', await withFile(store))
  // Here the path is a folder: the row can be deleted, but nothing is added to the trash.
  await crud('delete', 'invoice', await crud('insert', 'invoice', { file_path: store }))
  // Two files of the same name were deleted, so the second must get a new name instead of
  // overwriting the first.
  assert.deepEqual(readdirSync(path.join(store, '_trash', '2025-03')).sort(), [
    '发票.pdf',
    '发票_v2.pdf',
  ])
  // The file lies outside the permitted folder, so the move is refused and the row must survive.
  await assert.rejects(
    crud('delete', 'invoice', await withFile(core.root)),
    /发票文件不在允许的目录范围内/,
  )

  // Only the commit fails, when the file has been moved already.
  const held = await withFile(store)
  // A deferred foreign key is checked at the commit and not at the `DELETE`, which lets the file
  // move happen first.
  await core.sql(
    'CREATE TABLE hold (invoice REFERENCES invoice (id) DEFERRABLE INITIALLY DEFERRED)',
  )
  await core.sql('INSERT INTO hold VALUES (?)', held)
  await assert.rejects(crud('delete', 'invoice', held), /FOREIGN KEY/)
  // Left in place, the reference would also block the clearing of invoices later.
  await core.sql('DROP TABLE hold')
  assert.ok(existsSync(path.join(store, '发票.pdf')))
  // The two rows are the one with the refused path and the one held by the foreign key.
  assert.equal((await invoices()).length, 2)
})
