/*
 * Checks the table import, and at the end the dictionary export, by sending requests to one
 * running core. The tests share its database and depend on their order: the third expects an empty
 * invoice table, which the fourth then fills. Most cases write a small workbook, import it and
 * compare the counts or the error, then look at the stored rows with plain SQL.
 */
import assert from 'node:assert/strict'
import { rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { after, test } from 'node:test'
import excel, { type CellValue } from 'exceljs'
import { startTestCore } from '../../../../tests/support/core.ts'
import { askReimbursement } from '../../../../tests/support/invoices.ts'
import { selectRows } from '../../../../tests/support/queries.ts'

/**
 * The fixed clock is what lets the last test expect 20250314_09 in the export's file name.
 */
const core = await startTestCore({ now: '2025-03-14T09:05:03' })
await core.login()
after(() => core.stop())

const ask = (action: string, ...values: unknown[]) =>
  core.request(`reimbursement:import:${action}`, ...values)
const select = (sql: string) => selectRows(core, sql)

/**
 * Each call for the same folder replaces the workbook of the call before. The upper-case extension
 * shows that the path check ignores case.
 */
async function sheetFile(rows: CellValue[][], folder = core.instance.dataOutputRoot) {
  const workbook = new excel.Workbook()
  workbook.addWorksheet('表').addRows(rows)
  const file = path.join(folder, '导入.XLSX')
  await workbook.xlsx.writeFile(file)
  return file
}

/** The headers are the columns' own names. Answers the two counts, or the error. */
async function importRows(tableName: string, duplicateStrategy: string, rows: CellValue[][]) {
  const mapping = Object.fromEntries(rows[0].map((column) => [column, column]))
  const answer = await ask('execute', {
    filePath: await sheetFile(rows),
    tableName,
    mapping,
    duplicateStrategy,
  })
  return answer.error ?? [answer.insertedCount, answer.skippedCount]
}

test('a file from elsewhere is read only while it is the chosen one', async () => {
  // Two rich text runs must read as the single header 收款人. Beside it, the null header is dropped
  // and the number 2025 becomes text.
  const header = { richText: [{ text: '收款' }, { text: '人', font: { bold: true } }] }
  const people = Array.from({ length: 12 }, (_, index) => [`甲${index}`])
  const filePath = await sheetFile([[header, null, 2025], ...people], core.root)
  assert.equal((await ask('readHeaders', filePath)).error, '导入文件不在允许的目录范围内')
  // With no dialog answer queued, the choice counts as cancelled and the file stays refused.
  assert.deepEqual(await ask('choose-file'), { success: true, canceled: true })
  await core.queueDialogs(filePath)
  assert.deepEqual(await ask('choose-file'), { success: true, canceled: false, filePath })

  assert.deepEqual((await ask('readHeaders', filePath)).headers, ['收款人', '2025'])
  const mapping = { 收款人: 'unit_name', 2025: '' }
  const { rows } = await ask('preview', filePath, mapping)
  // Twelve rows are in the sheet but the preview stops at ten. Counting starts at 甲0, so rows[9]
  // is 甲9; the column mapped to an empty name does not appear.
  assert.deepEqual([rows.length, rows[9]], [10, { unit_name: '甲9' }])
  assert.equal(
    (await ask('execute', { filePath, tableName: 'school_ref', mapping })).insertedCount,
    12,
  )
  // The import that succeeded has forgotten the chosen path, so the same file is refused again.
  assert.equal((await ask('readHeaders', filePath)).success, false)
})

test('a known account is skipped, replaced with a trace, or fails the import', async () => {
  const header = ['payee_name', 'payee_account']
  assert.deepEqual(
    await importRows('bank_account', 'append', [header, ['张三', 620000000000001]]),
    [1, 0],
  )
  // 张叁 has the account already stored for 张三, while 李四 is new. The empty row is no record and
  // appears in neither count.
  const rows = [header, ['李四', '002'], [], ['张叁', 620000000000001]]
  const accounts = () => select('SELECT payee_name, payee_account FROM bank_account ORDER BY id')
  assert.match(await importRows('bank_account', 'append', rows), /UNIQUE.*payee_account/)
  // 李四 was inserted before the collision, and the rollback must take him out again.
  assert.deepEqual(await accounts(), [['张三', '620000000000001']])
  assert.deepEqual(await importRows('bank_account', 'skip', rows), [1, 1])

  // A replaced row has to fire DELETE triggers. SQLite's INSERT OR REPLACE does not fire them
  // unless recursive triggers are on, so this trace tells the two ways apart.
  await core.sql('CREATE TEMP TABLE trace (name)')
  await core.sql(
    'CREATE TEMP TRIGGER traced AFTER DELETE ON bank_account BEGIN INSERT INTO trace VALUES (OLD.payee_name); END',
  )
  // 李四 is stored since the skipping import, so now both rows collide, both old ones are deleted
  // and both new ones count as inserted.
  assert.deepEqual(await importRows('bank_account', 'overwrite', rows), [2, 0])
  assert.deepEqual(await select('SELECT name FROM trace'), [['李四'], ['张三']])
  assert.deepEqual(await accounts(), [
    ['李四', '002'],
    ['张叁', '620000000000001'],
  ])
})

test('what cannot be imported says why and writes no row', async () => {
  const reimbursed = ['invoice_no', 'status', 'pay_amount']
  // The strategy is skip for all of these: it passes over duplicates but must not swallow other
  // errors. In the second case invoice 1 is fine by itself, yet may not stay behind when invoice 2
  // fails.
  const cases: [table: string, rows: CellValue[][], error: RegExp][] = [
    ['invoice', [['invoice_no'], ['1'], [2.5332e19]], /^第 3 行的“invoice_no”.*超过 15 位/],
    ['invoice', [reimbursed, ['1', '已报销', 5], ['2', '已报销', -5]], /^发票 2 的金额是负数/],
    ['invoice', [reimbursed, ['1', '已报销', 10.005]], /最多两位小数/],
    ['invoice', [['name'], ['甲']], /^字段不允许导入：name$/],
    ['app_settings', [['key'], ['unit']], /^不支持导入到数据表：app_settings$/],
  ]
  for (const [table, rows, error] of cases)
    assert.match(await importRows(table, 'skip', rows), error)
  assert.deepEqual(await select('SELECT id FROM invoice'), [])

  const damaged = path.join(core.instance.dataOutputRoot, '坏.xlsx')
  // The file does not exist yet at this point; the next step creates it with plain text.
  assert.match((await ask('readHeaders', damaged)).error, /^找不到“坏.xlsx”/)
  writeFileSync(damaged, '不是工作簿')
  assert.match((await ask('readHeaders', damaged)).error, /已损坏或不是 Excel 工作簿/)
  // The extension is checked before the file is looked for, so no such file is needed.
  assert.equal((await ask('readHeaders', '旧.xls')).error, '仅支持导入 .xlsx 文件')
})

test('each table applies its own rules', async () => {
  // The two blank invoice numbers must not collide with each other, hence three insertions.
  // Invoice 7 arrives as reimbursed and gets a ledger entry, which is why the overwrite after it
  // is refused.
  const invoices = [
    ['invoice_no', 'status', 'pay_amount'],
    [' ', '待报销', 1],
    [' ', '待报销', 2],
    [7, '已报销', 3],
  ]
  assert.deepEqual(await importRows('invoice', 'append', invoices), [3, 0])
  assert.match(
    await importRows('invoice', 'overwrite', invoices),
    /^发票已有报账记录，不能覆盖导入/,
  )

  // 是, 2 and true count as common, 否 and x do not.
  const flags = ['是', '否', 2, 'x', true].map((flag, index) => [`科目${index}`, flag, 30201])
  await importRows('account_subject', 'skip', [['name', 'is_common', 'dept_eco_class'], ...flags])
  const subjects = await select(
    `SELECT is_common || ' ' || dept_eco_class FROM account_subject WHERE id > 29`,
  )
  assert.deepEqual(subjects.flat(), ['1 30201', '0 30201', '1 30201', '0 30201', '1 30201'])

  // The formula's result is 0, which must be stored as a value and not be taken for an empty cell.
  await importRows('balance', 'skip', [
    ['dept_eco_class', 'remaining'],
    [30201, { formula: '1-1', result: 0 }],
  ])
  await importRows('integration', 'skip', [
    ['dept_eco_class', 'pay_amount'],
    [30201, 0.1],
    ['30201', 0.2],
    [1, 9],
  ])
  // 0.1 + 0.2 must be stored as 0.3 without a floating-point tail. The number 30201 and the text
  // '30201' find the same balance; class 1 has none and stays unlinked.
  assert.deepEqual(await select('SELECT reimbursed_this_time, remaining FROM balance'), [[0.3, 0]])
  assert.deepEqual(await select('SELECT balance_id FROM integration'), [[1], [1], [null]])

  await importRows('payment_voucher', 'skip', [
    ['settle_date', 'budget_unit'],
    [new Date('2025-03-01'), '440101实验小学'],
  ])
  assert.deepEqual(await select('SELECT year_month, budget_unit_short FROM payment_voucher'), [
    ['202503', '实验小学'],
  ])
})

test('an export overwrites nothing, and opening it tells the truth', async () => {
  const exportSubjects = () =>
    askReimbursement(core, 'export:dictionary', { tableName: 'account_subject' })
  // Both exports run at once under nearly the same time, so one may need the suffix (2) to keep
  // its own file.
  const [first, second] = await Promise.all([exportSubjects(), exportSubjects()])
  assert.match(path.basename(first.filePath), /^记账科目_20250314_09\d{4}(\(2\))?\.xlsx$/)
  assert.notEqual(first.filePath, second.filePath)

  const open = (file: string) => askReimbursement(core, 'export:openFile', file)
  await open(first.filePath)
  assert.deepEqual(core.opened, [first.filePath])
  rmSync(first.filePath)
  await assert.rejects(open(first.filePath), /找不到/)
  await assert.rejects(open(core.instance.dataRoot), /导出文件不在允许的目录范围内/)
})
