/*
 * Drops register workbooks into the watched folder of one running core and compares the rows,
 * counts and messages that come back. Tests about storing, moving or repeats go through scan and
 * read the invoice table. Those about which amount or table is read call readWorkbookBuffer and
 * extractInvoiceWorkbookRows directly, without the core. The database and the core's clock are
 * shared by the whole run, so tests tell their bills apart by payee or subject, and a clock moved
 * by one test stays moved for the next.
 */
import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import path from 'node:path'
import { after, test } from 'node:test'
import { utils, write } from '@e965/xlsx'
import excel from 'exceljs'
import { startTestCore } from '../../../../tests/support/core.ts'
import { REGISTER_HEADER, registerBytes } from '../../../../tests/support/invoice-files.ts'
import { askReimbursement, dropInvoiceFile, nextEvent } from '../../../../tests/support/invoices.ts'
import { workbookBytes } from '../../../../tests/support/workbooks.ts'
import { softDuplicateQueryOf } from '../../../shared/invoices/soft-duplicates.ts'
import type { StoredRow } from '../../../shared/reimbursement/tables.ts'
import { readWorkbookBuffer } from '../../workbooks/index.ts'
import { extractInvoiceWorkbookRows } from './lines.ts'
import { shouldRouteToInvoiceWorkbook } from './sheet.ts'

// West of Greenwich, where a date cell read as a moment would fall on the day before.
const core = await startTestCore({ now: '2025-03-10T09:00:00', env: { TZ: 'America/Lima' } })
after(() => core.stop())
await core.login()

/**
 * Puts the file into the watched folder, asks for a scan and waits for the import's result. The
 * import reports by an event, so the answer to the scan request is not what a test needs.
 */
async function scan(name: string, bytes: Buffer) {
  // Counted before the file is dropped, so that the wait below begins behind the events of earlier
  // scans and cannot end with one of their results.
  const from = core.events.length
  await dropInvoiceFile(core, name, bytes)
  await askReimbursement(core, 'invoice:scanWatchDir')
  return nextEvent(core, 'invoice:processItemDone', from)
}
/**
 * The name must match exactly as stored, and the tests take the rows by position, earliest import
 * first.
 */
const invoicesOf = (payee: string) => core.sql('SELECT * FROM invoice WHERE payee_name = ?', payee)

test('good lines become invoices, filled from the dictionaries; the others are counted', async () => {
  // The account's owner is written with a blank and full-width brackets, the lines below without
  // the blank and with plain ones. Finding 620011 for them shows that neither difference matters.
  await core.sql(
    `INSERT INTO bank_account (payee_name, payee_account) VALUES ('云帆 文具（长沙）', '620011')`,
  )
  // The header is row 1, so the first line is row 2. Rows 2 and 3 are good, one with its date as
  // serial 45721, which is 2025-03-05, the other with 20250305. Row 4 is empty. Rows 5 to 7 are
  // the three skipped: zero, a negative amount in brackets, and no date.
  const lines = [
    ['云帆文具(长沙)', '办公 费', '￥1,234.5', { t: 'n' as const, v: 45721, z: 'yyyy-mm-dd' }],
    ['云帆文具(长沙)', '办公费', 1234.5, 20250305],
    [],
    ['云帆文具(长沙)', '办公费', 0, 20250305],
    ['云帆文具(长沙)', '办公费', '(100.00)', 20250305],
    ['云帆文具(长沙)', '办公费', 5],
  ]
  const header = ['收款人姓名（必填）', '记账科目*', '支付金额：', '开票日期']
  // A repeated header and a row of column numbers, as on a second printed page. Neither is
  // imported or counted as skipped.
  lines.push(header, [1, 2, 3, 4])
  const result = await scan('登记.xlsx', registerBytes(lines, header))
  assert.deepEqual(
    [result.status, result.importedCount, result.skippedCount, result.dateIssues],
    [
      'excel-imported',
      2,
      3,
      [{ rowNumber: 7, message: '请填写开票日期（8 位数字，如 20260915）' }],
    ],
  )
  assert.match(result.movedTo, /已导入.登记\.xlsx$/)
  assert.ok(existsSync(result.movedTo))
  const [first, second] = await invoicesOf('云帆文具(长沙)')
  // Both good lines have the same payee, date and amount once they are read, so the second is
  // marked as a repeat of the first, although they come from the same register.
  assert.deepEqual(
    [
      first.invoice_date,
      first.pay_amount,
      first.payee_account,
      first.summary,
      second.dup_warning_id,
    ],
    ['2025-03-05', 1234.5, '620011', '支付办公费', first.id],
  )
})

test('an amount counts as the cell holds it, and an account that lost digits is not taken', async () => {
  // The first amount shows as 1,235 and the second with 元 behind it, yet 1234.56 and 88 are
  // stored. The 15 digits of the first account fit a number exactly. 6.2e18 lies above 2^53, where
  // neighbouring integers share one value, so it is not taken.
  const lines = [
    ['陶一', '办公费', { t: 'n' as const, v: 1234.56, z: '#,##0' }, 20250305, 622202123456789],
    ['陶一', '办公费', { t: 'n' as const, v: 88, z: '0.00"元"' }, 20250305, 6.2e18],
  ]
  await scan('格式.xlsx', registerBytes(lines, [...REGISTER_HEADER, '账号']))
  const [first, second] = await invoicesOf('陶一')
  assert.deepEqual(
    [first.pay_amount, first.payee_account, second.pay_amount, second.payee_account],
    [1234.56, '622202123456789', 88, null],
  )
  // The bill is still imported. The note tells the user to check the account, since an empty field
  // alone would not say why it is missing.
  assert.match(second.notes, /^\[银行账号需核对\].*末几位已丢失/)
})

test('a register fills in no account where two colleagues share the name', async () => {
  await core.sql(`INSERT INTO bank_account (payee_name, payee_account) VALUES ('陶三', '1111')`)
  const add = (status: string) =>
    core.sql(`INSERT INTO 人事信息 (姓名, 人员状态) VALUES ('陶 三', ?)`, status)
  // Each call imports one more bill for the same payee, so the last row is the one just stored.
  const accountAfter = async (name: string) => {
    await scan(name, registerBytes([['陶三', '办公费', 5, 20250305]]))
    return (await invoicesOf('陶三')).at(-1)?.payee_account
  }
  await add('在职')
  // A colleague marked 调出 does not make the name ambiguous, so 1111 is still filled in. One marked
  // 退休 does, and then the account stays empty rather than going to the wrong person.
  await add('调出')
  assert.equal(await accountAfter('一.xlsx'), '1111')
  await add('退休')
  assert.equal(await accountAfter('二.xlsx'), null)
})

test('of several columns for payee and amount, those count that say what is paid to whom', async () => {
  const header = ['收款单位', '收款单位账号', '收款人开户行', '金额', '支付金额', '实际收款人']
  // The first line pays 350 to 陶二, who stands under 实际收款人. The second leaves 支付金额 and 实际收款人 empty,
  // the third has “-” and “/” there, and both fall back to 收款单位 and 金额.
  const lines = [
    ['澄宾馆', '880001', '城东支行', 480, 350, '陶二', '差旅费', 20250305, '叁佰伍拾元整'],
    ['澄饭店', '880002', '城西支行', 90, '', '', '差旅费', 20250305, '玖拾元整'],
    ['澄茶社', '880003', '城西支行', 20, '-', '/', '差旅费', 20250305],
  ]
  const further = ['记账科目', '开票日期', '支付金额（大写）']
  await scan('垫付.xlsx', registerBytes(lines, [...header, ...further]))
  const stored = await core.sql(`
    SELECT payee_name, pay_amount, payee_bank, payee_account
    FROM invoice
    WHERE reimbursement_subject = '差旅费'`)
  // 陶二 gets no account, because 880001 stands under 收款单位账号 and so belongs to the hotel. The other
  // two are paid as 收款单位 and keep theirs.
  assert.deepEqual(stored.map(Object.values), [
    ['陶二', 350, '城东支行', null],
    ['澄饭店', 90, '城西支行', '880002'],
    ['澄茶社', 20, '城西支行', '880003'],
  ])
})

test('merged cells hold for each line, an amount once; of the others those with an amount are named', async () => {
  const sheet = utils.aoa_to_sheet([
    ['记账科目', '收款人姓名', '开票日期', '支付金额', '摘要'],
    ['差旅费', '澄山宾馆', 20250305, 100, '住宿'],
    ['', '', '', 20, '早餐'],
    ['', '', '', 50, '会议室'],
    ['', '', '', '', '投影'],
    ['', '本页小计', '', 170],
    ['办公费', '', 20250305, 7],
    ['', '澄山书店', 'x', '8元'],
    ['合 计', '', '', 185],
    ['制表人', '沈四', '', '日期：2025年3月5日'],
  ])
  // Subject, payee and date hold for each row they cover. D4:D5 is one amount of 50 for two rows:
  // row 4 gets it, and row 5 becomes no second bill.
  sheet['!merges'] = ['A2:A6', 'B2:B5', 'C2:C6', 'D4:D5'].map(utils.decode_range)
  const book = { SheetNames: ['发票登记'], Sheets: { 发票登记: sheet } }
  const result = await scan('合并.xlsx', write(book, { type: 'buffer' }))
  assert.deepEqual(
    (await invoicesOf('澄山宾馆')).map((it) => [
      it.pay_amount,
      it.summary,
      it.reimbursement_subject,
      it.invoice_date,
    ]),
    [
      [100, '住宿', '差旅费', '2025-03-05'],
      [20, '早餐', '差旅费', '2025-03-05'],
      [50, '会议室', '差旅费', '2025-03-05'],
    ],
  )
  assert.equal(result.skippedCount, 3)
  // Row 7 lies below the merged payee and row 8 below the merged subject, so neither inherits what
  // it lacks. The subtotal, the total and the clerk's line are not named, although the first two
  // have amounts.
  assert.deepEqual(result.incompleteLines, [
    { rowNumber: 7, message: '缺少收款人' },
    { rowNumber: 8, message: '缺少记账科目、有效的开票日期、大于零的金额（现为“8元”）' },
  ])
})

test('within merged cells a bill may count what was bought, and a total its bills', async () => {
  // A number of books or people describes a purchase. A number of 张 or of receipts, as in the list
  // below, describes the bills above it and marks a total.
  const bills = ['共计20本书', '合计3人培训', '纸']
  const totals = ['小计', '合计金额', '合计2张', '合计3张发票', '共计3张小票']
  const sheet = utils.aoa_to_sheet([
    ['收款人', '记账科目', '开票日期', '摘要', '金额'],
    ['澄桥书店', '办公费', 20250305],
  ])
  const lines = [...bills, ...totals].map((summary) => [summary, 5])
  utils.sheet_add_aoa(sheet, lines, { origin: 'D2' })
  // The ranges cover rows 2 to 9, one for each of the three bills and five totals. A longer list
  // needs longer ranges, or its last lines have no payee.
  sheet['!merges'] = ['A2:A9', 'B2:B9', 'C2:C9'].map(utils.decode_range)
  const book = { SheetNames: ['发票登记'], Sheets: { 发票登记: sheet } }
  const result = await scan('合计.xlsx', write(book, { type: 'buffer' }))
  const stored = await invoicesOf('澄桥书店')
  assert.deepEqual(
    stored.map(({ summary }) => summary),
    bills,
  )
  // Totals are left out silently; they do not count as skipped lines.
  assert.equal(result.skippedCount, 0)
})

/**
 * Below each of these headers stand 100, 13 and 113. In the first and last, 金额 is the price
 * without tax only because another column holds the sum of both.
 */
const priceColumns: [header: string[], paid: number, withoutTax: number | null][] = [
  [['金额', '税额', '价税合计'], 113, 100],
  [['金额（不含税）', '税额', '金额（含税）'], 113, 100],
  [['不含税金额', '税额', '含税金额'], 113, 100],
  [['金额', '税额', '合计'], 113, 100],
]
for (const [header, paid, withoutTax] of priceColumns)
  test(`of ${header.join('、')}, ${paid} is paid, and a line once stored with 100 is known again`, async () => {
    // The joined header makes a payee of its own for each case, so the bill stored beforehand is
    // row 0 and the imported one is row 1.
    const payee = header.join('')
    const earlier = { payee_name: payee, invoice_date: '2025-03-05', pay_amount: 100 }
    const id = await askReimbursement(core, 'crud:insert', 'invoice', earlier)
    const lines = [[payee, '办公费', 20250305, 100, 13, 113]]
    await scan('税.xlsx', registerBytes(lines, ['收款人', '记账科目', '开票日期', ...header]))
    const stored = (await invoicesOf(payee))[1]
    // 113 is paid, but 100 is kept as the amount without tax. Through it the line is matched with
    // the earlier bill, whose paid amount was 100.
    assert.deepEqual(
      [stored.pay_amount, stored.amount, stored.dup_warning_id],
      [paid, withoutTax, id],
    )
  })

test('a price is found by the names below a 金额 that stands above several columns', async () => {
  const header = ['收款人', '记账科目', '开票日期', '金额']
  // The first of these lines is the second row of the header. Its names stand below 金额 and the
  // empty cells to its right, and the last of them, 含税, leads to 113.
  const lines = [
    ['', '', '', '不含税', '税率', '税额', '含税'],
    ['澄水书店', '办公费', 20250305, 100, 0.13, 13, 113],
  ]
  await scan('两行表头.xlsx', registerBytes(lines, header))
  assert.equal((await invoicesOf('澄水书店'))[0].pay_amount, 113)
})

test('of a total that several payees share, each gets his own bill with its tax', async () => {
  // The merged 339 is 100 + 13 + 200 + 26 and spans two payees, so it is split into 113 and 226.
  // The merged 300 covers 100, 200 and 50, which make 350. That the first two alone make 300 must
  // not count, so none of the three is stored.
  const sheet = utils.aoa_to_sheet([
    ['收款人', '记账科目', '开票日期', '金额', '税额', '合计', '实付金额'],
    ['澄溪书店', '办公费', 20250305, 100, 13, 339, 339],
    ['澄溪饭店', '办公费', 20250305, 200, 26],
    // The first two come to it by chance.
    ['澄溪饭店', '办公费', 20250306, 100, '', '', 300],
    ['澄溪饭店', '办公费', 20250306, 200],
    ['澄溪饭店', '办公费', 20250306, 50],
  ])
  sheet['!merges'] = ['F2:F3', 'G2:G3', 'G4:G6'].map(utils.decode_range)
  const book = { SheetNames: ['发票登记'], Sheets: { 发票登记: sheet } }
  await scan('共用合计.xlsx', write(book, { type: 'buffer' }))
  const stored = [...(await invoicesOf('澄溪书店')), ...(await invoicesOf('澄溪饭店'))]
  assert.deepEqual(
    stored.map(({ pay_amount }) => pay_amount),
    [113, 226],
  )
})

/**
 * What one line holds below the amount columns, in the order of the names in the header string,
 * with '' for an empty cell. A value may pay several lines: 82 beside 32 is 32 + 50, so both are
 * paid. 280 beside 100 and 200 matches no sum, so neither is.
 */
type Bill = (number | string)[]
/** One of each kind that was once paid wrongly. What isn't paid is named: the sheet leaves it open. */
const sheets: [header: string, bills: Bill[], paid: number[]][] = [
  // Its name says what is paid.
  [
    '金额 支付金额',
    [
      [32, 82],
      [50, ''],
      [70, 70],
    ],
    [32, 50, 70],
  ],
  [
    '金额 支付金额',
    [
      [100, 280],
      [200, ''],
    ],
    [],
  ],
  [
    '应付金额 核减 实付金额',
    [
      [500, 50, 450],
      [80, '', 0],
      [60, 60, 0],
    ],
    [450],
  ],
  ['实付金额 扣税', [[960, 40]], [960]],
  [
    '发票金额 实付金额',
    [
      [100, '待定'],
      [90, '#REF!'],
      [85, '约80元'],
      [80, '同意'],
    ],
    [80],
  ],
  [
    '金额 小计 实付金额',
    [
      [100, 300, 300],
      [200, '', ''],
    ],
    [100, 200],
  ],
  ['金额 学校承担比例 学校承担金额', [[200, 0.75, 150]], [150]],
  ['金额 个税 应发合计', [[960, 40, 1000]], [960]],
  ['教材费 运费 优惠 合计', [[450, 100, 50, 500]], [500]],
  ['本次支付金额 已付金额 合计', [[300, 700, 1000]], [300]],
  [
    '金额 已付金额 支付金额',
    [
      [500, 200, 300],
      [400, 150, ''],
    ],
    [300],
  ],
  ['总金额 已付金额 金额 税额', [[6000, 2000, 1130, 130]], [1130]],
  ['报销合计 冲借款 补付金额', [[964, 500, 464]], []],
  // It says what was claimed, and what was decided.
  [
    '发票金额 核准金额',
    [
      [113, 110],
      [480, 500],
    ],
    [110],
  ],
  [
    '核定金额 报销金额',
    [
      [600, 580],
      [300, 300],
    ],
    [580, 300],
  ],
  [
    '报销金额 核定金额',
    [
      [580, 600],
      [300, 200],
    ],
    [200],
  ],
  ['报销金额 核减', [[500, 50]], [450]],
  ['原价 优惠价', [[200, 180]], [180]],
  ['原价 折扣 金额', [[200, 0.9, 180]], [180]],
  ['发票金额 报销金额 核减金额', [[500.45, 450, 50]], [450]],
  [
    '交通费 住宿核定金额 伙食补助 报销金额',
    [
      [60, 150, 200, 410],
      [80, 0, 100, 180],
    ],
    [410, 180],
  ],
  // Tax, prices and parts
  ['金额 税额 价税合计（单位：元）', [[100, 13, 113]], [113]],
  ['数量 单价 小计 税额 金额', [[10, 10, 100, 13, 113]], [113]],
  [
    '金额 税款 合计',
    [
      [1000, 40, 960],
      [500, 0, 500],
    ],
    [960, 500],
  ],
  ['征订数 实发数 单价 金额', [[110, 100, 10, 1000]], [1000]],
  ['车船费 住宿费 天数 补助标准 小计 金额', [[200, 600, 2, 100, 200, 1000]], [1000]],
  ['核定数量 金额 考核扣分 本次付款账号', [[2, 113, 3, '770011']], [113]],
  // Where the money comes from
  [
    '财政专项 学校自筹 合计',
    [
      [60000, 8000, 68000],
      ['', 500, 500],
      [60000, 8000, ''],
    ],
    [68000, 500],
  ],
  ['合计 财政拨款 自筹金额', [[68000, 60000, 8000]], [68000]],
  ['自筹金额 附件（张）', [[500, 2]], [500]],
  // Nothing but its clerk could tell.
  [
    '金额 结算金额',
    [
      [1000, 900],
      [80, 80],
    ],
    [80],
  ],
  ['发票总额 幼儿园承担 其余由财务付', [[500, 200, 300]], []],
  ['金额（万元）', [[12.5]], []],
  ['元 角 分', [[113, 5, 0]], []],
]
for (const [header, bills, paid] of sheets)
  test(`of ${header}, ${paid.join(' and ') || 'nothing'} is paid, and the rest is named`, async () => {
    // The header string is split at blanks, so a column name in the table above must not contain
    // one.
    const names = ['收款人', '记账科目', '开票日期', ...header.split(' ')]
    const lines = bills.map((amounts) => ['澄海书店', '办公费', 20250305, ...amounts])
    const workbook = await readWorkbookBuffer(registerBytes(lines, names))
    const { rows, incompleteLines } = extractInvoiceWorkbookRows(workbook)
    assert.deepEqual(
      rows.map(({ pay_amount }) => pay_amount),
      paid,
    )
    // Each bill must be either paid or named. One that vanished without a message would fail here,
    // even if the paid amounts were right.
    assert.equal(incompleteLines?.length, bills.length - paid.length)
  })

test('a remark makes no total of a bill, but it may say that there is nothing to pay', async () => {
  // The two lines of 60 and the two of -60 cancel each other one by one, whatever their remarks
  // say. Both 60s are named as offset by a red invoice, and both -60s as lacking an amount above
  // zero.
  const lines = [
    [10, ''],
    [20, ''],
    [30, '共计2张'],
    [35, '共计：2张'],
    [40, '抬头写错，作废'],
    [50, '已付（备用金）'],
    [55, '现金付讫'],
    [60, ''],
    [60, '未付，已核对'],
    [-60, '冲销上一行'],
    [-60, ''],
  ].map((line) => ['澄湾书店', '办公费', 20250305, ...line] as (number | string)[])
  // A subtotal of the 10 and 20 above it, without a date. It is neither paid nor among the
  // messages, unlike the later 30 with 共计2张, which is a bill with two receipts.
  lines.splice(2, 0, ['澄湾书店', '办公费', '', 30, '小计'])
  const header = ['收款人', '记账科目', '开票日期', '金额', '备注']
  const workbook = await readWorkbookBuffer(registerBytes(lines, header))
  const { rows, incompleteLines } = extractInvoiceWorkbookRows(workbook)
  assert.deepEqual(
    rows.map(({ pay_amount }) => pay_amount),
    [10, 20, 30, 35],
  )
  assert.deepEqual(
    incompleteLines?.map(({ message }) => message),
    [
      '标有“抬头写错，作废”',
      '标有“已付（备用金）”',
      '标有“现金付讫”',
      '已由表中的红字发票冲销',
      '已由表中的红字发票冲销',
      '缺少大于零的金额（现为“-60”）',
      '缺少大于零的金额（现为“-60”）',
    ],
  )
})

test('同上 stands for the text of the bill above, but for no amount, and a dash for nothing', async () => {
  // Row 2 has no bill above it, so its 同上 stands for nothing. Row 5 is a subtotal, and the 同 上 of
  // row 6 reaches past it to 澄岭书店. Row 7 repeats even the amount and is named, not paid twice.
  // 同上书店 in row 8 is a name of its own.
  const lines = [
    ['同上', '办公费', 20250305, 5],
    ['澄岭书店', '办公费', 20250305, 10],
    ['同上', '〃', '"', 20],
    ['澄岭书店小计', '', '', 30],
    ['同 上', '——〃——', '同前', 40],
    ['同上', '同上', '同上', '同上'],
    ['同上书店', '同上', '同上', 50],
    ['-', '办公费', 20250305, 60],
  ]
  const header = ['收款人', '记账科目', '开票日期', '金额']
  const workbook = await readWorkbookBuffer(registerBytes(lines, header))
  const { rows, incompleteLines } = extractInvoiceWorkbookRows(workbook)
  assert.deepEqual(
    rows.map((row) => [
      row.payee_name,
      row.reimbursement_subject,
      row.invoice_date,
      row.pay_amount,
    ]),
    [
      ['澄岭书店', '办公费', '2025-03-05', 10],
      ['澄岭书店', '办公费', '2025-03-05', 20],
      ['澄岭书店', '办公费', '2025-03-05', 40],
      ['同上书店', '办公费', '2025-03-05', 50],
    ],
  )
  assert.deepEqual(
    incompleteLines?.map(({ rowNumber }) => rowNumber),
    [2, 7, 9],
  )
})

test('a dash is no empty amount, whatever stands below the bills', async () => {
  // The dash under 实报金额 says that nothing of the 50 is paid, so the claimed amount does not step
  // in. The clerk's line ends the sheet with cells that really are empty, and this must not change
  // how the dash is read.
  const lines = [
    ['澄岭书店', '办公费', 20250305, 100, 80],
    ['澄岭书店', '办公费', 20250306, 50, '-'],
    ['制表人：沈四'],
  ]
  const header = ['收款人', '记账科目', '开票日期', '应报金额', '实报金额']
  const workbook = await readWorkbookBuffer(registerBytes(lines, header))
  assert.deepEqual(
    extractInvoiceWorkbookRows(workbook).rows.map(({ pay_amount }) => pay_amount),
    [80],
  )
})

test('tables below that have other columns or are paid are named instead of read', async () => {
  const header = ['收款单位', '支出科目', '发票日期', '应发金额', '实发金额', '备注']
  // Both amount columns get the same value, so the result shows which tables were read and not
  // which column was chosen.
  const bill = (amount: number, remark = '') => {
    return ['澄岭书店', '办公费', 20250305, amount, amount, remark]
  }
  // An entry at index i is row i + 2. The numbers, the hints and the reworded header in rows 2, 3
  // and 5 leave the table going on. The 30 is marked as paid. From row 11 on, a title, other
  // columns or another order of the amounts decides whether the table below is read.
  const lines = [
    [1, 2, 3, 4, 5, 6],
    ['全称', '见预算', '开票日期', '小写金额', '小写金额', '可不填'],
    bill(10),
    ['收款人', '支出 科目', '发票\n日期', '应发金额（元）', '实发金额', '说明'],
    bill(20),
    ['审批', '', '日期'],
    bill(30, '已付款'),
    header,
    bill(40),
    ['以下已经付清'],
    header,
    bill(50),
    ['教学参考书'],
    header,
    bill(60),
    ['说明：已付款的不在此列'],
    header,
    bill(70),
    ['供货商', '品种', '发票日期', '金额'],
    ['澄岭粮店', '大米', 20250307, 80],
    header.with(3, '实发金额').with(4, '应发金额'),
    bill(90),
  ]
  const workbook = await readWorkbookBuffer(registerBytes(lines, header))
  const { rows, furtherTables } = extractInvoiceWorkbookRows(workbook)
  assert.deepEqual(
    rows.map(({ pay_amount }) => pay_amount),
    [10, 20, 40, 60, 70],
  )
  // The heading 教学参考书 in row 14 and the remark in row 17, which says that paid bills are not
  // listed, do not stop the reading. Row 22 has the same names as the first header, but with the
  // two amounts exchanged its columns no longer fit.
  assert.deepEqual(furtherTables, [
    { rowNumber: 11, message: '以下已经付清' },
    { rowNumber: 20, message: '供货商、品种、发票日期、金额' },
    { rowNumber: 22, message: '收款单位、支出科目、发票日期、实发金额、应发金额、备注' },
  ])
})

test('behind an empty column lies another table, or what is paid', async () => {
  const paidWith = async (behind: string[], ...values: (string | number)[][]) => {
    const header = ['收款人', '记账科目', '开票日期', '金额', '', ...behind]
    const lines = [
      ['澄滩书店', '办公费', 20250305, 10, '', ...values[0]],
      ['澄滩书店', '办公费', 20250306, 20, '', ...values[1]],
    ]
    const workbook = await readWorkbookBuffer(registerBytes(lines, header))
    return extractInvoiceWorkbookRows(workbook).rows.map(({ pay_amount }) => pay_amount)
  }
  // The table on the right sums up the 10 and 20 by subject, so its 30 must not be taken as paid.
  // 实付金额 directly behind the gap still belongs to the bills and turns the first 10 into 8.
  assert.deepEqual(await paidWith(['科目', '支付金额'], ['办公费', 30], ['合计', 30]), [10, 20])
  assert.deepEqual(await paidWith(['实付金额'], [8], [20]), [8, 20])
})

test('of several sheets the first is imported, and the other registers are named', async () => {
  const sheet = [
    ['收款人', '记账科目', '开票日期', '金额'],
    ['澄滩书店', '办公费', 20250305, 10],
  ]
  // 五月 has a header but no bill, and 说明 is no register, so only 四月 is named as left over. No sheet
  // is called 发票登记 here; the columns alone make them registers.
  const workbook = await readWorkbookBuffer(
    workbookBytes({ 三月: sheet, 四月: sheet, 五月: sheet.slice(0, 1), 说明: [['每月一张表']] }),
  )
  const { sheetName, rows, furtherSheets } = extractInvoiceWorkbookRows(workbook)
  assert.deepEqual([sheetName, rows.length, furtherSheets], ['三月', 1, ['四月']])
})

test('below 付款信息 stands the account of the school, and no payee gets it', async () => {
  const above = ['付款信息', '', '收款人', '记账科目', '开票日期', '金额']
  // 770011 stands below 付款信息, on the paying side. If it were taken as the payee's account, the
  // school would pay itself.
  const lines = [
    ['户名', '账号'],
    ['青禾学校', '770011', '澄海书店', '办公费', 20250305, 113],
  ]
  const workbook = await readWorkbookBuffer(registerBytes(lines, above))
  const [{ payee_name, payee_account }] = extractInvoiceWorkbookRows(workbook).rows
  assert.deepEqual([payee_name, payee_account], ['澄海书店', undefined])
})

/**
 * Names are split at blanks and “-” is an empty cell. In the second case 账号 occurs twice, and the
 * title above tells the payer's 770011 from the payee's 880011. In the third the amount is 小计,
 * 56.5 × 2 = 113, and not the price of one piece.
 */
const twoRows: [above: string, below: string, line: (string | number)[]][] = [
  [
    '收款人 账号 记账科目 发票 - 金额',
    '- - - 开票日期 发票号码 （元）',
    ['澄港书店', '880011', '办公费', 20250305, 'A1', 113],
  ],
  [
    '开票日期 付款单位 收款信息 - 报销科目 发票金额 - -',
    '- 账号 收款人 账号 - 金额 税额 价税合计',
    [20250305, '770011', '澄港书店', '880011', '办公费', 100, 13, 113],
  ],
  [
    '账号 收款人 记账科目 开票日期 金额 - -',
    '- - - - 单价 数量 小计',
    ['880011', '澄港书店', '办公费', 20250305, 56.5, 2, 113],
  ],
  [
    '收款信息 - 记账科目 发票 -',
    '户名 账号 - 日期 金额',
    ['澄港书店', '880011', '办公费', 20250305, 113],
  ],
]
for (const [above, below, line] of twoRows)
  test(`a register is known by the names below ${above}`, async () => {
    const cellsOf = (names: string) => names.split(' ').map((name) => name.replace('-', ''))
    // All cases share one payee, so the bill of the case before is removed; otherwise the first
    // row found would be the old one.
    await core.sql(`DELETE FROM invoice WHERE payee_name = '澄港书店'`)
    await scan('两行.xlsx', registerBytes([cellsOf(below), line], cellsOf(above)))
    const [stored] = await invoicesOf('澄港书店')
    assert.deepEqual(
      [stored.pay_amount, stored.invoice_date, stored.payee_account],
      [113, '2025-03-05', '880011'],
    )
  })

test('a list of wages or payments is no register', async () => {
  // Neither sheet is named 发票登记, so the columns must prove a register. The first has no date. The
  // second has its subject in the upper row and the rest in the lower, and two rows that only
  // together have the columns are not enough.
  const lists = {
    课时费: [['收款人', '支出科目', '课时费', '税款', '合计', '实付金额']],
    付款: [
      ['收款信息', '', '付款', '', '记账科目'],
      ['收款人', '账号', '金额', '发票日期'],
    ],
  }
  const workbook = await readWorkbookBuffer(workbookBytes(lists))
  assert.equal(shouldRouteToInvoiceWorkbook(workbook), false)
})

test('a total above the lines is no second row of the header', async () => {
  const header = ['序号', '收款人', '记账科目', '开票日期', '金额']
  // Every text in row 2 is a total label, so withNamesBelow does not join it to the header, and
  // the bill in row 3 is read with the names of row 1.
  const lines = [['合计'], [1, '澄河书店', '办公费', 20250305, 100]]
  await scan('合计在上.xlsx', registerBytes(lines, header))
  assert.equal((await invoicesOf('澄河书店'))[0].pay_amount, 100)
})

test('a total with tax that was not worked out gives way to no price without it', async () => {
  const book = new excel.Workbook()
  const sheet = book.addWorksheet('发票登记')
  sheet.addRow(['收款人', '记账科目', '开票日期', '金额', '税额', '价税合计'])
  // The formula is written without a result, so the total that rows 2 and 3 share is unknown. They
  // are named rather than paid at 100 and 200, which would leave out the tax.
  sheet.addRow(['澄湖书店', '办公费', 20250305, 100, 13, { formula: 'D2+E2+D3+E3' }])
  sheet.addRow(['澄湖书店', '办公费', 20250305, 200, 26])
  // A total of 0 differs from one not worked out: here price and tax are added, 50 + 6.5 = 56.5.
  sheet.addRow(['澄湖书店', '办公费', 20250305, 50, 6.5, 0])
  sheet.mergeCells('F2:F3')
  const result = await scan('未计算.xlsx', Buffer.from(await book.xlsx.writeBuffer()))
  assert.deepEqual(result.incompleteLines, [
    { rowNumber: 2, message: '缺少大于零的金额（现为“公式没有保存计算结果”）' },
    { rowNumber: 3, message: '缺少大于零的金额（现为“公式没有保存计算结果”）' },
  ])
  assert.deepEqual(
    (await invoicesOf('澄湖书店')).map(({ pay_amount }) => pay_amount),
    [56.5],
  )
})

test('of a bill that was cut the rest is paid, and it is known from an import before the cut', async () => {
  const store = (invoice_date: string, amounts: { pay_amount: number; amount?: number }) =>
    askReimbursement(core, 'crud:insert', 'invoice', {
      payee_name: '澄江书店',
      invoice_date,
      ...amounts,
    })
  const whole = await store('2025-03-05', { pay_amount: 500 })
  // An earlier import that paid 290 of 300. The register now pays 280, so only the 300 before the
  // cut connects the two.
  const lessCut = await store('2025-03-06', { pay_amount: 290, amount: 300 })
  const book = new excel.Workbook()
  const sheet = book.addWorksheet('发票登记')
  sheet.addRow(['收款人', '记账科目', '开票日期', '报销金额', '核减', '实报金额'])
  sheet.addRow(['澄江书店', '办公费', 20250305, 500, 50, 450])
  sheet.addRow(['澄江书店', '办公费', 20250306, 300, 20, 280])
  sheet.addRow(['澄江书店', '办公费', 20250307, 200, null, 0])
  sheet.addRow(['澄江书店', '办公费', 20250308, 150])
  // 100 - 10 could be worked out from the line itself, but the paid amount is a formula without a
  // result, so the line is named and not paid.
  sheet.addRow(['澄江书店', '办公费', 20250309, 100, 10, { formula: 'D6-E6' }])
  const result = await scan('核减.xlsx', Buffer.from(await book.xlsx.writeBuffer()))
  // Bills stored through crud:insert have no import_status, so this leaves the lines of the
  // register.
  const lines = (await invoicesOf('澄江书店')).filter(({ import_status }) => import_status)
  assert.deepEqual(
    lines.map((line) => [line.pay_amount, line.dup_warning_id]),
    [
      [450, whole],
      [280, lessCut],
      [150, null],
    ],
  )
  assert.deepEqual(result.incompleteLines, [
    { rowNumber: 4, message: '缺少大于零的金额（现为“0”）' },
    { rowNumber: 6, message: '缺少大于零的金额（现为“公式没有保存计算结果”）' },
  ])
})

test('bills that the register pays together are known from an import that stored them as one', async () => {
  const header = ['收款人', '记账科目', '开票日期', '金额', '支付金额']
  await scan('合付.xlsx', registerBytes([['澄泉书店', '办公费', 20250304, '', 132.5]], header))
  const [{ id }] = await invoicesOf('澄泉书店')
  // The second register is imported an hour later, so its bills do not share a time of import with
  // the first one.
  await core.setNow('2025-03-10T10:00:00')
  // 132.5 beside the 113 pays three bills: 113 + 12 + 7.5. The earlier import stored that sum as
  // one bill, so all three are marked, even those of another date. The 132.5 of 3 March has the
  // amount but not the date, and the 20 is not part of the sum.
  const bills = [
    [20250303, 132.5],
    [20250304, 113, 132.5],
    [20250306, 12],
    [20250306, 7.5],
    [20250307, 20],
  ].map((bill) => ['澄泉书店', '办公费', ...bill])
  await scan('合付.xlsx', registerBytes(bills, header))
  const marked = (await invoicesOf('澄泉书店')).filter((bill) => bill.dup_warning_id === id)
  assert.deepEqual(
    marked.map(({ pay_amount }) => pay_amount),
    [113, 12, 7.5],
  )
  // The search that the page can ask for must agree with the mark set on import: for the bill of
  // 12 it finds the earlier one, and neither the bill itself nor its two companions.
  const query = softDuplicateQueryOf(marked[1], marked[1].id)
  const matches = await askReimbursement(core, 'invoice:findSoftDuplicates', query)
  assert.deepEqual(
    matches.map((match: StoredRow) => match.id),
    [id],
  )
})

test("round bills that by chance come to one of another register's are no repeats", async () => {
  const header = ['收款人', '记账科目', '开票日期', '金额', '支付金额']
  const register = (amounts: number[]) =>
    registerBytes(
      amounts.map((amount, day) => ['澄禾食堂', '伙食费', 20250303 + day, amount, amount]),
      header,
    )
  await scan('粮油.xlsx', register([300, 500, 400]))
  await core.setNow('2025-03-10T11:00:00')
  // 100 + 200 makes the 300 that the first register has on 3 March, but here each line states its
  // own paid amount. The single 300 falls on 5 March, so it is no repeat either.
  await scan('蔬菜.xlsx', register([100, 200, 300]))
  const bills = await invoicesOf('澄禾食堂')
  assert.deepEqual(
    bills.map((bill) => bill.dup_warning_id),
    Array(6).fill(null),
  )
})

/**
 * The same line is read below ever fewer columns. With all of them its date, 2025-03-11, is a day
 * after the core's clock and is refused. Without the date column that column is named, and with
 * two columns no header is found in the first 20 rows.
 */
const refused: [header: string[], reason: RegExp][] = [
  [REGISTER_HEADER, /^识别到发票登记表，但 1 行的开票日期为空或写错，没有可导入的数据行$/],
  [REGISTER_HEADER.slice(0, 3), /^“发票登记”缺少「开票日期」列/],
  [REGISTER_HEADER.slice(0, 2), /^找到“发票登记”表，但前20行/],
]
for (const [header, reason] of refused)
  test(`a register with ${header.length} columns and no good line says why`, async () => {
    const result = await scan('无.xlsx', registerBytes([['陆', '办公费', 5, 20250311]], header))
    assert.match(result.reason, reason)
    assert.equal(result.status, 'excel-skipped')
    assert.equal(path.basename(path.dirname(result.movedTo)), '导入失败')
  })

test('a register that was imported but not moved is later only moved', async () => {
  // Its own name is taken in 已导入, and with "_v2" it is too long for any file system.
  const name = `${'a'.repeat(250)}.xlsx`
  await scan(name, registerBytes([['沈一', '办公费', 5, 20250305]]))
  const bytes = registerBytes([['沈二', '办公费', 5, 20250305]])
  const stuck = await scan(name, bytes)
  assert.equal(stuck.status, 'excel-error')
  assert.match(stuck.reason, /^已导入 1 行，但/)

  // A restart empties the memory of the core, so only what was stored can tell that these bytes
  // were imported.
  await core.restart()
  await core.login()
  // The file has another name now and is still recognised, since the note is kept by the hash of
  // its content.
  assert.match((await scan('再放.xlsx', bytes)).movedTo, /已导入/)
  assert.equal((await invoicesOf('沈二')).length, 1)
  // The move has cleared the note, so dropping the same file again is a new import and adds a
  // second bill.
  await scan('再放.xlsx', bytes)
  assert.equal((await invoicesOf('沈二')).length, 2)
})

test('the watcher imports registers and only announces invoice files', async () => {
  assert.equal(await askReimbursement(core, 'invoice:startWatch'), 'watching')
  assert.equal(await askReimbursement(core, 'invoice:startWatch'), 'already watching')
  const from = core.events.length
  await dropInvoiceFile(core, '说明.txt', '文字')
  await dropInvoiceFile(core, '新.xlsx', registerBytes([['沈三', '办公费', 5, '2025年3月5日']]))
  const file = await dropInvoiceFile(core, '票.PDF', '文字')
  // The text file was dropped first, so it would be the first announced if it were announced at
  // all.
  const announced = await nextEvent(core, 'invoice:fileDetected', from)
  assert.deepEqual(announced, { name: '票.PDF', path: file, ext: '.pdf' })
  assert.equal((await nextEvent(core, 'invoice:processItemDone', from)).importedCount, 1)
  // The register has been moved away and the text file is not listed. The size 6 is two characters
  // of three bytes each in UTF-8.
  const [listed, ...others] = await askReimbursement(core, 'invoice:scanWatchDir')
  assert.deepEqual([listed.path, listed.size, others], [file, 6, []])
})
