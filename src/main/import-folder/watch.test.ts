/*
 * Exercises the path of a dropped workbook through the import folder: it is imported and moved,
 * refused and moved, kept waiting, or left where it is for another feature. Most tests write a
 * real workbook with drop() and call processWatchedImportFile directly, so they don't depend on
 * the watcher's timing; then they check the folders, the tables, the logs and the list of deferred
 * files. All tests share one database and one set of folders, which are emptied before each test.
 * The last test starts the real watcher, which stays on, so it has to remain last.
 */
import assert from 'node:assert/strict'
import { readdirSync, rmSync, writeFileSync } from 'node:fs'
import { mkdir, utimes, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { after, beforeEach, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { openBusiness } from '../../../tests/support/business.ts'
import { inventSchool } from '../../../tests/support/school.ts'
import { taxRows } from '../../../tests/support/source-files.ts'
import { eventually } from '../../../tests/support/waiting.ts'
import { workbookBytes } from '../../../tests/support/workbooks.ts'
import { DEFAULT_UNIT_SETTINGS } from '../../shared/app/settings.ts'
import { setNow } from '../app/clock.ts'
import { importedFolder, importFailedFolder, importFolderPath } from '../app/instance/index.ts'
import { countRunningOperations } from '../app/requests/index.ts'
import { filterPersonnelExpensePlanRows } from '../portal/personnel-expense-plan.ts'
import { readPersonnelFundingTableFromFolder } from './funding-table.ts'
import { listImportLogs } from './log.ts'
import { listDeferredFiles, processWatchedImportFile } from './process-file.ts'
import {
  detectAnnualAdjustmentSources,
  detectMonthlyPayrollSources,
  routeFeatureInputFile,
} from './sources.ts'
import { getImportWatcherStatus } from './status.ts'
import { watchImportFolder } from './watcher.ts'

/**
 * Opened once for all tests, so whatever a test leaves behind has to be cleared in beforeEach.
 */
const business = await openBusiness()
const { db } = business
after(() => business.close())

const ZHANG = '110101199001010011'
const RESUME = [
  ['姓名', '身份证号码', '开始时间', '职级'],
  ['张三', ZHANG, '201203', '十二级'],
]
type Sheet = (string | number | null)[][]

// Resets the clock, the tables that the tests count, and the folders. The recursive, forced
// removal also copes with a target folder that is missing or that a test has replaced by a plain
// file.
beforeEach(() => {
  setNow(new Date('2025-03-20T09:00:00'))
  db.exec(
    'DELETE FROM 职级简历; DELETE FROM 人事信息; DELETE FROM 在职工资; DELETE FROM import_logs',
  )
  for (const folder of [importedFolder(), importFailedFolder()])
    rmSync(folder, { recursive: true, force: true })
  for (const name of readdirSync(importFolderPath()))
    rmSync(path.join(importFolderPath(), name), { recursive: true })
})

/**
 * Writes a one-sheet workbook straight into the import folder. An existing file of that name is
 * overwritten, which some tests use to change a file's content.
 */
async function drop(name: string, sheet: Sheet, sheetName = 'Sheet1'): Promise<string> {
  const file = importFolderPath(name)
  await writeFile(file, workbookBytes({ [sheetName]: sheet }))
  return file
}
const filesIn = (folder: string) => readdirSync(folder).sort()
const count = (table: string) => db.get(`SELECT COUNT(*) AS n FROM "${table}"`)?.n

test('an imported file moves to 已导入, the same one again becomes _v2 and changes nothing', async () => {
  const people = [
    ['姓名', '身份证号码', '参加工作时间'],
    ['张三', ZHANG, '201209'],
  ]
  // The first turn imports one person. The second drops identical content under the same name, so
  // the archive needs the _v2 suffix and no row is added.
  for (let turn = 0; turn < 2; turn++) await processWatchedImportFile(await drop('a.xlsx', people))
  assert.deepEqual(filesIn(importedFolder()), ['a.xlsx', 'a_v2.xlsx'])
  assert.equal(count('人事信息'), 1)
  // The log lists the newest entry first, so the second import comes before the first.
  const [again, first] = await listImportLogs()
  assert.deepEqual([first.importedRows, again.importedRows], [1, 0])
})

test('a source that the month close takes away while it is looked at is no failure', async () => {
  // The growing delays let the deletion fall at different stages of the processing, from at once
  // to 32 ms later.
  for (const waitMs of [0, 1, 2, 4, 8, 16, 32]) {
    const file = await drop('个税计算表.xlsx', taxRows(inventSchool()) as Sheet)
    // rmSync runs without force and would throw on a missing file, so this also shows that
    // processing has not moved the source away before the deletion.
    await Promise.all([processWatchedImportFile(file), wait(waitMs).then(() => rmSync(file))])
    // By now the file is certainly gone; a call for a vanished path must neither log a failure nor
    // defer it.
    await processWatchedImportFile(file)
  }
  const failed = (await listImportLogs()).filter(({ ok }) => !ok)
  assert.deepEqual([failed, listDeferredFiles()], [[], []])
})

/**
 * Each case gives the sheet, a pattern that every log message must match, and the worksheet names
 * of the expected entries in listed order. An undefined name stands for an entry without a
 * worksheet; the last case expects two entries for one file.
 */
const failures: [what: string, sheet: Sheet, message: RegExp, loggedBy: unknown[]][] = [
  ['unknown headers', [['甲', '乙']], /^no matching header row found$/, [undefined]],
  [
    "a school's own salary workbook",
    [
      ['序号', '姓名', '身份证号码', '基础工资', '津补贴', '应发', '扣款', '实发'],
      [1, '张三', ZHANG, 3500, 2210, 5710, 1325, 4385],
    ],
    /^(closest|no) .+\n如果这是本单位的工资表：.*“公办在职”工作表.*改用本地工资数据$/,
    [undefined],
  ],
  [
    'a refusal by the import',
    [
      ['姓名', '身份证号码', '参加工作时间'],
      ['张三', null, '201209'],
    ],
    /有 1 行缺少 身份证号码/,
    [undefined, '人事信息'],
  ],
]
for (const [what, sheet, message, loggedBy] of failures)
  test(`${what}: the file moves to 导入失败 and is logged`, async () => {
    await processWatchedImportFile(await drop('a.xlsx', sheet))
    assert.deepEqual(filesIn(importFailedFolder()), ['a.xlsx'])
    const logs = await listImportLogs()
    // Comparing the whole list of names also fixes how many entries the failure may write.
    assert.deepEqual(
      logs.map(({ worksheetName }) => worksheetName),
      loggedBy,
    )
    for (const log of logs) {
      assert.deepEqual([log.fileName, log.ok], ['a.xlsx', false])
      assert.match(log.message, message)
    }
  })

test('a file that another program holds is imported once and moved later', async () => {
  // Nothing can be moved into a folder that is a file.
  writeFileSync(importedFolder(), '')
  const file = await drop('简历.xlsx', RESUME)
  // The import succeeds in the first turn and only the move fails, so the further turns must retry
  // the move without adding the row again.
  for (let turn = 0; turn < 3; turn++) await processWatchedImportFile(file)
  assert.equal(count('职级简历'), 1)
  assert.deepEqual(listDeferredFiles(), [file])

  rmSync(importedFolder())
  // With the blocking file gone, the same call finishes the move and takes the file off the
  // deferred list.
  await processWatchedImportFile(file)
  assert.deepEqual(filesIn(importedFolder()), ['简历.xlsx'])
  assert.deepEqual(listDeferredFiles(), [])

  // The finished move ends the protection against a second import, so the same content under the
  // same name now adds a second row.
  await processWatchedImportFile(await drop('简历.xlsx', RESUME))
  assert.equal(count('职级简历'), 2, 'dropped again on purpose, it is imported again')
})

test('on a full disk a sound file waits', async () => {
  // with() returns a changed copy and leaves RESUME alone. The 2000 names of 200 characters take
  // about 1.2 MB in UTF-8, far more than the free room left in pages already allocated.
  const rows = Array.from({ length: 2000 }, () => RESUME[1].with(0, '张'.repeat(200)))
  const file = await drop('简历.xlsx', [RESUME[0], ...rows])
  // SQLite doesn't lower this limit below the current size of the database, so the file simply
  // can't grow any more.
  db.exec('PRAGMA max_page_count = 1')
  await processWatchedImportFile(file)
  // The limit is lifted before the checks, so that the retry below has room to import the file.
  db.exec('PRAGMA max_page_count = 1000000')
  assert.deepEqual(listDeferredFiles(), [file])
  assert.match((await listImportLogs())[0].message, /^磁盘已满/)

  await processWatchedImportFile(file)
  assert.deepEqual(filesIn(importedFolder()), ['简历.xlsx'])
})

test('a changed file is a new one, also while its old content could not be moved', async () => {
  writeFileSync(importedFolder(), '')
  await processWatchedImportFile(await drop('简历.xlsx', RESUME))
  // Overwrites the file that is still waiting to be moved. Its new content has two data rows,
  // which join the one imported before and make three.
  const file = await drop('简历.xlsx', [...RESUME, ['李四', null, '202001', '十一级']])
  rmSync(importedFolder())
  await processWatchedImportFile(file)
  assert.equal(count('职级简历'), 3)
})

test('a salary file of the coming month is known to wait until the tables are there', async () => {
  // The salary table stands at March while the file below is for April, so the import has to wait.
  db.run(`INSERT INTO 在职工资 (业务年度, 月份, 姓名) VALUES (2025, 3, '王五')`)
  const headers = ['业务年度', '月份', '姓名', '证件号码', '工资类别名称']
  const file = await drop('4月.xlsx', [headers, [2025, 4, '张三', ZHANG, '事业在职人员']])
  // The second turn shows that a retry neither gives up on the file nor lists it twice.
  for (let turn = 0; turn < 2; turn++) await processWatchedImportFile(file)
  assert.deepEqual(listDeferredFiles(), [file])

  await processWatchedImportFile(await drop('简历.xlsx', RESUME))
  // The status gives notices of waiting files apart from the logs, leaving out those that the logs
  // already show. Only the finished import is in the logs here, so 4月.xlsx has to appear under
  // waiting.
  const { logs, waiting = [] } = await getImportWatcherStatus()
  assert.deepEqual(
    logs.map(({ fileName }) => fileName),
    ['简历.xlsx'],
  )
  assert.deepEqual(
    waiting.map(({ fileName, isWaiting }) => [fileName, isWaiting]),
    [['4月.xlsx', true]],
  )
  assert.match(waiting[0].message, /月份推进后自动重试$/)

  // Moves the table on to April, after which the same file goes through without being dropped
  // again.
  db.exec('UPDATE 在职工资 SET 月份 = 4')
  await processWatchedImportFile(file)
  // The status leaves the member out when nothing waits, hence undefined and not an empty list.
  assert.equal((await getImportWatcherStatus()).waiting, undefined)
})

const SALARY_SHEET = [
  ['姓名', '身份证号', '岗位工资', '薪级工资', '实发工资合计'],
  ['张三', ZHANG, 2000, 1500, 3500],
]
const TAX_SHEET = [['姓名', '证件号码', '税款所属期起', '应补(退)税额']]
const SOCIAL_SHEET = [['费款所属期起', '征收品目', '应补（退）费额(元)']]
/**
 * Eleven headers, matched by the eleven cells that row() builds further down. The space inside the
 * last one checks that headers are matched despite it.
 */
const FUNDING_HEADERS = [
  ...['预算代码', '预算单位名称', '基本工资', '津贴补贴', '绩效工资', '提租补贴', '养老保险'],
  ...['医疗保险', '其他社会保障', '职业年金', '住房 公积金'],
]

test('source files of other features stay and are reported', async () => {
  // One file for each route. Some are known by their headers, the salary file is dropped with its
  // own sheet name, and GRXXList1.xlsx has meaningless content and is known by its name alone.
  const features: [name: string, feature: string, sheet: Sheet, sheetName?: string][] = [
    ['工资.xlsx', '工资报账', SALARY_SHEET, '公办在职'],
    ['个税.xlsx', '工资报账', TAX_SHEET],
    ['核对表.xlsx', '人员经费核对', [['核对表'], FUNDING_HEADERS]],
    ['GRXXList1.xlsx', '社保个税', [['甲']]],
    ['退休.xlsx', '退休房补', [['证件号码', '待遇类别', '待遇标准', '费款所属期', '说明', '其他']]],
  ]
  for (const [name, feature, sheet, sheetName] of features) {
    const file = await drop(name, sheet, sheetName)
    assert.equal(await routeFeatureInputFile(file), feature, name)
    await processWatchedImportFile(file)
  }
  // Processing ran on each file, yet all must still lie in the import folder, since importing them
  // would take them from their feature.
  assert.deepEqual(filesIn(importFolderPath()), features.map(([name]) => name).sort())

  const monthlyPayroll = await detectMonthlyPayrollSources(importFolderPath())
  const annualAdjustment = await detectAnnualAdjustmentSources(importFolderPath())
  // Only the salary and tax files count for the month, so the mode is 'salary-tax' although five
  // files lie there.
  assert.equal(monthlyPayroll.mode, 'salary-tax')
  assert.equal(monthlyPayroll.salaryWorkbookName, '工资.xlsx')
  assert.equal(annualAdjustment.housingAccountWorkbookName, 'GRXXList1.xlsx')

  await drop('社保.xlsx', SOCIAL_SHEET)
  // Overwrites the tax file with unknown headers, so tax must drop out while the new social file
  // comes in. An answer remembered from the old content would give 'salary-social-tax'.
  await drop('个税.xlsx', [['甲', '乙']])
  const changed = await detectMonthlyPayrollSources(importFolderPath())
  assert.equal(changed.mode, 'salary-social')
})

test('a source file that could not be read at first is reported once it can', async () => {
  const modeOf = async (isFresh: boolean) =>
    (await getImportWatcherStatus(isFresh)).monthlyPayroll.mode
  // Size and time stay the same, as they do when another program lets go of a file.
  const file = importFolderPath('工资.xlsx')
  // Sets the same modification time after each write, so the broken and the sound version can't be
  // told apart by size and time.
  const put = async (bytes: Buffer) => {
    await writeFile(file, bytes)
    await utimes(file, new Date(0), new Date(0))
  }
  const bytes = workbookBytes({ 公办在职: SALARY_SHEET })
  // Zeroes everything from byte 100 on and keeps the length, which leaves a workbook that can't be
  // read.
  await put(Buffer.from(bytes).fill(0, 100))
  // Repeated looks make sure that a failed reading isn't taken as a lasting answer.
  for (let look = 0; look < 3; look++) assert.equal(await modeOf(true), 'missing-source')
  await put(bytes)
  // A status that isn't fresh waits only briefly for the detection and may still give the old
  // mode, so it is asked until the mode changes.
  await eventually(async () => (await modeOf(false)) !== 'missing-source')
  assert.equal(await modeOf(false), 'salary-only')
})

test('a fresh status knows of a file that came while the folder was being read', async () => {
  await drop('工资.xlsx', SALARY_SHEET, '公办在职')
  const poll = getImportWatcherStatus()
  // Gives the first detection up to 20 ms to list the folder, so that the social file tends to
  // arrive too late for it.
  await Promise.race([poll, wait(20)])
  await drop('社保.xlsx', SOCIAL_SHEET)
  // The fresh request waits for the detection under way and then runs another, so it must know
  // both files.
  assert.equal((await getImportWatcherStatus(true)).monthlyPayroll.mode, 'salary-social')
  // Lets the first request end before the next test clears the folder.
  await poll
})

test('an invoice register is left to invoice intake', async () => {
  const register = [['收款人姓名（必填）', '记账科目', '支付金额', '开票日期']]
  await processWatchedImportFile(await drop('登记.xlsx', register))
  assert.deepEqual(filesIn(importFolderPath()), ['登记.xlsx'])
})

test('the fullest funding table gives the amounts of the own unit', async () => {
  // Mixes the forms that amounts come in: a full-width currency sign with a thousands separator, a
  // dash, and a half-width sign for the other seven.
  const row = (code: string, name: string) => [
    code,
    name,
    '￥1,000.50',
    '-',
    ...Array(7).fill('¥7.00'),
  ]
  await drop('旧.xlsx', [FUNDING_HEADERS, row('999', '旧单位')])
  const table = [
    [...FUNDING_HEADERS, '合同教师'],
    row('012345', '012345青禾中心学校'),
    row('2', '红星小学'),
    [],
  ]
  // Dated to 1970, this table is much older than 旧.xlsx. It must still win, as it has two units
  // against one.
  await utimes(await drop('全.xlsx', table), new Date(0), new Date(0))
  // Without archiving, the file stays in the folder for the second reading at the end of the test.
  const prefill = await readPersonnelFundingTableFromFolder(importFolderPath(), { archive: false })
  assert.deepEqual([prefill.fileName, prefill.message], ['全.xlsx', '读取 2 个单位'])
  // The text '￥1,000.50' becomes 1000.5, the dash becomes 0 and '¥7.00' becomes 7.
  assert.equal(prefill.rows[0].amounts.baseSalary, 1000.5)
  assert.equal(prefill.rows[0].amounts.allowance, 0)
  assert.equal(prefill.rows[0].amounts.pension, 7)

  const unit = { ...DEFAULT_UNIT_SETTINGS, unitFullName: '青禾中心学校' }
  // The settings hold the plain school name while the table puts a code before it; the row must be
  // found all the same.
  const own = filterPersonnelExpensePlanRows(prefill, unit)
  assert.deepEqual(
    own.rows.map(({ unitName }) => unitName),
    ['012345青禾中心学校'],
  )
  assert.equal(own.message, '读取 2 个单位；已按单位设置过滤为 1 个单位')

  const [school] = prefill.rows
  // The kindergarten's name begins with the full name of the school, so a loose match by name
  // could take its row. With an import code set, only the row with budget code 201002 may stay.
  const rows = [
    { ...school, budgetCode: '201003', unitName: '青禾中心学校附属幼儿园' },
    { ...school, budgetCode: '201002' },
  ]
  const byCode = { ...unit, unitImportCode: '201002' }
  assert.deepEqual(filterPersonnelExpensePlanRows({ ...prefill, rows }, byCode).rows, [rows[1]])

  await mkdir(importedFolder(), { recursive: true })
  // Archiving is the default. The dot after 已导入 in the pattern below stands for the path separator
  // of either platform.
  const archived = await readPersonnelFundingTableFromFolder(importFolderPath())
  assert.match(archived.filePath ?? '', /已导入.全_人员经费_\d+\.xlsx$/)
})

// Last, for the watch stays on.
test('a file dropped just as the watch sets out does not wait for the next start', async () => {
  await watchImportFolder()
  // Written right after the watch is set up, when the first listing of the folder is already over,
  // so only the watch itself can notice the file.
  writeFileSync(importFolderPath('简历.xlsx'), workbookBytes({ Sheet1: RESUME }))
  // Waits for the row and also for the running operation to end, so that the test doesn't finish
  // in the middle of an import.
  await eventually(() => count('职级简历') && !countRunningOperations())
})
