/*
 * Runs the output and push modules against one open database and workbook files on disk, and
 * asserts what lands in the files, the tables and the messages shown to the clerk. A typical test
 * stores a run with storeRun, has ensureMonthlyPayrollImportFiles make its files, lets
 * prepareMonthlyPayrollSalaryPush decide what may go up, and records an outcome before preparing
 * again. The tests share the connection, and beforeEach empties the runs table alone. Entries in
 * the back-pay ledger can outlive their run, so tests that leave some there work with persons and
 * months of their own.
 */
import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { after, beforeEach, test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import {
  sampleBackpayRow,
  sampleFinalDeduction,
  sampleRunRow,
  sampleSnapshot,
} from '../../../../tests/support/payroll-runs.ts'
import { storeSchool } from '../../../../tests/support/school.ts'
import {
  buildBackpayRowKey,
  buildRetiredBackpaySheet,
} from '../../../shared/payroll/outputs/backpay.ts'
import type { ReportRow } from '../../../shared/payroll/outputs/report.ts'
import { insertRow, type Row, updateRow } from '../../app/database/index.ts'
import { appInstance, tempPeriodPath } from '../../app/instance/index.ts'
import { cellValue, readWorkbookBuffer } from '../../workbooks/index.ts'
import { recordMonthlyPayrollPushFileResult } from '../runs/push-results.ts'
import { deleteMonthlyPayrollRun } from '../runs/store.ts'
import { listRunBackpayRemarks } from './backpay-remarks.ts'
import { writeRunOutputFile } from './files.ts'
import { prepareMonthlyPayrollSalaryPush } from './prepare-push.ts'
import { ensureMonthlyPayrollImportFiles } from './regenerate.ts'
import { getMonthlyPayrollRunReport } from './report-view.ts'

const { db, root, close } = await openBusiness()
storeSchool(db)
mkdirSync(appInstance().userDataRoot, { recursive: true })
after(close)
beforeEach(() => db.exec('DELETE FROM monthly_payroll_runs'))

/**
 * Returns the id of the new run, which also shows up in file names: run 7 yields
 * 补发工资_202503_R7_事业.xls. A test that passes no snapshot gets the sample one.
 */
const storeRun = (columns?: Row, snapshot = sampleSnapshot()) =>
  insertRow(db, 'monthly_payroll_runs', sampleRunRow(columns, snapshot))

/**
 * Turns a workbook into an object of sheet name to rows of cell values. The first row sets the
 * width, so a cell to the right of the last header is not compared, and an empty cell reads as ''
 * to match the snapshot rows.
 */
async function sheetsOf(bytes: Buffer) {
  const { sheets } = await readWorkbookBuffer(bytes)
  return Object.fromEntries(
    sheets.map((sheet) => [
      sheet.name,
      sheet.rows.map((_, row) =>
        sheet.rows[0].map((_, column) => cellValue(sheet, row, column) ?? ''),
      ),
    ]),
  )
}

test('missing files are made again from the snapshot, and none is overwritten', async () => {
  const snapshot = sampleSnapshot()
  // The sample snapshot is given a retired back-pay sheet here, so that this file too can be made
  // from the snapshot and turns up in both messages.
  const retired = buildRetiredBackpaySheet([
    ['99999919600101001X', 3, '乙', '事业退休', 2025, -20.5, '', ''],
  ])
  assert.ok(retired)
  snapshot.sheets.push(retired)
  const id = storeRun({}, snapshot)
  const first = await ensureMonthlyPayrollImportFiles(id)
  assert.equal(first.message, '已重出 保险导入、凭证、补发工资、退休补发；工资导入不可用')
  const [voucher] = snapshot.sheets
  assert.deepEqual(await sheetsOf(readFileSync(String(first.voucherImportPath))), {
    凭证: [voucher.columns, ...voucher.rows],
  })
  const legacy = readFileSync(String(first.retiredBackpayPath))
  // The first four bytes show that the file really is in the old binary xls format, whatever its
  // extension says.
  assert.equal(legacy.toString('hex', 0, 4), 'd0cf11e0')
  assert.deepEqual((await sheetsOf(legacy)).补发工资, [retired.columns, ...retired.rows])

  // Two different losses: the insurance file is gone from disk though its path is still recorded,
  // while the voucher file is still on disk but its path is forgotten. Both count as missing, and
  // the two untouched files are reused.
  rmSync(String(first.insuranceImportPath))
  updateRow(db, 'monthly_payroll_runs', id, { voucher_import_path: null })
  const second = await ensureMonthlyPayrollImportFiles(id)
  assert.equal(
    second.message,
    '已重出 保险导入、凭证；复用本机已有 补发工资、退休补发；工资导入不可用',
  )
  // The forgotten voucher still occupies its name, so the new one gets (1) appended instead of
  // replacing it.
  assert.equal(second.voucherImportPath, path.join(second.outputDir, `凭证_202503_R${id}(1).xlsx`))
})

test('the report names a file that was made again, not the one it replaced', async () => {
  // The snapshot carries a stale path on purpose. The report has to prefer the path recorded when
  // the file was made again.
  const snapshot = { ...sampleSnapshot(), payrollBackpayPath: path.join(root, '旧补发.xls') }
  const id = storeRun({}, snapshot)
  const { payrollBackpayPath } = await ensureMonthlyPayrollImportFiles(id)
  assert.equal((await getMonthlyPayrollRunReport(id))?.payrollBackpayPath, payrollBackpayPath)
})

test('a run without a snapshot has nothing to make files from', async () => {
  // With no snapshot there is no source for any of the five files, and the recorded retired path
  // leads to no file that could be reused.
  const id = storeRun({ report_snapshot: null, retired_backpay_path: path.join(root, 'gone.xls') })
  const { message, items } = await ensureMonthlyPayrollImportFiles(id)
  assert.equal(message, '保险导入、凭证、补发工资、工资导入、退休补发不可用')
  assert.equal(items[0].reason, '该记录没有报表快照，无法重出')
})

test('a newly scheduled deduction reaches the back-pay file of an open run only', async () => {
  const ofWorkbook = { ...sampleSnapshot(), insuranceOutputAmounts: undefined }
  // The open run and the closed one differ in archived_at. The third run below is open as well,
  // but its only sample row already counts as uploaded.
  const [open, closed] = [storeRun({}, ofWorkbook), storeRun({ archived_at: '2025-03-31' })]
  const upload = {
    kind: 'backpay',
    outcome: 'success',
    rowKeys: [buildBackpayRowKey(sampleBackpayRow(0))],
  }
  const uploaded = storeRun({ push_file_results: JSON.stringify([upload]) })
  const hasNewDeductions = async () =>
    (await ensureMonthlyPayrollImportFiles(open)).hasNewDeductions
  // This has to be asked before the February run is stored, since that run brings the new
  // deduction.
  assert.equal(await hasNewDeductions(), false)
  storeRun(
    { month: 2 },
    { ...sampleSnapshot(), insuranceFinalResults: [sampleFinalDeduction(30.25)] },
  )
  assert.equal(await hasNewDeductions(), true)
  const deductionOf = async (id: number) => {
    const { payrollBackpayPath } = await ensureMonthlyPayrollImportFiles(id)
    // Row 1 is the first row below the header, and index 23 is the deduction column. A final
    // deduction of 30.25 must appear there as -30.25 for the open run, while the closed and the
    // uploaded runs keep an empty cell.
    return (await sheetsOf(readFileSync(String(payrollBackpayPath)))).补发工资[1][23]
  }
  assert.deepEqual(
    [await deductionOf(open), await deductionOf(closed), await deductionOf(uploaded)],
    [-30.25, '', ''],
  )
})

test('back pay goes by category, and never twice, not even from a run made anew', async () => {
  // Persons 1 and 3 share the default category and person 2 is 行政, so one file is split into
  // pieces of two rows and one row.
  const rows = [sampleBackpayRow(1), sampleBackpayRow(2, '行政'), sampleBackpayRow(3)]
  const prepareNewRun = async () => {
    const id = storeRun({}, sampleSnapshot(rows))
    await ensureMonthlyPayrollImportFiles(id)
    return { id, pieces: (await prepareMonthlyPayrollSalaryPush(id)).backpayFiles }
  }
  const { id, pieces } = await prepareNewRun()
  assert.deepEqual(
    pieces.map(({ fileName, rowCount, blockedReason }) => [fileName, rowCount, blockedReason]),
    [
      [`补发工资_202503_R${id}_事业.xls`, 2, undefined],
      [`补发工资_202503_R${id}_行政.xls`, 1, undefined],
    ],
  )
  const sheets = await sheetsOf(Buffer.from(pieces[0].base64, 'base64'))
  // The lookup sheet travels with each piece, while the back-pay sheet holds just the rows of its
  // own category, in their old order.
  assert.deepEqual(Object.keys(sheets), ['补发工资', '工资类别'])
  assert.deepEqual(sheets.补发工资.slice(1), [rows[0], rows[2]])

  await recordMonthlyPayrollPushFileResult(id, { ...pieces[0], outcome: 'success' })
  // Deleting the run must not wipe out the knowledge that its first piece went up. The new run has
  // the same rows, so its 事业 piece is blocked for 2 rows and the 行政 piece, which was never
  // recorded, stays free.
  await deleteMonthlyPayrollRun(id)
  const [uploaded, waiting] = (await prepareNewRun()).pieces
  assert.match(String(uploaded.blockedReason), /^本文件有 2 行补发/)
  assert.equal(waiting.blockedReason, undefined)
})

test('whoever was to be entered by hand beside an uploaded row is not uploaded later', async () => {
  // Column 5 is the back pay, here 100 times the person's number: 1100, 1200 and 1300. The with
  // method copies the row, so the sample rows stay unchanged.
  const [甲, 乙, 丙] = [11, 12, 13].map((person) => sampleBackpayRow(person).with(5, person * 100))
  const prepare = async (rows: ReportRow[], columns?: Row) => {
    const id = storeRun(columns, sampleSnapshot(rows))
    await ensureMonthlyPayrollImportFiles(id)
    const [file] = (await prepareMonthlyPayrollSalaryPush(id)).backpayFiles
    return { id, file, remarks: listRunBackpayRemarks(id).join() }
  }
  const first = await prepare([甲])
  await recordMonthlyPayrollPushFileResult(first.id, { ...first.file, outcome: 'success' })
  // 甲 is already uploaded and blocks the file that 乙 shares with him. The clerk is therefore told
  // to enter 乙 by hand, and that is remembered even after this run is deleted.
  const second = await prepare([甲, 乙])
  assert.match(second.remarks, /教师12 补发工资应为 1,200.00、已上传 0.00/)
  await deleteMonthlyPayrollRun(second.id)

  // 甲 is no longer in the file, yet it stays blocked: 乙 may have been entered by hand meanwhile. 丙
  // is held back along with him and is thereby noted too, which is why the next run is blocked for
  // 丙 alone.
  const third = await prepare([乙, 丙])
  assert.match(
    String(third.file.blockedReason),
    /^2 人的补发补扣（包括个税）可能还没有进入一体化.*\n人员：教师12、教师13$/,
  )
  assert.match(third.remarks, /教师12 补发工资应为 1,200.00.+\n.+教师13 补发工资应为 1,300.00/)
  const fourth = await prepare([丙])
  assert.match(String(fourth.file.blockedReason), /人员：教师13$/)
  // 乙 has dropped out of the back pay, so 0.00 is due, but the 1,200.00 he was once to be entered
  // with may be in the portal and has to be named.
  assert.match(fourth.remarks, /教师12 补发工资应为 0.00、曾提示手工录入 1,200.00/)
  // Column 1 is the month of the row. A block from March reaches into April here, because the
  // March runs are not closed.
  const april = await prepare([乙.with(1, 4)], { month: 4 })
  assert.match(String(april.file.blockedReason), /^1 人的补发补扣在2025年3月.*人员：教师12$/s)
})

test('back pay that the clerk chose not to upload is his to enter, whoever makes the run anew', async () => {
  // Everything from column 5 on is blanked, so that each row carries exactly the one amount set on
  // the next line: pay of 2100 in column 5 for 甲, tax of -15 in column 9 for 乙.
  const [甲, 乙] = [21, 22].map((person) => sampleBackpayRow(person).fill('', 5).with(1, 8))
  const [甲WithPay, 乙WithTax] = [甲.with(5, 2100), 乙.with(9, -15)]
  const prepareNewRun = async (month: number, rows: ReportRow[], ...choice: boolean[]) => {
    const id = storeRun({ month }, sampleSnapshot(rows))
    await ensureMonthlyPayrollImportFiles(id)
    const [{ blockedReason }] = (await prepareMonthlyPayrollSalaryPush(id, ...choice)).backpayFiles
    // String turns an unblocked file into the text 'undefined', which keeps the reason at index 0
    // and the remarks behind it.
    return [String(blockedReason), ...listRunBackpayRemarks(id)]
  }
  assert.deepEqual(await prepareNewRun(8, [甲WithPay]), ['undefined'])
  assert.match((await prepareNewRun(8, [甲WithPay], true))[0], /^已按选择不传/)
  // In the first round only 甲 had been noted before, so the reason names him alone. That block
  // notes 乙 as well, and the second round names both. The remarks are read after preparing and
  // list both in either round.
  for (const expected of [/人员：教师21$/, /人员：教师21、教师22$/]) {
    const [reason, remark] = await prepareNewRun(8, [甲WithPay, 乙WithTax])
    assert.match(reason, expected)
    assert.match(remark, /人员：教师21、教师22$/)
  }
  // 甲 was noted in three preparations and 乙 in two, yet the ledger keeps one entry for each.
  const ledger = db.all('SELECT row_key FROM monthly_payroll_backpay_push_ledger WHERE month = 8')
  assert.equal(ledger.length, 2)

  // In September the pay of 甲 repeats what was noted for August and is blocked. For 乙 August noted
  // tax only, so pay of 2200 is new and may go.
  assert.match((await prepareNewRun(9, [甲WithPay.with(1, 9)]))[0], /^1 人的补发补扣在2025年8月/)
  assert.equal((await prepareNewRun(9, [乙.with(1, 9).with(5, 2200)]))[0], 'undefined')
})

test('back pay without a clear answer is named after each push until the month is reviewed', async () => {
  const rows = [sampleBackpayRow(31), sampleBackpayRow(32, '行政')].map((row) => row.with(1, 10))
  const id = storeRun({ month: 10 }, sampleSnapshot(rows))
  const upload = (row: ReportRow, at: string) =>
    recordMonthlyPayrollPushFileResult(id, {
      ...{ kind: 'backpay', outcome: 'unknown', at },
      rowKeys: [buildBackpayRowKey(row)],
    })
  await upload(rows[0], '2025-10-10')
  assert.match(listRunBackpayRemarks(id).join(), /核对：缺少的手工录入.*\n人员：教师31$/)
  // The review is dated between the two uploads. It settles the one of 10 October, but not the one
  // of 12 October, which is why just 教师32 is named at the end.
  const review = { salary_review_status: 'success', salary_reviewed_at: '2025-10-11' }
  updateRow(db, 'monthly_payroll_runs', id, review)
  assert.deepEqual(listRunBackpayRemarks(id), [])
  await upload(rows[1], '2025-10-12')
  assert.match(listRunBackpayRemarks(id).join(), /人员：教师32$/)
})

test('back pay is asked about where an earlier version’s push was cut off before it kept any', async () => {
  // The run was queued for a push but holds no result for any file, so whether its back pay
  // arrived cannot be told.
  const id = storeRun({ month: 11, salary_push_status: 'queued' })
  await ensureMonthlyPayrollImportFiles(id)
  const prepare = () => prepareMonthlyPayrollSalaryPush(id)
  const { backpayDoubt, backpayFiles } = await prepare()
  assert.match(String(backpayDoubt), /^本期工资有一次推送中断，.*“上传补发”.*\n人员：教师0$/s)
  // Even a failed result ends the doubt, because from then on there is a record of what became of
  // the file.
  await recordMonthlyPayrollPushFileResult(id, { ...backpayFiles[0], outcome: 'failed' })
  assert.equal((await prepare()).backpayDoubt, undefined)
})

test('back pay of an earlier month is not sent again before a close, tax is', async () => {
  const prepare = async (month: number, amounts: [column: number, amount: number][]) => {
    const row = sampleBackpayRow(7).fill('', 5).with(1, month)
    for (const [column, amount] of amounts) row[column] = amount
    const id = storeRun({ month }, sampleSnapshot([row]))
    await ensureMonthlyPayrollImportFiles(id)
    return { id, piece: (await prepareMonthlyPayrollSalaryPush(id)).backpayFiles[0] }
  }
  const backpay: [number, number] = [5, 5000]
  const tax: [number, number] = [9, -15]
  const blockedIn = async (month: number, ...amounts: [number, number][]) =>
    (await prepare(month, amounts)).piece.blockedReason

  const may = await prepare(5, [backpay, tax])
  // An upload with an unknown outcome counts like a successful one for this purpose, since the pay
  // may have arrived.
  await recordMonthlyPayrollPushFileResult(may.id, { ...may.piece, outcome: 'unknown' })
  assert.match(
    String(await blockedIn(6, backpay, tax)),
    /的补发补扣在2025年5月已经上传过.*没有月结/,
  )
  // The blocked attempt above left nothing in the ledger, as a block for an unclosed month alone
  // notes no one. The tax can therefore go up by itself.
  assert.equal(await blockedIn(6, tax), undefined)
  // Closing May lifts the block, and the same pay and tax may go up in June.
  updateRow(db, 'monthly_payroll_runs', may.id, { archived_at: '2025-05-31' })
  assert.equal(await blockedIn(6, backpay, tax), undefined)
})

test('a damaged or empty back-pay file is blocked, and a foreign one refused', async () => {
  const write = (rows: (string | number)[][]) =>
    writeRunOutputFile(tempPeriodPath(2025, 3, '补发工资.xls'), [
      { name: '补发工资', aoa: [['证件号码'], ...rows] },
    ])
  const reasonFor = async (file: string) =>
    (await prepareMonthlyPayrollSalaryPush(storeRun({ payroll_backpay_path: file })))
      .backpayFiles[0].blockedReason
  assert.equal(await reasonFor(await write([])), '补发文件没有可识别的明细行，未自动上传')
  const file = await write(Array.from({ length: 200 }, (_, person) => sampleBackpayRow(person)))
  // This wipes 4,096 bytes in the middle and leaves the opening signature intact, so the signature
  // check cannot catch it and the workbook reader has to.
  const withLostBlock = readFileSync(file).fill(0, 20_480, 24_576)
  // The three contents are complete before the loop first writes, so the truncated copy comes from
  // the sound workbook.
  for (const content of [
    readFileSync(file).subarray(0, 1500),
    withLostBlock,
    'not a\nworkbook\n',
  ]) {
    writeFileSync(file, content)
    assert.match(String(await reasonFor(file)), /^补发文件无法读取/)
  }
  // The location is checked before existence, so the file need not exist. This rejects the whole
  // preparation instead of returning a blocked file.
  await assert.rejects(reasonFor(path.join(root, '补发工资.xls')), /不在业务目录内/)
})

test('a salary import goes by batch, without the sheets whose batch is in doubt', async () => {
  const batch = (name: string, ...codes: string[]) => ({
    name,
    aoa: ['工资批次编码', ...codes].map((code) => [code]),
  })
  const lookup = { name: '单位', aoa: [['澄阜县实验小学']] }
  const single = await writeRunOutputFile(tempPeriodPath(2025, 3, '退休.xls'), [
    batch('005', '001'),
    lookup,
  ])
  // Sheet 002 repeats one code and sheet 002-002 has one, so both can go. Sheet 001 mixes 001 and
  // 002 and ends up in the warnings.
  const several = await writeRunOutputFile(tempPeriodPath(2025, 3, '工资.xls'), [
    batch('002', '001', '001'),
    batch('002-002', '002'),
    batch('001', '001', '002'),
    lookup,
  ])
  const id = storeRun({ salary_import_path: several, retired_salary_import_path: single })
  const { salaryFiles, retiredSalaryFiles, warnings } = await prepareMonthlyPayrollSalaryPush(id)
  assert.deepEqual(
    [...salaryFiles, ...retiredSalaryFiles].map((file) => [
      file.fileName,
      file.batchCode,
      file.rowCount,
    ]),
    [
      ['工资_002.xls', '001', 2],
      ['工资_002-002.xls', '002', 1],
      ['退休.xls', '001', 1],
    ],
  )
  // The file name keeps 002-002, but the sheet inside is cut to 002. The lookup sheet comes along
  // unchanged.
  assert.deepEqual(await sheetsOf(Buffer.from(salaryFiles[1].base64, 'base64')), {
    '002': [['工资批次编码'], ['002']],
    单位: lookup.aoa,
  })
  assert.deepEqual(warnings, [
    '工资导入 001：工资批次编码缺失或不唯一（001、002），未推送，请人工处理',
  ])
})
