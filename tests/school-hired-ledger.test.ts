/*
 * Sends the `temporary-payroll` requests to a core without a page and checks saving, removal and
 * import of the school-hired ledger. All tests share one core and one stored school. `ask` is the
 * way in for each request, and `preview` bundles the steps of an import: it writes a workbook, has
 * it previewed and returns a `commit` bound to that preview, so a test can change the file or the
 * ledger in between.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, beforeEach, test } from 'node:test'
import { startTestCore, type TestCore } from './support/core.ts'
import { inventIdCard, type School } from './support/school.ts'
import {
  inventSchoolHiredStaff,
  schoolHiredSheet,
  withSchoolHiredStaff,
} from './support/school-hired.ts'
import { type Cell, workbookBytes } from './support/workbooks.ts'

let core: TestCore
let school: School

before(async () => {
  core = await startTestCore({ now: '2025-03-10T09:00:00' })
  await core.login()
  school = await core.storeSchool(withSchoolHiredStaff())
})
// Without stored periods, the first save or import of a month starts again from version 0.
beforeEach(() => core.sql('DELETE FROM temporary_payroll_periods'))
after(() => core?.stop())

const ask = (action: string, ...values: unknown[]) =>
  core.request(`temporary-payroll:${action}`, ...values)
/**
 * Without a period the core chooses one: on 10 March 2025 it answers with 2025-02.
 */
const read = (period?: string, version?: number) => ask('get-ledger', { period, version })
const save = (period: string, expectedVersion: number, rows: object[]) =>
  ask('save-ledger', { salary: { period, expectedVersion, rows } })

/**
 * Each type has one fixed path, so a second call replaces the workbook under an earlier preview.
 */
function writeSheet(rows: Cell[][], type: 'xlsx' | 'xls' = 'xlsx') {
  const path = join(core.root, `校聘.${type}`)
  writeFileSync(path, workbookBytes({ 临时人员工资: rows }, type === 'xls' ? 'biff8' : type))
  return path
}

async function preview(rows: Cell[][], type?: 'xls') {
  const path = writeSheet(rows, type)
  const shown = await ask('preview-import', path)
  // Replacing manual edits is confirmed unless a test passes `false` to see the refusal.
  const commit = (confirmReplaceManualEdits = true) =>
    ask('commit-import', path, shown.period, {
      previewId: shown.previewId,
      expectedVersion: shown.existingVersion,
      sourceContentHash: shown.sourceContentHash,
      confirmReplaceManualEdits,
    })
  return { ...shown, commit }
}

/**
 * The gross pay is 3000 + 200 = 3200. Only the tax of 20 comes off, which makes 3180 the correct
 * net; the insurance and housing columns do not lower it.
 */
const compactSheet = (net: number): Cell[][] => [
  '姓名 证件号码 月份 基本工资 其他工资 养老个人 基本医疗个人 失业个人 公积金个人 个税 养老单位 实发合计'.split(
    ' ',
  ),
  ['张三', inventIdCard(2001, 1), 202501, 3000, 200, 240, 60, 15, 150, 20, 480, net],
]

test('every save is a new version, and a stale page cannot overwrite one', async () => {
  const empty = await read()
  assert.deepEqual([empty.period, empty.importVersion, empty.rows], ['2025-02', 0, []])
  const row = {
    rowIndex: 1,
    name: '李四',
    preTaxNetPay: 500,
    netHousingIncluded: false,
    personalInsurance: { housing: 20 },
    otherDeductions: { personalTax: 10 },
    coverage: { injury: false, housing: true },
  }
  // Housing is not yet taken out of the 500, so 20 and the tax of 10 are deducted: 30 in all,
  // leaving 470.
  const { importVersion, totals, rows } = await save('2025-02', 0, [row])
  assert.deepEqual([importVersion, totals.deductionTotal, totals.netPay], [1, 30, 470])
  // Kinds of coverage that the row does not state come back as null, distinct from a stated
  // `false`.
  assert.deepEqual(Object.values(rows[0].coverage), [null, null, null, false, null, true])
  await assert.rejects(save('2025-02', 0, [row]), /临时工资版本已变化，请刷新并重新核对后保存/)

  // Saving an empty list is a version of its own; version 1 keeps its row and can only be read.
  await save('2025-02', 1, [])
  const old = await read('2025-02', 1)
  assert.deepEqual([old.rows.length, old.readOnlyReason], [1, '历史版本只读，请选择当前版本编辑'])
})

test('regular staff of the month are refused by number, not by name', async () => {
  const [{ name, idCard }] = school.people
  await assert.rejects(
    save('2025-03', 0, [{ rowIndex: 1, name, idCard }]),
    /与当月在职人员身份重叠/,
  )
  // The refused save has stored nothing, so version 0 is still the one to expect.
  assert.equal((await save('2025-03', 0, [{ rowIndex: 1, name }])).importVersion, 1)
})

test('a removal changes all its months or none', async () => {
  const periods = ['2025-02', '2025-01']
  for (const period of periods) await save(period, 0, inventSchoolHiredStaff())
  // The lists follow the order of `periods`: the first is for 2025-02, the second for 2025-01.
  const remove = (...lists: number[][]) =>
    ask('delete-records', {
      months: periods.map((period, at) => ({ period, expectedVersion: 1, rowIndexes: lists[at] })),
    })
  const counts = async () =>
    (await ask('list-ledger-periods')).map(({ rowCount }: { rowCount: number }) => rowCount)
  // January has no row 3. The valid removal in February must then not happen either, and both
  // months keep two rows.
  await assert.rejects(remove([1], [3]), /校聘工资记录已变化/)
  assert.deepEqual(await counts(), [2, 2])
  await remove([1], [1, 2])
  // A month that has lost all its rows stays in the list with a count of 0.
  assert.deepEqual(await counts(), [1, 0])
})

test('the compact layout is stored only as it was previewed, and once', async () => {
  const wrong = await preview(compactSheet(3170))
  // The preview itself succeeds with a wrong net amount; it is the commit that refuses.
  await assert.rejects(wrong.commit(), /不能导入：张三：实发工资不通过校验/)
  const right = await preview(compactSheet(3180), 'xls')
  assert.deepEqual([right.grossPay, right.deductionTotal, right.netPay], [3200, 20, 3180])
  assert.equal((await right.commit()).importVersion, 1)
  // A successful commit uses up its preview.
  await assert.rejects(right.commit(), /旧预览或无预览不可提交/)

  const [header, row] = compactSheet(3180)
  // A deduction column that the import does not take leads to a warning, not to a refusal.
  const docked = await preview([
    [...header, '考勤扣款'],
    [...row, 50],
  ])
  assert.match(docked.warnings[0], /^张三：表中的考勤扣款 50.00 不会导入/)

  const changed = await preview(compactSheet(3180))
  // Same path, other content: the commit has to notice that the file is no longer the one
  // previewed.
  writeSheet(compactSheet(3181))
  await assert.rejects(changed.commit(), /来源文件已变化，请重新预览/)
  const overtaken = await preview(compactSheet(3180))
  // This time the file stays and the ledger moves on from version 1 to 2, so the preview's
  // expected version is stale.
  await save('2025-01', 1, [])
  await assert.rejects(overtaken.commit(), /临时工资版本已变化/)
})

test('an import leaves alone what it does not state, empty amounts and sources included', async () => {
  const [first, second] = inventSchoolHiredStaff()
  await save('2025-02', 0, [first, second])
  // Emptied sources on the second row would show if the import filled them in for a person it does
  // not mention.
  await core.sql(
    `UPDATE temporary_payroll_records SET amount_sources_json = '{}' WHERE row_index = 2`,
  )
  const untouched = (await read('2025-02')).rows[1]
  assert.equal(untouched.earnings.backPay, null)

  // The sheet holds the first person alone, with 50 more: gross 3200 becomes 3250 and net 2715
  // becomes 2765.
  const shown = await preview(
    schoolHiredSheet('2025-02', [{ ...first, earnings: { ...first.earnings, backPay: 50 } }]),
  )
  assert.deepEqual(
    shown.personDifferences.map(({ changes }: { changes: unknown }) => changes),
    [
      [
        { field: 'earnings.backPay', before: 0, after: 50 },
        { field: 'totals.grossPay', before: 3200, after: 3250 },
        { field: 'totals.netPay', before: 2715, after: 2765 },
      ],
    ],
  )
  await assert.rejects(shown.commit(false), /本月含人工修改/)
  // The refusal for lack of confirmation has not used up the preview.
  await shown.commit()
  // Only the changed amount is marked as imported; an amount that the sheet merely repeats keeps
  // its source.
  const [{ amountSources }, other] = (await read('2025-02')).rows
  assert.deepEqual(
    [amountSources['earnings.backPay'], amountSources['earnings.basicSalary']],
    ['imported', 'manual'],
  )
  assert.deepEqual(other, untouched)
})

test('a hand-made sheet: two header rows, formats, totals, and all its faults at once', async () => {
  // Issues carry the row number of the sheet, counted from 1 with title and headers, so 甲 is in
  // row 4. The long account in row 5 exceeds what a number holds exactly, and the formula in row 6
  // has no stored result. The total in row 8 is not taken for a person.
  const shown = await preview([
    ['2025年1月临时人员工资表'],
    [null, '人员', null, null, '收入', null, '个税', '备注'],
    ['序号', '姓名', '证件号码', '银行账号', '基本工资', '养老基数(选填)', null, null],
    [
      1,
      '甲',
      '1',
      { t: 'n', v: 12, z: '0000' },
      { t: 'n', v: 1234.56, z: '"¥"#,##0.00' },
      4000,
      4,
      '试用',
    ],
    [2, '乙', '2', 6.22202e18, '三千'],
    [3, '丙', '3', null, { t: 'n', f: 'E4*2' }],
    [4, null, null, null, 100],
    ['合 计', null, null, null, 1334.56],
  ])
  // The period comes from the title, and the gross pay leaves out the 100 of the row without a
  // name.
  assert.deepEqual([shown.period, shown.grossPay, shown.personalTax], ['2025-01', 1234.56, 4])
  assert.deepEqual(
    shown.issues.map(
      ({ rowIndex, code }: { rowIndex: number; code: string }) => `${rowIndex} ${code}`,
    ),
    ['5 lost-digits', '5 invalid-amount', '6 invalid-amount', '7 missing-identity'],
  )
  assert.deepEqual(shown.blockers, ['有 4 条数据不通过校验，需先在源表改正'])
  // The account keeps the leading zeros that only its number format shows.
  for (const value of ['"0012"', '4000', '试用'])
    assert.ok(JSON.stringify(shown.personDifferences[0]).includes(value))
})

test('what is no school-hired workbook ends in a sentence', async () => {
  const damaged = join(core.root, '损坏.xlsx')
  writeFileSync(damaged, workbookBytes({ 表: compactSheet(3180) }).subarray(0, 900))
  // For the damaged file any four Chinese characters in a row will do: a sentence for the user,
  // whatever its wording. The path with `/a/../` names the workbook written one case earlier, so
  // it is refused for its form.
  const cases: [source: unknown, refusal: RegExp][] = [
    [damaged, /[一-龥]{4}/],
    [writeSheet([['日期', '摘要']]), /缺少「姓名」或「证件号码」列名行/],
    ['../校聘.xlsx', /来源文件名不合法/],
    [`${core.root}/a/../校聘.xlsx`, /请选择有效的校聘工资 Excel 来源文件/],
    ['没有.xlsx', /找不到/],
    [7, /请选择有效的临时工资来源文件/],
  ]
  for (const [source, refusal] of cases)
    await assert.rejects(ask('preview-import', source), refusal)
})
