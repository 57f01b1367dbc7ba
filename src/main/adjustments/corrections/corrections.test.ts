/*
 * Runs the three correction tools against a real test database and real workbook files: the salary
 * brief, the township check and the retirees' housing allowance. Each test builds an incoming file
 * or table rows, asks for a preview, applies chosen keys and then reads the tables, the exported
 * lists or the messages. Undo is tested along with the writes. The tests share one database, so
 * the salary data and the mode are set afresh before each of them.
 */
import assert from 'node:assert/strict'
import { rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { after, beforeEach, test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import { BRIEF_HEADERS, pensionExportBytes } from '../../../../tests/support/corrections.ts'
import { storeSealedMonths } from '../../../../tests/support/history.ts'
import { inventSchool, storeSchool } from '../../../../tests/support/school.ts'
import { workbookBytes } from '../../../../tests/support/workbooks.ts'
import { insertRow } from '../../app/database/index.ts'
import { dataOutputPath } from '../../app/instance/index.ts'
import { saveMonthlyPayrollSettings } from '../../app/settings/index.ts'
import { readExternalWorkbook } from '../../workbooks/index.ts'
import { findWriteOfOtherMonth, revertLastLoggedBatch } from './logged-updates.ts'
import { applyRetireeHousingChanges, previewRetireeHousingPlan } from './retiree-housing.ts'
import { applySalaryBriefChanges, previewSalaryBrief } from './salary-brief.ts'
import { applyTownshipCheckChanges, loadTownshipCheckPreview } from './township-check.ts'

const business = await openBusiness()
const { db, table } = business
// In service: 王文华 (2000, 1500, 600, 900), 刘晓兰 and 陈春平.
const school = inventSchool(5)
/**
 * The people at indexes 1 and 2 are skipped; index 1 is the retiree of the housing test.
 */
const [first, , , second, third] = school.people
after(() => business.close())
// Integrated mode is the starting point; a test that needs the salary workbook mode switches by
// itself.
beforeEach(() => {
  db.exec('DELETE FROM 乡镇补贴; DELETE FROM monthly_payroll_runs')
  storeSchool(db, school)
  useMode('integrated')
})

const keysOf = (changes: { key: string }[]) => changes.map(({ key }) => key)
const pay = (columns: string) => table(`SELECT ${columns} FROM 在职工资 ORDER BY id`)[0]

function useMode(dataSourceMode: 'integrated' | 'salary-workbook') {
  saveMonthlyPayrollSettings(db, {
    taxField: '补扣工资',
    dataSourceMode,
    remoteTownshipAllowance: 100,
  })
}

/**
 * Each call overwrites the same file, so only the workbook built last can be previewed or applied.
 */
function fileOf(bytes: Buffer): string {
  const filePath = path.join(business.root, '来文.xlsx')
  writeFileSync(filePath, bytes)
  return filePath
}

/**
 * The title with the cutoff is row 1 and the headers are row 2, so the first person stands in row
 * 3.
 */
const briefOf = (...rows: (string | number)[][]) =>
  fileOf(workbookBytes({ 简表: [['工资简表 截止：2025.1'], BRIEF_HEADERS, ...rows] }))

test('a brief is compared, written as ticked with totals and code, and taken back', async () => {
  // Against the stored 2000 and 900, the brief raises one amount to 2100 and lowers the other to
  // 850, hence one normal change and one decrease. The closing total row must not count as a
  // person.
  const filePath = briefOf([1001, '王 文华', 2100, 1500, 600, 850], ['合计', '1 人'])
  const { changes, matchedByName, cutoff } = await previewSalaryBrief({ filePath })
  assert.deepEqual(
    [matchedByName, cutoff, ...changes.map(({ flag }) => flag)],
    [1, '2025-01', 'normal', 'decrease'],
  )

  insertRow(db, 'monthly_payroll_runs', { year: 2025, month: 3, unit_full_name: '澄阜县实验小学' })
  // One valid key and one that matches no change: the first is written, the second only reported.
  const { messages } = await applySalaryBriefChanges({
    filePath,
    selectedKeys: [changes[0].key, '过时的'],
  })
  // The third message is taken out of the comparison.
  assert.deepEqual(messages.toSpliced(2, 1), [
    '已按简表更新在职工资 1 人、1 项',
    '已把 1 人的人员编号记进人事信息，明年起按编号对人',
    '1 项勾选的内容已变化或差异已消失，未写入，请重新预览确认',
  ])
  // The raise of 100 carries into both totals, 5710 to 5810 and 4385 to 4485. The unticked
  // decrease leaves 900 in place.
  assert.deepEqual(pay('岗位工资, 生活补贴, 应发工资, 实发合计'), [2100, 900, 5810, 4485])
  assert.deepEqual(table('SELECT is_outdated FROM monthly_payroll_runs'), [[1]])

  assert.equal(findWriteOfOtherMonth(db, 'salary-brief'), null)
  // Moving all the salary tables on to April makes the March write one of another month. Its two
  // rows are the salary row and the personnel row that received the code.
  for (const name of ['在职工资', '退休工资', '其他工资']) db.run(`UPDATE ${name} SET 月份 = 4`)
  assert.deepEqual(findWriteOfOtherMonth(db, 'salary-brief'), {
    period: { year: 2025, month: 3 },
    rowCount: 2,
  })

  // The first edit touches a column that the tool did not write and must not block the undo; the
  // second changes the written code and must.
  db.exec(
    `UPDATE 在职工资 SET 交通费 = 50; UPDATE 人事信息 SET 人员编号 = '9' WHERE 人员编号 = '1001'`,
  )
  assert.equal(
    revertLastLoggedBatch(db, 'salary-brief').message,
    '已撤销 1 行；1 行写入后又被修改过，未恢复，请人工核对',
  )
  // The totals are worked out anew and not copied back: 5710 plus the later 50 gives 5760.
  assert.deepEqual(pay('岗位工资, 应发工资'), [2000, 5760])
  // The batch counts as undone although one of its rows was skipped.
  assert.throws(() => revertLastLoggedBatch(db, 'salary-brief'), {
    message: '没有可撤销的调资写入',
  })
})

test('a list that cannot be exported does not hide the codes that were written', async (t) => {
  useMode('salary-workbook')
  const filePath = briefOf([1001, '王文华', 2100, 1500, 600, 900])
  const outputFolder = dataOutputPath()
  rmSync(outputFolder, { recursive: true, force: true })
  // A plain file in the place of the output folder makes the export fail. The code has been
  // written by then, so the error has to mention it, and the undo must find that one row.
  writeFileSync(outputFolder, '')
  t.after(() => rmSync(outputFolder))
  await assert.rejects(applySalaryBriefChanges({ filePath }), /已把 1 人.*差异清单没有导出/)
  assert.equal(revertLastLoggedBatch(db, 'salary-brief').restoredRows, 1)
})

test('nobody gets the amounts of a brief row that may be somebody else', async () => {
  db.run(`UPDATE 人事信息 SET 人员编号 = '7' WHERE 身份证号码 = ?`, [first.idCard])
  db.run(`UPDATE 人事信息 SET 人员编号 = '8' WHERE 身份证号码 = ?`, [second.idCard])
  // Code 7 finds the first person despite the changed name. The next row has a matching name but a
  // different code, the third a name that is only similar. The second 7 is a repeat in row 6, and
  // the last row is assigned to somebody whom code 7 has already taken.
  const filePath = briefOf([7, '改了名'], [2, second.name], [3, '陈春坪'], [7, '重复'], [4, '别人'])
  const { unmatched, warnings } = await previewSalaryBrief({
    filePath,
    assignments: { 4: first.idCard },
  })
  assert.deepEqual(
    unmatched.map(({ reason, candidates }) => [reason, ...candidates.map(({ name }) => name)]),
    [
      [`姓名对上了 ${second.name}，但人事信息里此人的人员编号是 8，与简表 2 不一致`, second.name],
      ['在职工资里找不到这个姓名，请指定对应的人', third.name],
      ['指定的人已被简表里另一行占用'],
    ],
  )
  assert.deepEqual(warnings, ['人员编号 7 在简表里出现多次（第 6 行 重复），已跳过重复行'])

  // Two codes with one name leave both rows unmatched. Assigning the person to 22 settles that
  // row, and 21 stays open.
  const twice = briefOf([21, third.name], [22, third.name])
  const codesOf = async (assignments?: Record<string, string>) => {
    const { changes, unmatched } = await previewSalaryBrief({ filePath: twice, assignments })
    return [changes.length > 0, unmatched.map(({ personCode }) => personCode)]
  }
  assert.deepEqual(await codesOf(), [false, ['21', '22']])
  assert.deepEqual(await codesOf({ 22: third.idCard }), [true, ['21']])
  await assert.rejects(previewSalaryBrief({ filePath: '简表.csv' }), /请选择调资简表/)
  // A readable workbook of another kind is refused as well, not just a wrong file type.
  await assert.rejects(
    previewSalaryBrief({ filePath: fileOf(pensionExportBytes(school, 1)) }),
    /不是调资简表/,
  )
})

test('the township check writes what is due, but only lists it beside a salary workbook', async () => {
  insertRow(db, '乡镇补贴', { 姓名: first.name, 身份证号: first.idCard, 新标准: 400 })
  insertRow(db, '乡镇补贴', {
    姓名: second.name,
    身份证号: second.idCard,
    新标准: 400,
    人员状态: '调出',
  })
  db.run(`UPDATE 在职工资 SET 备注一 = '班主任费' WHERE 证件号码 = ?`, [third.idCard])
  const { changes, warnings } = await loadTownshipCheckPreview()
  // The first person is due 400 plus the remote allowance of 100. The second is marked as
  // transferred out, so the table entry does not count and only 100 remains, below the 400 now
  // paid. The third has another use noted for the column and gets a warning instead of a change.
  assert.deepEqual(
    changes.map(({ expected, flag, notInTable }) => [expected, flag, notInTable]),
    [
      [500, 'normal', false],
      [100, 'decrease', true],
    ],
  )
  assert.match(warnings[0], /^陈春平（班主任费） 的「其他一」/)

  useMode('salary-workbook')
  // In this mode the differences go to an exported file, and the pay stays at 400.
  const { exportPath = '' } = await applyTownshipCheckChanges(keysOf(changes))
  assert.equal(
    (await readExternalWorkbook(exportPath)).sheets[0].rows[2][7],
    '应发低于现发；乡镇补贴表里没有此人',
  )
  assert.deepEqual(pay('其他一'), [400])

  useMode('integrated')
  await applyTownshipCheckChanges([changes[0].key])
  assert.deepEqual(pay('其他一, 备注一, 应发工资, 实发合计'), [500, '乡镇补贴', 5810, 4485])
  // The undo also brings the remark back to null and both totals to their earlier amounts.
  assert.equal(revertLastLoggedBatch(db, 'township-check').message, '已撤销 1 行')
  assert.deepEqual(pay('其他一, 备注一, 应发工资, 实发合计'), [400, null, 5710, 4385])
})

test('a retiree gets a fifth of last December and the pension, rounded up', async () => {
  const planFor = (pension: number) =>
    previewRetireeHousingPlan(fileOf(pensionExportBytes(school, pension)))
  await assert.rejects(planFor(3300), /历史工资中没有 2024年12月/)
  storeSealedMonths(db, 5, [{ year: 2024, month: 12 }])
  storeSchool(db, school)
  // With 200 from December: (200 + 3300) / 5 is exactly 700, one cent more gives 700.002 and so
  // 701, and (200 + 700) / 5 is 180, below the present 200.
  const cases = [
    [3300, 700, 'normal'],
    [3300.01, 701, 'normal'],
    [700, 180, 'decrease'],
  ] as const
  for (const [pension, target, flag] of cases) {
    const [change] = (await planFor(pension)).changes
    assert.deepEqual([change.target, change.flag], [target, flag])
  }
  assert.equal((await planFor(0)).skipped[0].reason, '基本养老金为「0」，无法核算，请人工核实')

  // Headers with half-width or full-width stars must be recognised. The number format shows 3300,
  // but the stored 3300.4 has to be used: 3500.4 / 5 is 700.08, which gives 701, while the
  // displayed value would give 700.
  const starred = workbookBytes({
    明细: [
      ['人员明细'],
      ['*姓名', '*证件号码', '＊待遇标准'],
      ['李建芳', school.people[1].idCard, { t: 'n', v: 3300.4, z: '0' }],
    ],
  })
  assert.equal((await previewRetireeHousingPlan(fileOf(starred))).changes[0].target, 701)
  await assert.rejects(previewRetireeHousingPlan(path.join(business.root, '无.xls')), /无法读取/)

  // Keys from the plan for 3000 no longer fit once the file holds 3300, so nothing is written with
  // them.
  const stale = await planFor(3000)
  const { filePath, changes } = await planFor(3300)
  assert.equal((await applyRetireeHousingChanges(filePath, keysOf(stale.changes))).updatedRows, 0)
  const { detailPath } = await applyRetireeHousingChanges(filePath, keysOf(changes))
  assert.deepEqual(table('SELECT 住房补贴, 应发工资小计, 实发合计 FROM 退休工资'), [
    [700, 700, 700],
  ])
  assert.deepEqual((await readExternalWorkbook(detailPath)).sheets[0].rows[1].slice(2), [
    '200',
    '3300',
    '200',
    '700',
    '500',
    '已写入',
  ])
})
