/*
 * Tests the write-back of taxes into a real salary workbook on disk, both without Excel and
 * through a faked PowerShell start. Each test builds its workbook with prepare, runs the
 * write-back, and then compares file bytes, parsed figures, modification times and backups. The
 * original bytes that prepare returns are the yardstick for backups and for workbooks that must
 * stay untouched.
 */
import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { test } from 'node:test'
import type { BookType } from '@e965/xlsx'
import { openBusiness } from '../../../../tests/support/business.ts'
import { inventSchool } from '../../../../tests/support/school.ts'
import { salarySheets } from '../../../../tests/support/source-files.ts'
import { type Cell, workbookBytes } from '../../../../tests/support/workbooks.ts'
import { dataRootPath, tempPeriodPath } from '../../app/instance/index.ts'
import { parseSalaryWorkbook } from './salary-workbook.ts'
import { withTaxWritten } from './tax-cells.ts'
import { writeTaxBackIntoSalaryWorkbook } from './tax-write-back.ts'
import { listMonthlyPayrollSourceVersions, registerMonthlyPayrollSources } from './versions.ts'

const period = { year: 2025, month: 3 }
const stamp = '20250310090000'

/**
 * Every active person gets a tax of 12.34. The curly quotes in the file name matter to the Excel
 * path: PowerShell takes them for string quotes, so the script has to double them.
 */
async function prepare(root: string, sheets: Record<string, Cell[][]>, format?: BookType) {
  const workbookPath = path.join(root, `表‘终’.${format ?? 'xlsx'}`)
  const bytes = Buffer.from(workbookBytes(sheets, format))
  writeFileSync(workbookPath, bytes)
  const salary = await parseSalaryWorkbook(workbookPath)
  const taxes = Object.fromEntries(salary.activePeople.map(({ idCard }) => [idCard, 12.34]))
  return { workbookPath, salary, taxes, period, stamp, bytes }
}

test('without Excel the tax is written and the results that depend on it move', async () => {
  await using business = await openBusiness()
  const sheets = salarySheets(inventSchool(5))
  // The first three rows are headings; the people start at index 3.
  const [first, second] = sheets.公办在职.slice(3)
  // Blanks inside the identity number must not keep the person from being found.
  first[2] = String(first[2]).replace('1990', ' 1990 ')
  // Index 24 is column Y, the tax cell; here it starts out empty.
  first[24] = null
  // A typed number instead of a calculated result: the second person's 实发合计 must still be 1000
  // afterwards.
  second[28] = 1000
  const total = sheets.公办在职[6]
  // The stored result 0 is out of date on purpose, so the sum has to be worked out anew when the
  // tax is written.
  total[24] = { t: 'n', f: 'SUM(Y4:Y6)', v: 0, z: '#,##0' }
  const writeBack = await prepare(business.root, sheets)
  const { workbookPath, salary: before, taxes } = writeBack
  // 1000 seconds, which is 1,000,000 ms; the write-back adds one second, hence the 1_001_000
  // expected below.
  utimesSync(workbookPath, 1000, 1000)
  // The third person has no tax in the file, so the values must stay as they were.
  delete taxes[before.activePeople[2].idCard]

  const backup = String(await writeTaxBackIntoSalaryWorkbook(writeBack))
  assert.equal(backup, tempPeriodPath(2025, 3, '工资表回写备份', `个税回写前_${stamp}_表‘终’.xlsx`))
  const salary = await parseSalaryWorkbook(workbookPath)
  assert.partialDeepStrictEqual(
    salary.activePeople.map(({ values }) => values),
    [
      { 当月个人所得税: 12.34, 代扣合计: 1337.34, 实发合计: 4372.66 },
      { 当月个人所得税: 12.34, 实发合计: 1000 },
      before.activePeople[2].values,
    ],
  )
  assert.equal(statSync(workbookPath).mtimeMs, 1_001_000)
  const changeOf = (item: string) => (salary.active[item] - before.active[item]).toFixed(2)
  // Two people at 12.34 make 24.68. The fixed two decimals hide floating-point noise in the
  // differences.
  assert.deepEqual(['个税', '五险一金', '实发工资合计'].map(changeOf), ['24.68', '24.68', '-24.68'])

  const written = readFileSync(workbookPath)
  // Parsed again, the workbook already holds these taxes, so nothing differs and neither a backup
  // nor a write may follow.
  assert.equal(await writeTaxBackIntoSalaryWorkbook({ ...writeBack, salary }), undefined)
  assert.deepEqual(readFileSync(workbookPath), written)

  // A tax of 0 for one person differs from the 12.34 now in the workbook, which makes both calls
  // below write again.
  const later = { ...writeBack, salary, taxes: { [salary.activePeople[0].idCard]: 0 } }
  assert.equal(
    await writeTaxBackIntoSalaryWorkbook({ ...later, earlierBackupPath: backup }),
    backup,
  )
  // Without the earlier path a new backup is made; the stamp is the same, so its name is taken and
  // it gets _2.
  assert.equal(await writeTaxBackIntoSalaryWorkbook(later), backup.replace('.xlsx', '_2.xlsx'))
  assert.deepEqual(readFileSync(backup), writeBack.bytes)
})

test('a version keeps its content when the tax is written into its copy', async () => {
  await using business = await openBusiness()
  const writeBack = await prepare(business.root, salarySheets(inventSchool()))
  const { workbookPath, salary, bytes } = writeBack
  await registerMonthlyPayrollSources({ ...period, salaryWorkbookPath: workbookPath }, { salary })
  // Looked up anew at each call, because the write-back moves the version to another copy: the
  // first call gives the file to be changed, the second the one that must still hold the original
  // bytes.
  const copy = () => String(listMonthlyPayrollSourceVersions(business.db, period)[0].archivePath)

  await writeTaxBackIntoSalaryWorkbook({ ...writeBack, workbookPath: copy() })
  assert.deepEqual(readFileSync(copy()), bytes)
})

test('a workbook that cannot be written stays as it is', async () => {
  await using business = await openBusiness()
  const { 公办在职, 遗补 } = salarySheets(inventSchool())
  const writeBack = await prepare(business.root, { 公办在职 }, 'xls')
  // The second element goes into a regular expression, so .* in it is a pattern. All cases reuse
  // the .xls path and the salary parsed at first, so the taxes still differ and the write is
  // attempted.
  const cases: [Buffer, string][] = [
    [writeBack.bytes, '本机没有 Excel，只能回写 .xlsx 工资表，请另存为 .xlsx 后重试'],
    [workbookBytes({ 遗补 }), '工资表中未找到 公办在职 工作表'],
    [workbookBytes({ 公办在职: 公办在职.slice(0, 4) }), '公办在职表未找到“合计”行'],
    [workbookBytes({ 公办在职 }).subarray(0, 2000), '.*损坏'],
  ]
  for (const [bytes, reason] of cases) {
    writeFileSync(writeBack.workbookPath, bytes)
    await assert.rejects(writeTaxBackIntoSalaryWorkbook(writeBack), {
      message: new RegExp(`^Excel 回写工资表个税失败：${reason}`),
    })
    assert.deepEqual(readFileSync(writeBack.workbookPath), bytes)
  }
  await assert.rejects(writeTaxBackIntoSalaryWorkbook({ ...writeBack, workbookPath: '' }), {
    message: '工资表文件不存在，无法回写个税：未提供路径',
  })
  // The new content is worked out before the backup is made, so a failure there leaves not even
  // the folder.
  assert.ok(!existsSync(tempPeriodPath(2025, 3, '工资表回写备份')))
})

test('Excel gets the tax of 2,000 people in a data file that does not stay', async () => {
  let exitCode = 0
  let written: Buffer | undefined
  const calls: { args: readonly string[]; data: unknown }[] = []
  await using business = await openBusiness({
    // Plays the part of Excel: it reads the data file while that exists and, once written is set,
    // puts the finished workbook in place.
    async startPowerShell(args) {
      const [dataFile] = readdirSync(dataRootPath('临时脚本'))
      if (written) writeFileSync(writeBack.workbookPath, written)
      calls.push({
        args,
        data: JSON.parse(readFileSync(dataRootPath('临时脚本', dataFile), 'utf8')),
      })
      return { exitCode, output: '', errorOutput: '' }
    },
  })
  const writeBack = await prepare(business.root, salarySheets(inventSchool()))
  // So many entries would not fit on a Windows command line, which is why they must travel in the
  // data file.
  for (const { idCard } of inventSchool(2000).people) writeBack.taxes[idCard] = 12.34
  // The fake reports success but has changed nothing; only reading the workbook again reveals
  // that.
  await assert.rejects(writeTaxBackIntoSalaryWorkbook(writeBack), {
    message: /^Excel 回写工资表个税失败：王文华 的个税没有写进/,
  })

  written = await withTaxWritten(writeBack.bytes, writeBack.taxes)
  utimesSync(writeBack.workbookPath, 1000, 1000)
  const backup = String(await writeTaxBackIntoSalaryWorkbook(writeBack))
  const [{ args, data }] = calls
  assert.equal(
    args.slice(0, -1).join(' '),
    '-NoProfile -NonInteractive -ExecutionPolicy Bypass -OutputFormat Text -EncodedCommand',
  )
  assert.ok(args.join(' ').length < 32_000)
  // PowerShell expects an encoded command as base64 of UTF-16LE text.
  const script = Buffer.from(String(args.at(-1)), 'base64').toString('utf16le')
  assert.match(script, /AutomationSecurity = 3.+\$workbook = /s)
  assert.match(script, /^\$ProgressPreference = 'SilentlyContinue'.*表‘‘终’’\.xlsx', 3, \$false,/s)
  assert.deepEqual(data, writeBack.taxes)
  assert.deepEqual(readFileSync(backup), writeBack.bytes)
  // The fake's own write gave the file the present time, so this holds only if the time is taken
  // before the run and set after it.
  assert.equal(statSync(writeBack.workbookPath).mtimeMs, 1_001_000)

  // The workbook would be complete this time too; the exit code alone must make it fail.
  exitCode = 5
  await assert.rejects(writeTaxBackIntoSalaryWorkbook(writeBack), {
    message: 'Excel 回写工资表个税失败：PowerShell 退出码 5',
  })
  assert.deepEqual(readdirSync(dataRootPath('临时脚本')), [])
})
