/*
 * Runs the close of a month and its cancellation against a whole test core, with real workbooks in
 * an import folder and a real database. Nearly all tests prepare and generate a month, close it,
 * and then look at the archive, the tables and the import folder. Where the month is opened again,
 * tables and source files are usually compared with a picture taken before the close, so that any
 * trace left behind shows up. Failures are provoked by database triggers, and later edits by
 * writing over the files or tables between the steps. Each test starts its own core, which is
 * disposed of when the test ends.
 */
import assert from 'node:assert/strict'
import { cpSync, existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { test } from 'node:test'
import { read, utils, type WorkSheet, write } from '@e965/xlsx'
import { startTestCore, type TestCore } from '../../../../tests/support/core.ts'
import {
  closeMonth,
  generateMonth,
  listRuns,
  prepareMonth,
  runGenerate,
  runPreprocess,
} from '../../../../tests/support/month.ts'
import { sampleFinalDeduction } from '../../../../tests/support/payroll-runs.ts'
import { inventSchool, SCHOOL_UNIT } from '../../../../tests/support/school.ts'
import { taxRows, writeSourceFiles } from '../../../../tests/support/source-files.ts'
import { workbookBytes } from '../../../../tests/support/workbooks.ts'
import { findReportSheet } from '../../../shared/payroll/outputs/report.ts'
import type { SourceFileVersion } from '../../../shared/payroll/sources/sources.ts'
import { SALARY_WRITEBACK_CLASSIFICATION_KIND } from '../../../shared/payroll/tables/insurance-arrears.ts'

/**
 * The clock stands on the last day of March, which gives the archive names their 20250331.
 */
const LAST_DAY = { now: '2025-03-31T16:00:00' }

const cancel = (core: TestCore, id: number) =>
  core.request('monthly-payroll:cancel-month-close', id)
const exportFiles = (core: TestCore, id: number) =>
  core.request('monthly-payroll:export-import-files', id)
const namesOf = (files: string[]) => files.map((file) => path.basename(file))

/**
 * Rows of the three salary tables in one list. The update time is dropped, since a close and its
 * cancellation write the rows and only their contents have to come back.
 */
async function readTables(core: TestCore) {
  const tables = ['在职工资', '退休工资', '其他工资'].map((name) =>
    core.sql(`SELECT * FROM ${name}`),
  )
  return (await Promise.all(tables)).flat().map(({ md_updated_at: _, ...row }) => row)
}

/**
 * Contents as base64 text, so that one deepEqual compares names and bytes together. Files that are
 * not .xlsx are passed over.
 */
function readSources({ instance: { importFolder } }: TestCore) {
  const names = readdirSync(importFolder).filter((name) => name.endsWith('.xlsx'))
  return names.map((name) => [name, readFileSync(path.join(importFolder, name), 'base64')])
}

/** As an office program does when it is closed, with a date of today in a free cell. */
function saveAgain(file: string, change: (sheet: WorkSheet) => void = () => {}) {
  const book = read(readFileSync(file))
  const sheet = book.Sheets[book.SheetNames[0]]
  // The text lands in AF1 and the date in AG1. The file's bytes change while its pay data stays
  // the same, which a plain comparison of hashes would take for another file.
  utils.sheet_add_aoa(sheet, [['打印日期', '2025年4月1日']], { origin: 'AF1' })
  change(sheet)
  writeFileSync(file, write(book, { type: 'buffer', bookType: 'xlsx' }))
}

/** Lets the close fail at its first write of this kind. */
async function failClose(core: TestCore, id: number, write: string) {
  // ABORT undoes only the transaction that was running. What the close committed before it stays,
  // just as after a real stop, and dropping the trigger lets the next attempt pass this point.
  await core.sql(`CREATE TRIGGER fail BEFORE ${write} BEGIN SELECT RAISE(ABORT, '磁盘已满'); END`)
  await assert.rejects(closeMonth(core, id))
  await core.sql('DROP TRIGGER fail')
}

test('a month is closed, opened again and closed again', async () => {
  await using core = await startTestCore(LAST_DAY)
  const input = await prepareMonth(core)
  const { run } = await generateMonth(core, input)
  const [tables, sources] = [await readTables(core), readSources(core)]

  const { files, archiveDir } = await closeMonth(core, run.id)
  // Only the 14 digits of the generation time vary; the 8 digits of the archive date are too short
  // for the pattern and are compared as they are.
  assert.deepEqual(
    namesOf(files).map((name) => name.replace(/\d{14}/, '时间')),
    [
      '社保_20250331_社保费未申报汇总信息.xlsx',
      '个税_20250331_个税计算表.xlsx',
      '保险导入_20250331_保险导入_时间.xlsx',
      '补发工资_20250331_补发工资_时间.xls',
      '凭证_20250331_凭证_时间.xlsx',
      '清单_20250331.json',
    ],
  )
  // The folder holds exactly the files that the close names, the manifest included, which comes
  // last.
  assert.deepEqual(readdirSync(archiveDir).sort(), namesOf(files).sort())
  assert.equal(JSON.parse(readFileSync(files[5], 'utf8')).totals.actualPay, 5370)
  // The table is in April and its deduction of 15 is gone, so net pay rises from 4370 to 4385.
  assert.deepEqual(await core.sql('SELECT 月份, 补扣工资, 实发合计 FROM 在职工资'), [
    { 月份: 4, 补扣工资: 0, 实发合计: 4385 },
  ])
  // History was saved before the table was zeroed, so it still knows the 15. Adding 0 turns the
  // JSON text into a number.
  assert.deepEqual(
    await core.sql(
      `SELECT MAX(values_json ->> '$.补扣工资') + 0 AS tax FROM history_salary_records`,
    ),
    [{ tax: 15 }],
  )
  // Closing a closed month answers with the earlier result and makes no second archive.
  assert.deepEqual((await closeMonth(core, run.id)).files, files)
  for (const workflow of [runPreprocess, runGenerate])
    assert.match((await workflow(core, input)).warnings[0], /2025年3月工资已月结/)

  // One added character is enough to block the cancellation. Taking it off again must be all that
  // is needed, because the refusal comes before any write.
  await core.sql(`UPDATE 退休工资 SET 姓名 = 姓名 || '改'`)
  await assert.rejects(cancel(core, run.id), /退休工资在月结后已被修改/)
  await core.sql(`UPDATE 退休工资 SET 姓名 = rtrim(姓名, '改')`)
  await cancel(core, run.id)
  assert.deepEqual([await readTables(core), readSources(core)], [tables, sources])
  assert.equal(existsSync(archiveDir), false)
  assert.deepEqual(await core.sql('SELECT id FROM history_salary_periods'), [])

  // The reopened run has lost its output files, so it cannot be closed as it is.
  await assert.rejects(
    closeMonth(core, run.id),
    /2025年3月反月结后还没有重新生成导入文件，不能月结/,
  )
  const reused = await generateMonth(core, input)
  assert.equal(reused.run.id, run.id)
  assert.ok(existsSync(reused.report.voucherImportPath ?? ''))
  const second = await closeMonth(core, run.id)

  // The first archived file is the social security declaration. A new file now takes its old place
  // in the import folder, so it cannot go back there without destroying April's.
  const [declarationCopy] = second.files
  writeFileSync(input.socialSecurityWorkbookPath ?? '', '四月的申报')
  await cancel(core, run.id)
  // The copy whose place is taken stays in the archive, as the only file left there.
  assert.deepEqual(readdirSync(archiveDir), namesOf([declarationCopy]))
  assert.equal(readFileSync(input.socialSecurityWorkbookPath ?? '', 'utf8'), '四月的申报')
  assert.deepEqual(await readTables(core), tables)
})

test("a workbook's survivor amounts and its original outlive close and cancel", async () => {
  await using core = await startTestCore(LAST_DAY)
  const school = inventSchool(43)
  // The two housing amounts make up the survivors' pay: 850 + 990 = 1840.
  school.people[2].pay.住房补贴 = 850
  school.people[42].pay.住房补贴 = 990
  // The back pay of 60 is part of the 960. The close sets it to zero, which leaves the 900
  // expected below.
  Object.assign(school.rows.其他工资[1], { 补发工资: 60, 应发工资小计: 960, 实发合计: 960 })
  const input = await prepareMonth(core, { school, mode: 'salary-workbook' })
  // Read before generating, which writes the tax into this same workbook. The first archived file
  // must equal these bytes and the second must not.
  const received = readFileSync(input.salaryWorkbookPath ?? '')
  const { run } = await generateMonth(core, input)
  assert.equal(run.survivorActualPay, 1840)
  const [tables, sources] = [await readTables(core), readSources(core)]

  // The second round shows that the month was fully restored: it closes again after a mere export,
  // without being generated anew.
  for (let round = 0; round < 2; round++) {
    const { files, leftFiles } = await closeMonth(core, run.id)
    assert.deepEqual(leftFiles, [])
    assert.deepEqual(namesOf(files).slice(0, 2), [
      '原始工资表_20250331_2025年3月工资表.xlsx',
      '写入个税工资表_20250331_2025年3月工资表.xlsx',
    ])
    assert.deepEqual(
      files.slice(0, 2).map((file) => readFileSync(file).equals(received)),
      [true, false],
    )
    assert.deepEqual(await core.sql('SELECT 实发合计 FROM 其他工资'), [
      { 实发合计: 850 },
      { 实发合计: 900 },
    ])
    await cancel(core, run.id)
    assert.deepEqual([await readTables(core), readSources(core)], [tables, sources])
    await exportFiles(core, run.id)
  }
})

test('a correction saved after the close counts once the month is open again', async () => {
  await using core = await startTestCore(LAST_DAY)
  const input = await prepareMonth(core)
  const { run } = await generateMonth(core, input)
  await closeMonth(core, run.id)
  // Saved while the month is closed, thus later than the original tax file. When that one returns
  // it must keep its old time, or it would count as the newest in the folder and hide the
  // correction.
  const correction = path.join(core.instance.importFolder, '个税更正.xlsx')
  writeFileSync(correction, workbookBytes({ 个税: taxRows(inventSchool(), () => 212.48) }))
  await cancel(core, run.id)
  const { monthlyPayroll } = await core.request('import-watcher:get-status', true)
  assert.equal(monthlyPayroll.taxWorkbookPath, correction)
  assert.ok(existsSync(input.taxWorkbookPath ?? ''))
})

test('after a switch back, the close names the files of the month that stay', async () => {
  await using core = await startTestCore(LAST_DAY)
  const input = await prepareMonth(core)
  await generateMonth(core, input)
  // A second tax file replaces the first version. Switching back to that version makes the run
  // from our own copy, so neither file in the import folder is the run's source any more.
  const wrong = path.join(core.instance.importFolder, '错.xlsx')
  writeFileSync(wrong, workbookBytes({ 个税: taxRows(inventSchool(), () => 500) }))
  await generateMonth(core, { ...input, taxWorkbookPath: wrong })
  const versions = await core.request('monthly-payroll:list-source-versions', 2025, 3)
  const { id, archivePath } = versions.find(
    ({ kind, status }: SourceFileVersion) => kind === 'tax' && status === 'replaced',
  )
  await core.request('monthly-payroll:set-source-version-current', id)
  // The run's tax source is now the kept copy itself. The close copies it and moves nothing, and
  // both files are named as left.
  const { run } = await generateMonth(core, { ...input, taxWorkbookPath: archivePath })
  // A changed file is named all the same: for the month's other versions it counts only that the
  // path still exists.
  saveAgain(wrong)
  const { leftFiles } = await closeMonth(core, run.id)
  assert.deepEqual(leftFiles?.sort(), ['个税计算表.xlsx', '错.xlsx'])
})

test('a source that was only saved again is archived, one with other pay or another month stays', async () => {
  await using core = await startTestCore(LAST_DAY)
  const input = await prepareMonth(core, { mode: 'salary-workbook' })
  const { salaryWorkbookPath = '', socialSecurityWorkbookPath = '', taxWorkbookPath = '' } = input
  // Without an origin the rows start at A1, so the title goes to A1 and the name of the month to
  // A2.
  const nameMonth = (month: string) =>
    saveAgain(salaryWorkbookPath, (sheet) => {
      utils.sheet_add_aoa(sheet, [['在职人员工资表'], [month]])
    })
  nameMonth('三月份')
  const { run } = await generateMonth(core, input)
  const files = [salaryWorkbookPath, socialSecurityWorkbookPath, taxWorkbookPath]
  // All three files have new bytes but the same data as the versions the run was made from, so
  // each must still be taken for its source and moved.
  for (const file of files) saveAgain(file)
  const { leftFiles } = await closeMonth(core, run.id)
  assert.deepEqual(leftFiles, [])
  assert.deepEqual(readSources(core), [])
  await cancel(core, run.id)

  // Now the salary workbook names April and a tax cell holds another amount, while the declaration
  // is untouched. Only the first two may be refused as sources of March.
  nameMonth('四月份')
  saveAgain(taxWorkbookPath, (sheet) => {
    sheet.J2 = { t: 'n', v: 16 }
  })
  // Exported and not generated, so that the run remains the one made from the earlier contents.
  await exportFiles(core, run.id)
  assert.deepEqual(
    (await closeMonth(core, run.id)).leftFiles,
    namesOf([salaryWorkbookPath, taxWorkbookPath]),
  )
})

test('a close and its cancellation touch neither later files nor foreign folders', async () => {
  await using core = await startTestCore(LAST_DAY)
  const input = await prepareMonth(core, { mode: 'salary-workbook' })
  const { run } = await generateMonth(core, input)
  const { salaryWorkbookPath, socialSecurityWorkbookPath, taxWorkbookPath } = input
  const paths = [salaryWorkbookPath, socialSecurityWorkbookPath, taxWorkbookPath].map(String)
  // Read after generating, since that wrote the tax into the salary workbook. Then all three paths
  // are overwritten, and the close has only our own copies to archive.
  const march = paths.map((file) => readFileSync(file, 'base64'))
  for (const file of paths) writeFileSync(file, '四月')

  const { files, leftFiles, archiveDir } = await closeMonth(core, run.id)
  assert.deepEqual(leftFiles, namesOf(paths))
  assert.deepEqual(
    files.slice(1, 4).map((file) => readFileSync(file, 'base64')),
    march,
  )

  // As in a database that was restored from the other installation of this PC.
  const foreign = path.join(core.root, '另一套')
  cpSync(archiveDir, foreign, { recursive: true })
  await core.sql(
    `UPDATE monthly_payroll_runs
     SET archive_dir = ?1, archive_manifest = replace(archive_manifest, archive_dir, ?1),
       voucher_import_path = replace(voucher_import_path, archive_dir, ?1)`,
    foreign,
  )
  // One logged move now starts from a path in the foreign folder. A cancellation that followed the
  // log blindly would create a file there.
  await core.sql(
    `UPDATE file_operation_logs SET file_path = ?1 || '/启动.cmd' WHERE file_label = '个税'`,
    foreign,
  )
  const before = readdirSync(foreign)
  await cancel(core, run.id)
  assert.deepEqual(readdirSync(foreign), before)
  for (const file of paths) assert.equal(readFileSync(file, 'utf8'), '四月')
})

test('a close that stopped half-way is undone or repeated', async () => {
  await using core = await startTestCore(LAST_DAY)
  const input = await prepareMonth(core)
  let { run } = await generateMonth(core, input)
  const [tables, sources] = [await readTables(core), readSources(core)]
  // A month whose close never began has no receipt, so there is nothing to undo.
  await assert.rejects(cancel(core, run.id), /缺少本机未完成月结的可靠留痕/)

  // The first stop comes when the declaration has already been moved, the second inside the
  // transaction that advances the tables, and the third after that transaction has committed. Only
  // the third leaves the tables in April.
  const stops = [
    `INSERT ON file_operation_logs WHEN NEW.file_label = '个税'`,
    'UPDATE OF 月份 ON 其他工资',
    'UPDATE OF archived_at ON monthly_payroll_runs',
  ]
  for (const write of stops) {
    await failClose(core, run.id, write)
    assert.equal((await listRuns(core))[0].canCancelIncompleteMonthClose, true)
    assert.equal((await cancel(core, run.id)).isOutdated, true)
    assert.deepEqual([await readTables(core), readSources(core)], [tables, sources])
    // The cancellation marks the run as outdated, so each round needs a fresh one.
    run = (await generateMonth(core, input)).run
  }

  // The same stops without a cancellation between them: each attempt goes on from what the one
  // before had finished and gets one stop further.
  for (const write of stops) await failClose(core, run.id, write)
  const { files, periodAdvance } = await closeMonth(core, run.id)
  assert.equal(files.filter(existsSync).length, 6)
  // The third attempt had already advanced the tables, so the last finds no rows to move. The
  // month is 4 and not 5.
  assert.deepEqual(periodAdvance?.worksheetRows[0], { worksheetName: '在职工资', rowCount: 0 })
  assert.deepEqual(await core.sql('SELECT 月份 FROM 在职工资'), [{ 月份: 4 }])
  await cancel(core, run.id)
  assert.deepEqual([await readTables(core), readSources(core)], [tables, sources])
})

test("December closes with insurance arrears, and leaves a version's own copy in place", async () => {
  await using core = await startTestCore({ now: '2025-12-31T16:00:00' })
  const school = inventSchool(3, { year: 2025, month: 12 })
  const input = await prepareMonth(core, { school })
  const { name, idCard } = school.people[0]
  const insurance = { pension: 80, annuity: 40, medical: 0, unemployment: 0 }
  // The arrears explain the deduction set below: pension 80 + annuity 40 = 120.
  const classification = {
    ...{ version: 1, unitName: SCHOOL_UNIT.unitFullName, period: '2025-12' },
    ...{ sourceName: '补缴.xlsx', sourceSha256: 'a'.repeat(64) },
    entries: [{ idCard, batchCode: '001', name, sourceRow: 2, amount: 120, insurance }],
  }
  await core.sql('UPDATE 在职工资 SET 补扣工资 = 120')
  await core.sql(
    'INSERT INTO operation_batches (kind, meta_json) VALUES (?, ?)',
    SALARY_WRITEBACK_CLASSIFICATION_KIND,
    JSON.stringify(classification),
  )
  await generateMonth(core, input)
  const [{ copy }] = await core.sql(
    `SELECT archive_path AS copy FROM monthly_payroll_source_versions WHERE kind = 'tax'`,
  )
  // With the runs gone, the month is made anew from the version's own copy as its tax file.
  await core.sql('DELETE FROM monthly_payroll_runs')
  const { run } = await generateMonth(core, { ...input, taxWorkbookPath: copy })
  // Both deductions count: 4385 - 120 - 15 = 4250.
  assert.deepEqual([run.taxTotal, run.activeActualPay], [15, 4250])

  const { files, periodAdvance } = await closeMonth(core, run.id)
  assert.deepEqual(periodAdvance?.to, { year: 2026, month: 1 })
  // Both files can be read after the close, so the copy was duplicated and not moved.
  assert.deepEqual(readFileSync(files[1]), readFileSync(copy))
})

test('the next month carries its changes, retired back pay and final deductions to the cent', async () => {
  await using core = await startTestCore(LAST_DAY)
  const march = await generateMonth(core, await prepareMonth(core))
  await closeMonth(core, march.run.id)
  await core.setNow('2025-04-30T16:00:00')
  await core.login()
  const school = inventSchool(3, { year: 2025, month: 4 })
  const { salaryWorkbookPath: _, ...paths } = writeSourceFiles(core.instance.importFolder, school)
  // A raise of 65.35 with two months of back pay, 130.7. Active net pay becomes 4385 + 65.35 +
  // 130.7 - 15 = 4566.05.
  await core.sql('UPDATE 在职工资 SET 薪级工资 = 薪级工资 + 65.35, 补发工资 = 130.7')
  await core.sql('UPDATE 退休工资 SET 住房补贴 = 210.1, 补发工资 = 20.2')
  // March's run is the only one so far. April has to pick up the deduction from its snapshot, by
  // the execution month.
  await core.sql(
    `UPDATE monthly_payroll_runs
     SET report_snapshot = json_set(report_snapshot, '$.insuranceFinalResults', json(?))`,
    JSON.stringify([sampleFinalDeduction(120.15, { executionMonth: '2025-04' })]),
  )

  const { run, report } = await generateMonth(core, { dataSourceMode: 'integrated', ...paths })
  const rowsOf = (name: string) => findReportSheet(report, name)?.rows ?? []
  // Retired housing is 210.1 + 20.2 = 230.3. Salary less active net pay is 5906.05 - 4566.05 =
  // 1340, the deduction in the voucher: 6936.35 - 1340 = 5596.35.
  assert.deepEqual(
    [run.salaryTotal, run.activeActualPay, run.retiredHousing, run.actualPay],
    [5906.05, 4566.05, 230.3, 5596.35],
  )
  assert.deepEqual(rowsOf('报销凭证')[1].slice(2, 5), [6936.35, 1340, 5596.35])
  assert.deepEqual(
    rowsOf('补发工资').map((row) => [row[5], row[9], row[23]]),
    [[130.7, -15, -120.15]],
  )
  assert.equal(rowsOf('退休补发工资')[0][5], 20.2)
  assert.ok(report.salaryImportSheets?.[0].aoa.flat().includes(1565.35))
  assert.ok(report.retiredSalaryImportSheets?.[0].aoa.flat().includes(210.1))

  const [tables, sources] = [await readTables(core), readSources(core)]
  const { files } = await closeMonth(core, run.id)
  assert.equal(
    namesOf(files.filter(existsSync))
      .map((name) => name.split('_')[0])
      .join(' '),
    '社保 个税 保险导入 工资导入 补发工资 凭证 退休房补变动 退休补发 清单',
  )
  // The 20.2 of back pay was paid once and is gone, while the new housing amount stays.
  assert.deepEqual(await core.sql('SELECT 实发合计 FROM 退休工资'), [{ 实发合计: 210.1 }])
  await cancel(core, run.id)
  assert.deepEqual([await readTables(core), readSources(core)], [tables, sources])
})

test('without a log of the moves, sources go back by their names', async () => {
  await using core = await startTestCore(LAST_DAY)
  const input = await prepareMonth(core)
  const { run } = await generateMonth(core, input)
  // This first close tells where the archive lies. Cancelling removes that folder, and the export
  // brings it back with new output files.
  const { archiveDir } = await closeMonth(core, run.id)
  await cancel(core, run.id)
  await exportFiles(core, run.id)
  const takenName = '个税_20250331_个税计算表.xlsx'
  // An empty file occupies the name that the tax file would get, so the close must take the name
  // with _2.
  writeFileSync(path.join(archiveDir, takenName), '')

  const { files } = await closeMonth(core, run.id)
  assert.equal(path.basename(files[1]), '个税_20250331_个税计算表_2.xlsx')
  const archived = files.slice(0, 2).map((file) => readFileSync(file))
  // Without the log nothing tells which archived file came from which path, and the added _2 must
  // not keep the tax file from finding its way back.
  await core.sql('DELETE FROM file_operation_logs')
  await cancel(core, run.id)
  const { socialSecurityWorkbookPath = '', taxWorkbookPath = '' } = input
  assert.deepEqual(
    [socialSecurityWorkbookPath, taxWorkbookPath].map((file) => readFileSync(file)),
    archived,
  )
  // The empty file was never part of the close, so it stays.
  assert.deepEqual(readdirSync(archiveDir), [takenName])
})
