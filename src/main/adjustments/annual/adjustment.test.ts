/*
 * Runs the annual adjustment and the personal tax export from request to finished workbook, each
 * test on a newly opened business that holds one invented school. Preview, export and apply go in
 * that order, since the later steps refuse a reference that is no longer current; the tests then
 * read the files back from disk and the rows from the database. Others hand damaged or headerless
 * workbooks to the readers, or put a substitute in place of PowerShell. The clock is fixed at 10
 * March 2025, 09:05, which makes the file names predictable.
 */
import assert from 'node:assert/strict'
import {
  appendFileSync,
  copyFileSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { read, utils } from '@e965/xlsx'
import excel from 'exceljs'
import { writeHousingAccounts } from '../../../../tests/support/adjustment-files.ts'
import { openBusiness, type TestBusiness } from '../../../../tests/support/business.ts'
import { inventIdCard, inventSchool, storeSchool } from '../../../../tests/support/school.ts'
import { type Cell, workbookBytes } from '../../../../tests/support/workbooks.ts'
import type {
  AnnualAdjustmentRequest,
  BatchSelection,
} from '../../../shared/adjustments/annual/types.ts'
import { setNow } from '../../app/clock.ts'
import { insertRow } from '../../app/database/index.ts'
import { dataOutputPath, dataRootPath } from '../../app/instance/index.ts'
import {
  applyAnnualAdjustment,
  exportAnnualAdjustment,
  previewAnnualAdjustment,
} from './adjustment.ts'
import { generatePersonalTaxImportFile } from './personal-tax.ts'
import { readHousingFundAccountWorkbook, readSalaryWorkbookForAdjustment } from './sources.ts'

const school = inventSchool()
const [{ name, idCard }] = school.people
const PAY = { 岗位工资: 300, 薪级工资: 120, 岗位津贴: 100, 生活补贴: 50, 住房补贴: 30, 交通费: 20 }
Object.assign(school.rows.在职工资[0], PAY)
/**
 * The expected rows follow this order: housing fund, pension, annuity, medical, unemployment.
 */
const DEDUCTIONS =
  'SELECT 公积金, 养老保险缴费, 职业年金缴费, 医疗保险, 失业保险 FROM 在职工资 ORDER BY id'
const ITEMS = ['岗位工资', '薪级工资', '教龄津贴', '岗位津贴', '生活补贴', '住房补贴', '交通补贴']

let business: TestBusiness
beforeEach(async () => {
  business = await openBusiness()
  setNow(new Date(2025, 2, 10, 9, 5))
  storeSchool(business.db, school)
})
afterEach(() => business.close())

const preview = (changes: Partial<AnnualAdjustmentRequest> = {}) =>
  previewAnnualAdjustment({
    dataSourceMode: 'integrated',
    housingAccountWorkbookPath: writeHousingAccounts(business.root),
    ...changes,
  })
const exported = async (changes?: Partial<AnnualAdjustmentRequest>) =>
  exportAnnualAdjustment({ ...(await preview(changes)), batchSelections: [] })
const outputs = () => readdirSync(dataOutputPath())

function fileOf(fileName: string, sheets: Record<string, Cell[][]>) {
  const file = path.join(business.root, fileName)
  writeFileSync(file, workbookBytes(sheets, file.endsWith('.xls') ? 'biff8' : 'xlsx'))
  return file
}

function readBack(file = '') {
  const bytes = readFileSync(file)
  // The first two bytes tell the real format, whatever the extension says: d0cf opens the old
  // binary file, 504b a zip package such as xlsx.
  assert.equal(bytes.toString('hex', 0, 2), file.endsWith('.xls') ? 'd0cf' : '504b')
  const { SheetNames, Sheets } = read(bytes, { cellNF: true })
  const sheet = Sheets[SheetNames[0]]
  // Blank rows are dropped, so an index into `rows` counts only rows with content.
  const rows = utils.sheet_to_json<unknown[]>(sheet, { header: 1, blankrows: false, defval: '' })
  return { names: SheetNames, sheet, rows }
}

test('what is declared and reviewed is what is written, once', async () => {
  const result = await exported()
  // A preview has version 1 and the export raises it, hence v2.
  assert.match(result.reviewPath, /澄阜县实验小学年度调整核对_202503100905_\w{8}_v2\.xlsx$/)
  const social = readBack(result.socialBasePath)
  assert.deepEqual(social.rows.slice(3), [[name, '201', idCard, '', ...Array(7).fill(645)]])
  assert.equal(social.rows[0][0], '单位社保费缴费工资年度申报')
  const housing = readBack(result.housingDeclarationPath)
  // 733.33 is 88 / 0.12, and the two shares of 88 make 176. The account keeps its leading zeros
  // because it is written as text.
  assert.deepEqual(housing.rows.slice(2), [
    [idCard, name, 5000, 733.33, 88, 88, 176, 0, '009900000000000001'],
  ])
  assert.deepEqual([social.sheet.C4.z, housing.sheet.A3.z, housing.sheet.I3.z], ['@', '@', '@'])
  assert.deepEqual(
    housing.sheet['!merges']?.map((range) => utils.encode_range(range)),
    ['A1:I1'],
  )
  assert.deepEqual(readBack(result.reviewPath).names, [
    '核对说明',
    '逐项批次核对',
    '年度计算',
    '待核查',
  ])
  assert.deepEqual(business.table(DEDUCTIONS), [[600, 400, 200, 100, 25]])

  const receipt = await applyAnnualAdjustment(result)
  assert.deepEqual(business.table(DEDUCTIONS), [[88, 51.54, 25.77, 17.89, 3.22]])
  const [row] = business.db.all('SELECT * FROM 在职工资')
  for (const { fieldName, newValue } of result.reviewRows) assert.equal(row[fieldName], newValue)
  // 88 + 51.54 + 25.77 + 17.89 + 3.22 = 186.42: the row's total has been recomputed along with the
  // five deductions.
  assert.deepEqual([row.代扣工资, receipt.integratedApplied], [186.42, 5])
  assert.deepEqual(await applyAnnualAdjustment(result), receipt)
  assert.equal((await exported()).status, 'no-changes')
})

test('an amount in two batches goes to the chosen one', async () => {
  // Both batches now carry 公积金 600, while the other deductions are 0 in the second, so only the
  // housing fund is in doubt.
  const second = { ...school.rows.在职工资[0], 工资批次编码: '2', 岗位工资: 0, 养老保险缴费: 0 }
  insertRow(business.db, '在职工资', { ...second, 职业年金缴费: 0, 医疗保险: 0, 失业保险: 0 })
  const shown = await preview()
  const choosing = (batchSelections: BatchSelection[]) =>
    exportAnnualAdjustment({ ...shown, batchSelections })
  // The refused call has not raised the version, so the same `shown` still serves for the next
  // one.
  await assert.rejects(choosing([]), /的公积金尚未确认批次/)
  // The batch was stored as '2' and is chosen as '002'. Its row takes the whole 136, and the other
  // goes from 600 to 0.
  await applyAnnualAdjustment(await choosing([{ idCard, fieldName: '公积金', batchCode: '002' }]))
  // Items of both batches: (988.57 + 100 + 45) × 12 %.
  assert.deepEqual(business.table('SELECT 公积金 FROM 在职工资 ORDER BY id'), [[0], [136]])
})

test('whatever changed since the preview stops the next step for good', async () => {
  const shown = { ...(await preview()), batchSelections: [] }
  business.db.run('UPDATE 退休工资 SET 住房补贴 = 1')
  await assert.rejects(exportAnnualAdjustment(shown), /工资原值已变化/)
  // Putting the old value back does not revive the preview: the first failed check has marked its
  // session invalid, and only a new preview helps.
  business.db.run('UPDATE 退休工资 SET 住房补贴 = 200')
  await assert.rejects(exportAnnualAdjustment(shown), /预览已失效/)
  assert.deepEqual(outputs(), [])

  const result = await exported()
  // One added space is enough to change the file's digest, so `validate` refuses before any row is
  // updated.
  appendFileSync(result.socialBasePath, ' ')
  await assert.rejects(applyAnnualAdjustment(result), /核对文件已变化/)
  assert.deepEqual(business.table(DEDUCTIONS), [[600, 400, 200, 100, 25]])
})

test('a salary workbook gives files but no write', async () => {
  const shownAsYuan = { t: 'n', v: 300, z: '"¥"#,##0.00' } as const
  // Names and pay items stand in two header rows. The second person's identity number is stored as
  // a number, but with 15 digits it is below 1e15 and has lost nothing.
  const salaryWorkbookPath = fileOf('工资表.xlsx', {
    公办在职: [
      ['身份证号', '姓名'],
      [null, null, ...ITEMS],
      [idCard, name, shownAsYuan, 120, 10, 70, 35],
      [999999500101001, '老证', 100],
    ],
  })
  const result = await exported({ dataSourceMode: 'salary-workbook', salaryWorkbookPath })
  // 680 is 580, which the same amounts give in the next test, plus 100 for the second person.
  assert.deepEqual([result.baseTotal, result.housingAmountTotal, result.canApply], [680, 87, false])
  assert.equal(result.housingDeclarationPath, undefined)
  await assert.rejects(applyAnnualAdjustment(result), {
    message:
      '工资表兼容模式只生成新文件，不写入工资数据库；存在未匹配人员，请核查后重新预览；公积金个人账号不完整，请补齐后重新预览',
  })
})

test('a workbook without headers is read by the standard columns', async () => {
  const row = [1, null, idCard, null, name, 300, 120, 9, 9, 10, 70, 35]
  // The 合计 row repeats the amounts and has to be passed over; the unit's name comes from the
  // fourth row of 汇总.
  const file = fileOf('工资表.xlsx', {
    表: [row, row.with(4, '合计')],
    汇总: [[], [], [], ['某校']],
  })
  const amounts = { pension: 46.4, annuity: 23.2, medical: 16.6, unemployment: 2.9 }
  assert.deepEqual(await readSalaryWorkbookForAdjustment(file), {
    unitName: '某校',
    salaryRows: [{ idCard, name, socialBase: 580, housing: 74, ...amounts }],
  })
})

test('lost digits and formula errors refuse the file with their place', async () => {
  const salary = (row: Cell[]) =>
    readSalaryWorkbookForAdjustment(fileOf('表.xlsx', { 表: [['身份证', '姓名', ...ITEMS], row] }))
  await assert.rejects(salary([9.9999919900101e17, name]), /工资表第 2 行的证件号码/)
  await assert.rejects(salary([idCard, name, { t: 'e', v: 0x17 }]), /C2 单元格是公式错误/)
  const accounts = (account: Cell) =>
    readHousingFundAccountWorkbook(
      fileOf('账号.xls', {
        表: [
          ['身份证', '姓名', '个人账号', '缴存基数'],
          [idCard, name, account, 1],
        ],
      }),
    )
  await assert.rejects(accounts(1.234567e17), /第 2 行的个人账号/)
  // The account is taken as Excel displays it: the format of 15 zeros fills 1234567890123 up to
  // 001234567890123.
  const read = await accounts({ t: 'n', v: 1234567890123, z: '000000000000000' })
  assert.equal(read.get(idCard)?.account, '001234567890123')
})

test('a template keeps its other sheets and styles, and loses its old rows', async () => {
  const old = ['旧', '旧', '旧', inventIdCard(1970, 5)]
  const templateWorkbookPath = fileOf('个税.xls', { 别名: [['头'], old, old], 代码: [['留']] })
  const tax = await generatePersonalTaxImportFile({
    templateWorkbookPath,
    incomeFields: ['岗位工资', '薪级工资'],
  })
  const { names, rows, sheet } = readBack(tax.filePath)
  assert.equal(path.basename(tax.filePath), '澄阜县实验小学个税导入_202503100905.xls')
  // The first sheet is filled under its own name, 备注 in column 28 shows that the header was
  // rewritten, and 填表说明 is added behind the sheets already there.
  assert.deepEqual([names, rows[0][27], sheet.D2.z], [['别名', '代码', '填表说明'], '备注', '@'])
  // 420 is the two chosen items, 300 + 120. Then come pension 400, medical 100, unemployment 25
  // and housing 600, and after seven zeros the annuity 200.
  const amounts = [420, 0, 400, 100, 25, 600, ...Array(7).fill(0), 200, ...Array(9).fill(0)]
  assert.deepEqual(rows.slice(1), [['', name, '居民身份证', idCard, ...amounts, '']])

  const book = new excel.Workbook()
  book.addWorksheet('封面')
  const own = book.addWorksheet('缴费工资申报数据')
  // The old rows land in rows 4 and 5. With one person to declare, row 4 must be overwritten in
  // its bold style and row 5 emptied.
  own.addRows([[], [], [], old, old])
  own.getCell('A4').font = { bold: true }
  const socialBaseTemplatePath = path.join(business.root, '社保.xlsx')
  await book.xlsx.writeFile(socialBaseTemplatePath)
  const { socialBasePath } = await exported({ socialBaseTemplatePath })
  const [cover, filled] = (await new excel.Workbook().xlsx.readFile(socialBasePath)).worksheets
  const [first, second] = [filled.getCell('A4'), filled.getCell('A5')]
  assert.deepEqual(
    [cover.name, first.value, first.font.bold, second.value],
    ['封面', name, true, null],
  )
})

test('a damaged template leaves no file', async () => {
  const file = fileOf('模板.xlsx', { 表: [['头']] })
  for (const bytes of [readFileSync(file).subarray(0, 900), Buffer.from('不是工作簿')]) {
    writeFileSync(file, bytes)
    await assert.rejects(exported({ socialBaseTemplatePath: file }), /“模板.xlsx”已损坏/)
    const request = { templateWorkbookPath: file, incomeFields: ['岗位工资'] }
    await assert.rejects(generatePersonalTaxImportFile(request), /已损坏/)
  }
  assert.deepEqual(outputs(), [])
})

test('with PowerShell Excel fills the templates, and nothing stays of a failure', async () => {
  const fills: { script: string; rows: object[] }[] = []
  let exitCode = 0
  // Plays Excel's part: finds the template and output paths in the script, copies one to the other
  // and keeps the data rows. `exitCode` is read at each call, so raising it later makes the same
  // substitute fail.
  business.shell.startPowerShell = async (args) => {
    const script = readFileSync(args[4], 'utf8')
    const [, template, output] = /Copy\('(.+?)', '(.+?)'/.exec(script) ?? []
    const [, data] = /ReadAllText\('(.+?)'/.exec(script) ?? []
    copyFileSync(template, output)
    fills.push({ script, rows: JSON.parse(readFileSync(data, 'utf8')) })
    return { exitCode, output: '', errorOutput: '' }
  }
  const tax = () => generatePersonalTaxImportFile({ incomeFields: ['岗位工资'] })
  await exported()
  await tax()
  const [social, housing, personal] = fills
  assert.deepEqual(social.rows, [{ idCard, name, base: 645 }])
  assert.partialDeepStrictEqual(housing.rows, [{ afterBase: 733.33, monthlyAmount: 176 }])
  assert.partialDeepStrictEqual(personal.rows, [{ idCard, income: 300, annuity: 200 }])
  assert.match(social.script, /缴费工资申报数据/)
  assert.match(personal.script, /"D2:D\$lastRow"\)\.NumberFormat = '@'/)
  // The security setting has to precede the assignment of $workbook; the s flag lets the pattern
  // run across lines.
  for (const { script } of fills) assert.match(script, /AutomationSecurity = 3.+\$workbook = /s)
  assert.equal(outputs().length, 4)

  rmSync(dataOutputPath(), { recursive: true })
  exitCode = 1
  await assert.rejects(tax(), { message: '写入个税导入模板失败：PowerShell 退出码 1' })
  await assert.rejects(exported(), /^Error: 写入社保基数模板失败：/)
  assert.deepEqual([outputs(), readdirSync(dataRootPath('临时脚本'))], [[], []])
})
