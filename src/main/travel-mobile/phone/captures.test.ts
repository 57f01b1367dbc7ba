/*
 * Drives the phone sync end to end against a capture cloud started for the tests. A test fills
 * cloud.captures, triggers an action through ask, then reads the database, the archive folder and
 * the calls the cloud has noted. One cloud, one core and one folder serve nearly all tests, so
 * these must run one after another, and beforeEach empties what they share. cloud.troubles makes
 * an endpoint misbehave, and cloud.beforeAnswer runs something while a call is waiting. State
 * outside that reset, such as a trigger or staff rows, has to be undone by the test that makes it.
 */
import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { after, beforeEach, test } from 'node:test'
import { sampleCapture, startCaptureCloud } from '../../../../tests/support/capture-cloud.ts'
import { startTestCore } from '../../../../tests/support/core.ts'
import { PNG_BYTES } from '../../../../tests/support/invoice-files.ts'
import {
  askReimbursement,
  listPushDoubts,
  reimburse,
  reimburseInvoices,
} from '../../../../tests/support/invoices.ts'
import { selectColumn } from '../../../../tests/support/queries.ts'
import { eventually } from '../../../../tests/support/waiting.ts'
import { tenantIdFromUnitCode } from './config.ts'

const cloud = await startCaptureCloud()
/**
 * The cloud has to be up first, because its env tells the core where to find it. The fixed clock
 * decides the archive folder of the month below.
 */
const core = await startTestCore({ now: '2024-03-20T12:00:00', env: cloud.env })
after(() => Promise.all([core.stop(), cloud[Symbol.asyncDispose]()]))
await core.login()
await core.storeSchool()

const archive = path.join(core.instance.dataRoot, 'invoice_files', 'mobile', '2024-03')
/**
 * The folder is missing until the first download, which counts as empty. Sorting makes the order
 * independent of the file system.
 */
const archived = () => (existsSync(archive) ? readdirSync(archive).sort() : [])
const ask = (action: string, ...values: unknown[]) =>
  askReimbursement(core, `mobileSync:${action}`, ...values)
/**
 * Ordered by id, so destructured rows come in the order of their import.
 */
const invoices = () => core.sql('SELECT * FROM invoice ORDER BY id')
const column = (sql: string) => selectColumn(core, sql)
const states = () => column('SELECT sync_state FROM mobile_invoice_captures ORDER BY id')
const addBank = (name: string, account: string) =>
  core.sql(
    'INSERT INTO bank_account (payee_name, payee_bank, payee_account) VALUES (?, ?, ?)',
    ...[name, '澄阜农商行', account],
  )
/**
 * Bank and account stand in one string, and the import has to separate them.
 */
const sellerBank = (account: string) => ({ data: { SalerBank: `澄阜银行城关支行 ${account}` } })

beforeEach(async () => {
  // beforeAnswer has to be cleared as well, or a callback of the previous test would run during
  // the next. ignoresOffset isn't reset here.
  Object.assign(cloud, { captures: [], calls: [], troubles: {}, beforeAnswer: undefined })
  for (const table of ['invoice', 'mobile_invoice_captures', 'bank_account'])
    await core.sql(`DELETE FROM ${table}`)
  // Settings that a test stored, such as a tenant, would otherwise steer the later pulls.
  await core.sql(`DELETE FROM app_settings WHERE key LIKE 'mobile.sync.%'`)
  rmSync(archive, { recursive: true, force: true })
})

test('the tenant follows from the unit code', () => {
  // Surrounding blanks, Chinese characters and the slash drop out. A code with nothing left falls
  // back to the demo tenant, and 60 characters are cut to 48 after the prefix.
  assert.deepEqual([' 4401-07 ', '单位A/01', '单位', 'x'.repeat(60)].map(tenantIdFromUnitCode), [
    'unt_4401-07',
    'unt_A01',
    'yvw_kycm',
    `unt_${'x'.repeat(48)}`,
  ])
})

test('an invoice issued by the tax office pays the shop, and the cloud is told so', async () => {
  // The seller is the tax office, and the shop it issued the invoice for stands only in the note.
  cloud.captures = [
    sampleCapture(1, {
      total_amount: '1,234.50',
      seller_name: '国家税务总局澄阜县税务局',
      verify_result: { ...sellerBank('6200000011'), note: '代开企业名称：澄阜县云帆文具店' },
      account_subject: '教具费',
    }),
  ]
  const { pulled, imported, items } = await ask('pull')
  assert.deepEqual([pulled, imported, items], [1, 1, []])
  const [invoice] = await invoices()
  // The payee comes from the note. The account in SalerBank isn't taken over for the shop, so it
  // stays empty and is noted as missing. '1,234.50' is read as 1234.5 despite its comma.
  assert.partialDeepStrictEqual(invoice, {
    payee_name: '澄阜县云帆文具店',
    payee_account: '',
    pay_amount: 1234.5,
    import_status: 'PLATFORM_VERIFIED',
    summary: '支付教具费',
    notes:
      '[代开发票] 发票销方"国家税务总局澄阜县税务局"，实际收款人"澄阜县云帆文具店"。\n' +
      '[银行账号缺失] 收款人"澄阜县云帆文具店"缺少开户行或账号。',
  })
  assert.deepEqual(readFileSync(invoice.file_path), Buffer.from(PNG_BYTES))
  // The ack carries the id of the new invoice as a string, and the payee that was settled on.
  assert.partialDeepStrictEqual(cloud.callsOf('ack')[0].body, {
    desktop_invoice_id: String(invoice.id),
    desktop_result: { payee_type: 'vendor', payee_name: '澄阜县云帆文具店' },
  })
  // One pull hands the subjects to the cloud exactly once.
  assert.equal(cloud.callsOf('subjects').length, 1)
})

test('payee, bank, items and files of a capture', async () => {
  // Two accounts for each payee make the import choose: the person who paid gets 6211, the one
  // added last, while the shop gets the account that its capture names.
  for (const account of ['6210', '6211']) await addBank('顾明山', account)
  await addBank('澄阜县云帆文具店', '6200000001')
  await addBank('澄阜县云帆文具店', '6200000002')
  const itemList = [{ name: '粉笔', unit: '盒', amount: 2, priceAmt: 20, taxAmt: 0 }]
  // In turn: no id, so it can't be fetched; an id with a slash, which must be encoded in the
  // address; an extension that isn't allowed; and no name, so the type must supply the extension.
  const attachments = [
    { id: '' },
    { id: 'a/1', file_name: 'scan.JPG' },
    { id: 'a2', file_name: '发票.exe', mime_type: 'image/png' },
    { id: 'a3', mime_type: 'application/PDF' },
  ]
  // The blanks around the payer must not hinder the match, and the slash in the seller's name must
  // not lead out of the archive folder.
  cloud.captures = [
    sampleCapture(1, { paid_by: ' 顾明山 ', total_amount: '', seller_name: '../店', attachments }),
    sampleCapture(2, { verify_result: { ...sellerBank('6200000002'), itemList }, attachments: [] }),
  ]
  await ask('pull')
  const [advance, direct] = await invoices()
  // Three of the four attachments arrive. The one without an id is reported in the notes and
  // doesn't stop the import.
  assert.partialDeepStrictEqual(advance, {
    payee_type: 'advance',
    payee_account: '6211',
    pay_amount: 101,
    notes:
      '[代付款] 发票销方"../店"，实际收款人"顾明山"。\n' +
      '[手机附件] 已同步 3 个附件，第一张作为发票主文件。\n[附件同步失败] 手机附件1: 缺少附件ID',
  })
  // The slash has become an underscore. Numbering starts at 2 because the failed first attachment
  // keeps its number.
  const name = '2024-03-15_24430000000000090001_.._店_手机附件'
  assert.deepEqual(archived(), [`${name}2.jpg`, `${name}3.bin`, `${name}4.pdf`])
  // The main file is the first one that arrived, not the first one listed.
  assert.equal(advance.file_path, path.join(archive, `${name}2.jpg`))
  assert.deepEqual([direct.payee_account, direct.remark], ['6200000002', '粉笔 盒 2 金额20'])
  // Still the four accounts added above: choosing a known one adds no row.
  assert.equal((await core.sql('SELECT id FROM bank_account')).length, 4)
})

test('without a total, net and tax are added, and the net amount alone is marked', async () => {
  // With the total blank, 100 and 13 make 113. When the tax is blank too, only the 100 is left,
  // and the note asks for a check.
  const withoutTotal = { total_amount: '', amount_without_tax: 100 }
  cloud.captures = [
    sampleCapture(1, { ...withoutTotal, tax_amount: 13 }),
    sampleCapture(2, { ...withoutTotal, tax_amount: '' }),
  ]
  await ask('pull')
  const [whole, net] = await invoices()
  assert.deepEqual([whole.pay_amount, net.pay_amount], [113, 100])
  assert.doesNotMatch(whole.notes, /金额需核对/)
  assert.match(net.notes, /^\[金额需核对\] 云端没有税额/)
})

test('who paid an invoice in advance is noted when its file came first', async () => {
  // The first capture names a person as the one who paid, the second the shop that is already the
  // payee.
  cloud.captures = ['顾明山', '澄阜县云帆文具店'].map((name, index) =>
    sampleCapture(index + 1, { reimburser_name: name }),
  )
  for (const { invoice_no } of cloud.captures)
    await core.sql(
      `INSERT INTO invoice (invoice_no, payee_name, notes) VALUES (?, '澄阜县 云帆文具店', '旧')`,
      String(invoice_no),
    )
  // Linking a capture to an invoice that already exists counts as imported too.
  assert.equal((await ask('pull')).imported, 2)
  // The new note goes in front of the old one. The second invoice stays untouched, because the
  // space in its payee's name makes no difference.
  assert.deepEqual(await column('SELECT notes FROM invoice ORDER BY id'), [
    '[银行账号需核对] "顾明山"扫码登记这张发票由本人垫付，当前收款人是"澄阜县 云帆文具店"，请核对应付给谁\n旧',
    '旧',
  ])
})

test('a push asks whom to pay once a colleague’s scan says that he has paid the bill', async () => {
  // The typed invoice has no code, so the scan with code 0440 still matches it by number.
  const typed = { payee_name: '澄阜县文汇文具店', invoice_code: '' }
  const first = await reimburseInvoices(core, '2024-03-20', [typed], 30)
  // The default is worked out at each call and stands for the first batch.
  const doubts = (batchNo = first.batchNo) => listPushDoubts(core, batchNo)
  const [{ id, invoice_no }] = await invoices()
  assert.deepEqual(await doubts(), [])
  cloud.captures = [sampleCapture(1, { invoice_no, invoice_code: '0440', paid_by: '顾明山' })]
  assert.equal((await ask('pull')).failed, 0)
  // The doubt appears although the batch was made before the scan came in.
  assert.deepEqual(await doubts(), [
    `“顾明山”扫码登记了由本人垫付的发票，本批仍付给“澄阜县文汇文具店”，请核对应付给谁。要付给“顾明山”，请撤销该批，改正发票的收款人，再重新报账。\n澄阜县文汇文具店的发票 ${invoice_no}`,
  ])

  // Whoever pays the shop all the same has decided, also for the rest of the bill.
  const pushed = { batchNo: first.batchNo, success: true }
  await askReimbursement(core, 'reimbursement:markBatchImportPushResult', pushed)
  // Takes 20 of what is left on the bill. The first batch has been pushed to the shop by now,
  // which settles the question for this one.
  const second = await reimburse(core, [id], '2024-03-20', { [id]: { amount: 20 } })
  assert.deepEqual(await doubts(second.batchNo), [])

  // The payee is corrected for what remains, while the second batch still names the shop.
  await askReimbursement(core, 'crud:update', 'invoice', id, { payee_name: '顾 明山' })
  // The invoice and the batch now name different payees, so the doubt returns for the batch that
  // still pays the shop.
  assert.equal((await doubts(second.batchNo)).length, 1)
  // Made after the correction, so it pays the person who scanned. The space in the typed name
  // doesn't count as a difference.
  const third = await reimburse(core, [id], '2024-03-20')
  assert.deepEqual(await doubts(third.batchNo), [])
})

test('an account that replaces the known one is marked for checking', async () => {
  await addBank('澄阜县云帆文具店', '6200000001')
  cloud.captures = [sampleCapture(1, { verify_result: sellerBank('6200000009') })]
  await ask('pull')
  // The note keeps the old number, which the bank table no longer holds.
  assert.deepEqual(await column('SELECT notes FROM invoice'), [
    '[银行账号需核对] 账号不一致：发票"6200000009" vs 历史"6200000001"',
  ])
  // The known row is overwritten, not joined by a second one.
  assert.deepEqual(await column('SELECT payee_account FROM bank_account'), ['6200000009'])
})

test('a renamed shop is paid to the account that stands under its former name', async () => {
  // The space is deliberate: accounts are compared without it, so this is the number that the
  // invoice names.
  await addBank('云帆书屋', '6200 000011')
  cloud.captures = [sampleCapture(1, { verify_result: sellerBank('6200000011') })]
  assert.equal((await ask('pull')).failed, 0)
  const [{ payee_account, notes }] = await invoices()
  assert.equal(payee_account, '6200000011')
  assert.match(notes, /^\[银行账号需核对\] 账号"6200000011"在「银行账号」里的收款人是"云帆书屋"/)
  const accounts = await core.sql('SELECT payee_name, payee_account FROM bank_account')
  // The stored row keeps its former name and spacing, and no second row appears for the new name.
  assert.deepEqual(accounts, [{ payee_name: '云帆书屋', payee_account: '6200 000011' }])
})

test('a scan with another code than the invoice of its number says what to do', async () => {
  // Same number, but both sides have a code and the codes differ, so this isn't taken for the same
  // invoice.
  cloud.captures = [sampleCapture(1, { invoice_no: '00090001', invoice_code: '0440' })]
  await core.sql(`INSERT INTO invoice (invoice_no, invoice_code, seller_name)
    VALUES ('00090001', '0441', '澄桥书店')`)
  assert.equal((await ask('pull')).failed, 1)
  const refusal =
    /00090001 已登记在“澄桥书店”的发票上，.*是 0441，扫码的是 0440。.*再忽略这条扫码记录/
  // Importing by hand is refused as well, with a message that names both codes and the way out.
  await assert.rejects(ask('importCapture', { captureId: 'c1' }), refusal)
})

// Two staff members share the name, so it doesn't tell whose account is meant.
test('a scan by one of two namesakes takes no account, and a typed one replaces none', async () => {
  for (const idCard of ['1', '2'])
    await core.sql(
      `INSERT INTO 人事信息 (姓名, 身份证号码, 人员状态) VALUES ('陶 一', ?, '在职')`,
      idCard,
    )
  await addBank('陶一', '1111')
  // The second capture starts as a mismatch so that the pull leaves it alone. The update below
  // then makes it pending, ready to be imported by hand with a typed account.
  cloud.captures = [
    sampleCapture(1, { paid_by: '陶一' }),
    sampleCapture(2, { paid_by: '陶一', status: 'buyer_mismatch' }),
  ]
  await ask('pull')
  await core.sql(`UPDATE mobile_invoice_captures SET status = 'pending', sync_state = 'pending'
    WHERE id = 'c2'`)
  await ask('importCapture', { captureId: 'c2', payeeBank: '支行', payeeAccount: '2222' })
  // The known account 1111 isn't used for the scan, since it might belong to the other namesake.
  assert.deepEqual(await column('SELECT payee_account FROM invoice ORDER BY id'), ['', '2222'])
  const known = await column('SELECT payee_account FROM bank_account ORDER BY id')
  // The typed account is added beside the known one instead of replacing it.
  assert.deepEqual(known, ['1111', '2222'])
  // beforeEach doesn't clear the staff table, so the namesakes have to go here.
  await core.sql(`DELETE FROM 人事信息 WHERE 姓名 = '陶 一'`)
})

// 6202 is one of the seller's accounts and is kept. 6299 isn't, so the payment goes to 6201
// instead.
for (const [shown, paid] of [
  ['6202', '6202'],
  ['6299', '6201'],
])
  test(`a direct payment that names ${shown} goes to the seller's own ${paid}`, async () => {
    for (const account of ['6201', '6202']) await addBank('澄阜县云帆文具店', account)
    // The mismatch keeps the pull from importing it, so that importCapture can do so with a chosen
    // account.
    cloud.captures = [sampleCapture(1, { status: 'buyer_mismatch' })]
    await ask('pull')
    await core.sql(`UPDATE mobile_invoice_captures SET status = 'pending', sync_state = 'pending'`)
    await ask('importCapture', { captureId: 'c1', payeeType: 'vendor', payeeAccount: shown })
    assert.deepEqual(await column('SELECT payee_account FROM invoice'), [paid])
  })

test('a failed insert leaves neither invoice nor files, and is tried again', async () => {
  // Makes the import fail when it stores the seller's account, to show that the other writes go
  // with it.
  await core.sql(`CREATE TEMP TRIGGER refuse BEFORE INSERT ON bank_account
    BEGIN SELECT RAISE(ABORT, '写入失败'); END`)
  cloud.captures = [sampleCapture(1, { verify_result: sellerBank('6200000011') })]
  assert.partialDeepStrictEqual(await ask('pull'), { imported: 0, failed: 1 })
  // The state must still be pending, since that is what lets the next pull try again.
  assert.deepEqual([await invoices(), archived(), await states()], [[], [], ['pending']])
  await core.sql('DROP TRIGGER refuse')
  assert.equal((await ask('pull')).imported, 1)
  assert.deepEqual(await column('SELECT source FROM bank_account'), ['mobile_sync'])
})

test('overlapping imports make one invoice, and none of a capture ignored meanwhile', async () => {
  // Without invoice numbers, a repeated import can't be recognised by the number.
  cloud.captures = [sampleCapture(1, { invoice_no: '' }), sampleCapture(2, { invoice_no: '' })]
  // Ignores the second capture during the second download, when an import is already under way.
  cloud.beforeAnswer = () => cloud.callsOf('download').length === 2 && ask('ignoreCapture', 'c2')
  await Promise.all([ask('pull'), ask('pull'), ask('recover')])
  // Three overlapping runs leave one invoice and one file; nothing remains of the ignored capture.
  assert.deepEqual([(await invoices()).length, archived().length], [1, 1])
  assert.deepEqual(await states(), ['imported', 'ignored'])
})

test('mismatched, ignored and unacknowledged captures stay what they are', async () => {
  const mismatch = { status: 'buyer_mismatch', buyer_name: '乙校' }
  cloud.captures = [sampleCapture(1), sampleCapture(2, mismatch), sampleCapture(3, mismatch)]
  // The invoice stays imported when the ack fails; that only counts as a warning.
  cloud.troubles = { ack: 'fails', subjects: 'fails' }
  assert.partialDeepStrictEqual(await ask('pull'), { imported: 1, ackWarnings: 1, mismatched: 2 })
  await assert.rejects(ask('importCapture', { captureId: 'c2' }), /待入库记录不存在或已处理/)
  await ask('ignoreCapture', 'c3')
  // The cloud now offers the ignored capture as pending, but the local decision to ignore it
  // stands.
  cloud.captures[2].status = 'pending'
  assert.equal((await ask('pull')).imported, 0)
  // The unacknowledged capture isn't imported a second time, and its ack has failed again.
  assert.deepEqual(await states(), ['ack_failed', 'buyer_mismatch', 'ignored'])
})

test('of the demo tenant only this unit’s captures come, unless a tenant is set', async () => {
  // The space in the first buyer's name doesn't keep it from matching the unit.
  cloud.captures = [
    sampleCapture(1, { tenant_id: 'yvw_kycm', buyer_name: '澄阜县 实验小学' }),
    sampleCapture(2, { tenant_id: 'yvw_kycm', buyer_name: '乙校' }),
  ]
  await core.sql(
    `INSERT INTO app_settings (key, value) VALUES ('mobile.sync.tenantId', 'unt_440101')`,
  )
  // A tenant set by hand shuts out the demo tenant, even for captures of this unit.
  assert.equal((await ask('pull')).pulled, 0)
  await core.sql(`DELETE FROM app_settings WHERE key = 'mobile.sync.tenantId'`)
  assert.partialDeepStrictEqual(await ask('pull'), { pulled: 1, imported: 1, ackWarnings: 0 })
  // The picture arrives too, because it is fetched with the tenant of the capture rather than the
  // configured one.
  assert.equal(archived().length, 1)
})

test('a recovery walks the pages, reuses known invoices, and ends when the offset is ignored', async (t) => {
  // beforeEach leaves this switch alone, so it has to be turned back even when the test fails.
  t.after(() => Object.assign(cloud, { ignoresOffset: false }))
  const created_at = '2024-03-15T08:00:00Z'
  // One more than the 200 that the first recovery brings in, so the last capture needs a second
  // page.
  cloud.captures = Array.from({ length: 201 }, (_, index) =>
    sampleCapture(index, { status: 'imported', attachments: [], created_at }),
  )
  await core.sql(
    `INSERT INTO invoice (invoice_no, invoice_code) VALUES ('24430000000000090007', '04')`,
  )
  cloud.ignoresOffset = true
  // An ignored offset brings the same page again, and the walk must end there. The reused invoice
  // is among the 200: 199 are new and one was known.
  assert.partialDeepStrictEqual(await ask('recover'), { imported: 200, reusedExisting: 1 })
  cloud.ignoresOffset = false
  // All 201 are read again, but only the one still missing is imported.
  assert.partialDeepStrictEqual(await ask('recover'), { pulled: 201, imported: 1 })
  const times = (await invoices()).map((invoice) => invoice.created_at)
  // The last invoice carries the time of its capture, not that of the test clock.
  assert.deepEqual([times.length, times.at(-1)], [201, created_at])
})

test('after a time-out the other captures wait for the next pull', async () => {
  cloud.captures = [sampleCapture(1), sampleCapture(2)]
  // The ack gets no answer at all, which unlike a refusal ends the run.
  cloud.troubles = { ack: 'silent' }
  assert.partialDeepStrictEqual(await ask('pull'), { imported: 1, ackWarnings: 1, failed: 0 })
  // The second capture wasn't tried, so it is pending and doesn't count as failed.
  assert.deepEqual(await states(), ['ack_failed', 'pending'])
})

test('a sync need not wait for a file that is on its way', async () => {
  cloud.captures = [sampleCapture(1)]
  // The request is made while the download waits. If the pull kept other work out for that long,
  // the two would block each other.
  cloud.beforeAnswer = (name) => name === 'download' && core.request('sync:list-conflicts')
  await ask('pull')
  assert.equal(archived().length, 1)
})

test('an upload adds the chosen file to the capture', async () => {
  // A mismatch stays in the list without becoming an invoice, so there is something to upload to.
  cloud.captures = [sampleCapture(1, { status: 'buyer_mismatch', attachments: [] })]
  await ask('pull')
  // No file has been queued for the dialog yet, so it counts as cancelled.
  assert.deepEqual(await ask('uploadAttachment', 'c1'), { canceled: true })
  const file = path.join(core.root, '发票.ofd')
  // More than three chunks of 64 KiB, which make 196,608 bytes, so the body goes out in four
  // pieces and the size below shows that they were joined correctly.
  writeFileSync(file, Buffer.alloc(200_000, 1))
  await core.queueDialogs(file)
  assert.equal((await ask('uploadAttachment', 'c1')).items[0].attachment_count, 1)
  const { name, type, size } = cloud.callsOf('upload')[0].body.file as File
  assert.deepEqual([name, type, size], ['发票.ofd', 'application/octet-stream', 200_000])
})

test('a change of the subjects reaches the cloud', async () => {
  await askReimbursement(core, 'crud:insert', 'accountSubject', { name: '教具费', sort_order: '3' })
  // The insert doesn't wait for the cloud, so the call has to be waited for. The typed '3' arrives
  // as a number.
  const { body } = await eventually(() => cloud.callsOf('subjects')[0])
  assert.partialDeepStrictEqual(body.subjects, [{ name: '教具费', sort_order: 3, is_common: 0 }])
})

test('failures are told without the token, and no password is logged', async () => {
  cloud.troubles = { pull: 'no JSON', accounts: 'fails' }
  // An answer that can't be read gives no reason, so the label and the status stand in for it.
  await assert.rejects(ask('pull'), { message: '手机同步失败：502' })
  // This reason comes from the cloud and quotes the token, which is masked before it is shown.
  await assert.rejects(ask('listAccounts'), { message: '服务繁忙 Bearer ***' })
  await ask('saveAccount', {
    username: '13900000001',
    displayName: '顾明山',
    password: 'hush-hush',
  })
  // The log is checked for the token as well as for the password just sent.
  assert.doesNotMatch(await core.log(), /sample-desktop-token|hush-hush/)
})

test('without address or token nothing is sent; a unit code may hold Chinese', async () => {
  // Its own core, since the shared one is already configured. The address of the other sync is set
  // on purpose: it must not serve for the phone.
  await using other = await startTestCore({ env: { PJXT_SYNC_SERVER_URL: cloud.url } })
  await other.login()
  const pull = () => askReimbursement(other, 'mobileSync:pull')
  const set = (name: string, value: string) =>
    other.sql('INSERT INTO app_settings (key, value) VALUES (?, ?)', `mobile.sync.${name}`, value)
  await assert.rejects(pull(), { message: '未配置手机同步服务地址' })
  // The trailing slash must not spoil the addresses built from it.
  await set('captureServerUrl', `${cloud.url}/`)
  await assert.rejects(pull(), { message: '未配置手机同步凭据' })
  // Both refusals came before any request was made.
  assert.equal(cloud.calls.length, 0)
  await set('desktopToken', cloud.token)
  await set('tenantCode', '单位A/01')
  await pull()
  // The pull succeeds although the code can't stand in a header as it is, and the tenant is
  // derived from what remains of it.
  assert.equal(cloud.calls[0].tenant, 'unt_A01')
})
