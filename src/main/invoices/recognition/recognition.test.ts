/*
 * Runs the recognition of whole files against a started core, from the dropped file to the stored
 * row, the archive and the events. The tests share one core and database and depend on their
 * order: the invoice stored by the first is record #1, which later ones refer to. Most files go
 * through register(), which drops the bytes under a name and has them recognized; the last test
 * uses the queue instead.
 */
import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { after, test } from 'node:test'
import { startTestCore } from '../../../../tests/support/core.ts'
import {
  classicInvoiceLines,
  inventInvoice,
  ofdBytes,
  PNG_BYTES,
  pdfBytes,
  pdfOfLines,
  zipBytes,
} from '../../../../tests/support/invoice-files.ts'
import {
  askReimbursement,
  dropInvoiceFile,
  nextEvent,
  recognize,
} from '../../../../tests/support/invoices.ts'

/**
 * The fixed clock decides the archive folder: 2025-03 comes from this day, while the file name
 * there starts with the invoice's own date in 2024.
 */
const core = await startTestCore({ now: '2025-03-10T09:00:00' })
after(() => core.stop())
await core.login()
// The tax office has an account on purpose, so that the proxy test would notice if it were given
// to the payee.
await core.sql(`
  INSERT INTO bank_account (payee_name, payee_bank, payee_account)
  VALUES ('澄阜县云帆文具店', '澄阜农商银行', '620011'), ('澄阜县税务局', '国库', '990099')`)

const ask = (action: string, ...values: unknown[]) =>
  askReimbursement(core, `invoice:${action}`, ...values)
const register = async (name: string, bytes: Buffer) =>
  recognize(core, await dropInvoiceFile(core, name, bytes))

test('an invoice registers itself once; the same file is set aside, its twin waits', async () => {
  const bytes = await ofdBytes(inventInvoice())
  const { reason, invoiceData: row, filePath } = await register('a.OFD', bytes)
  assert.equal(reason, '已自动入库（OFD/PDF解析）')
  assert.deepEqual(
    [row.import_status, row.payee_bank, row.payee_account, row.pay_amount, row.total_amount_cn],
    ['AUTO_LOCAL_VERIFIED', '澄阜农商银行', '620011', 113, null],
  )
  // The dot after 2025-03 matches the path separator of either platform. The extension has become
  // lower case, though the file was dropped as a.OFD.
  assert.match(row.file_path, /2025-03.2024-03-05_24442000000012345678_澄阜县云帆文具店\.ofd$/)
  assert.deepEqual([readFileSync(row.file_path), existsSync(filePath)], [bytes, false])

  // The same bytes under another name are caught by the fingerprint, before any reading. The file
  // is then renamed, as the next assertion shows.
  assert.equal((await register('a.ofd', bytes)).reason, '已存在重复发票（按文件指纹匹配 → #1）')
  assert.match(readdirSync(path.dirname(filePath)).join(), /a_\d+\.ofd\.duplicate/)
  assert.equal((await ask('parseFile', row.file_path)).existing.id, 1)

  // A PDF of the same invoice has other bytes, so the fingerprint does not find it and the
  // comparison of payee, date and amount does. Asking again for the same path returns the short
  // reason that was kept.
  const twin = await register('a.pdf', pdfBytes(inventInvoice()))
  assert.equal(twin.reason, '疑似重复：收款人或销方、开票日期、金额与记录 #1 一致，请人工确认')
  assert.equal((await recognize(core, twin.filePath)).reason, '疑似重复(#1)')
  // A total of 5.00 gets past the comparison of amounts, so that only the invoice number is left
  // to give the duplicate away.
  const sameNumber = await ofdBytes(inventInvoice(0, { total: '5.00' }))
  assert.equal((await register('b.ofd', sameNumber)).duplicateOf.layer, 'invoice_no')
})

test('the payee of an invoice issued by proxy never gets the tax office’s account', async () => {
  const invoice = inventInvoice(1, {
    seller: '澄阜县税务局',
    sellerBank: '国库 990099',
    item: '*劳务*门窗维修',
    remarks: '代开企业名称：顾明山；代开企业税号：1',
  })
  // The payee has to come from the remarks, where the proxy invoice names the one it was issued
  // for. Nobody of that name has an account, so bank and account stay null although the seller's
  // are known.
  const { invoiceData: row } = await register('proxy.pdf', pdfOfLines(classicInvoiceLines(invoice)))
  assert.deepEqual(
    [row.payee_name, row.payee_bank, row.payee_account, row.import_status, row.summary, row.notes],
    [
      '顾明山',
      null,
      null,
      'PENDING_PAYEE',
      '支付维修（护）费',
      '[银行账号缺失] 收款人"顾明山"无银行账号信息',
    ],
  )
})

/**
 * The two totals around 5000 fix the limit: 5000.01 asks for the platform, while exactly 5000.00
 * does not. The credit note has a negative total and so cannot take the short way for structured
 * files.
 */
const waiting: [name: string, bytes: Buffer, reason: string][] = [
  ['photo.png', PNG_BYTES, '需人工处理: 缺销售方、缺金额、缺发票号'],
  ['large.pdf', pdfOfLines(['价税合计 ¥5000.01']), '需平台查验: 缺销售方、缺发票号'],
  ['small.pdf', pdfOfLines(['价税合计 ¥5000.00']), '需人工处理: 缺销售方、缺发票号'],
  ['no-total.pdf', pdfOfLines(['名称：澄阜县 云帆文具店']), '金额待复核: 缺金额、缺发票号'],
  [
    'credit-note.pdf',
    pdfBytes(inventInvoice(2, { total: '-113.00', words: '（负数）壹佰壹拾叁圆整' })),
    '需人工处理: 收款人未匹配',
  ],
  [
    'too-much-text.ofd',
    await zipBytes({ 'a.xml': `<a>${'字'.repeat(1e6)}</a>` }),
    '文件里的文字超过 100 万字，不像正常的发票，没有读取。请核对来源，确认是发票后手工录入',
  ],
]
for (const [name, bytes, reason] of waiting)
  test(`${name} waits with its reason`, async () => {
    const result = await register(name, bytes)
    assert.deepEqual([result.status, result.reason], ['manual-needed', reason])
    const [newest] = await ask('getPendingFiles')
    assert.deepEqual([newest.name, newest.parse_reason], [name, reason])
    assert.ok(existsSync(newest.path))
    // What is kept for a pending file must stay small, even for the one with a million characters.
    assert.ok(JSON.stringify(newest).length < 10_000)
  })

test('a kept result is classified again under new rules, and read again by a new engine', async () => {
  // The kept reading and the kept row disagree on the seller, so the result shows which of the two
  // was used.
  const merged = { sellerName: '云帆书店', totalAmount: '8.00' }
  const parsedData = { seller_name: '旧', ocr_raw: JSON.stringify({ merged, sources: {} }) }
  const keepAndRecognize = async (name: string, versions: object) => {
    // The name also serves as the content, which gives each file its own fingerprint and its own
    // kept result.
    const filePath = await dropInvoiceFile(core, name, name)
    await ask('savePendingFileState', { filePath, parsedData, ...versions })
    return recognize(core, filePath)
  }
  assert.equal((await keepAndRecognize('1.png', {})).reason, '已有识别结果（缓存）')
  // Another engine version discards the kept reading. The file holds no picture, so reading it
  // anew finds no seller.
  assert.match((await keepAndRecognize('2.png', { ocrEngineVersion: '旧' })).reason, /缺销售方/)
  // Another rule version keeps the reading and only decides again: the seller and the 8.00 come
  // from merged, not from the old row.
  const { reason, invoiceData } = await keepAndRecognize('3.png', { ruleVersion: '旧' })
  assert.deepEqual(
    [reason, invoiceData.payee_name, invoiceData.pay_amount],
    ['已自动入库（缓存入库(待确认收款人)）', '云帆书店', 8],
  )
})

test('a failed insert leaves the file where it is and no copy in the archive', async () => {
  const [{ file_path }] = await core.sql('SELECT file_path FROM invoice WHERE id = 1')
  // Taken before the attempt, so that a copy left behind would show up as a difference.
  const archived = readdirSync(path.dirname(file_path))
  await core.sql(`CREATE TRIGGER full BEFORE INSERT ON invoice BEGIN SELECT RAISE(FAIL, '满'); END`)
  const { reason, filePath } = await register('full.ofd', await ofdBytes(inventInvoice(3)))
  // Dropped before the assertions, since a failing one would otherwise leave the trigger to spoil
  // the next test.
  await core.sql('DROP TRIGGER full')
  assert.match(reason, /^入库失败：.*满/)
  assert.deepEqual([readdirSync(path.dirname(file_path)), existsSync(filePath)], [archived, true])
})

test('the queue takes a path once, keeps the order and goes on after a failure', async () => {
  const good = await dropInvoiceFile(core, 'next.ofd', await ofdBytes(inventInvoice(4)))
  // Events of earlier tests are still in the list, so the search starts behind them.
  const from = core.events.length
  // Sent at once, so that the file cannot be done before it is asked for again.
  const answers = await Promise.all(
    [`${good}.gone`, good, good, core.root].map((file) =>
      core.request('reimbursement:invoice:enqueueProcess', file),
    ),
  )
  // The path that does not exist is accepted here and fails only when its turn comes. The repeated
  // path and the one outside the permitted folders are refused at once.
  assert.deepEqual(
    answers.map(({ error }) => error),
    [undefined, undefined, '已在队列', '待识别文件不在允许的目录范围内'],
  )
  const first = await nextEvent(core, 'invoice:processItemDone', from)
  // Finds the first event by identity and goes on behind it, or the second search would return the
  // same event again.
  const afterFirst = core.events.findIndex(({ payload }) => payload === first) + 1
  const second = await nextEvent(core, 'invoice:processItemDone', afterFirst)
  assert.deepEqual([first.status, second.status], ['error', 'auto-saved'])
})
