/*
 * Tests the import of the temporary payroll from sheets as people make them. The first part
 * invents sheets from seeds and demands that each person gets the stated net pay or that the
 * messages explain why not. The others write a small workbook to disk, preview it and compare the
 * messages, and some commit it to see how the next sheet fares against the stored month. All share
 * one database, whose payroll periods are cleared before each test.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, beforeEach, test } from 'node:test'
import { utils, type WorkSheet, write } from '@e965/xlsx'
import { openBusiness, type TestBusiness } from '../../../../tests/support/business.ts'
import { type HandMadeSheet, inventHandMadeSheet } from '../../../../tests/support/hired-sheets.ts'
import { inventIdCard, inventSchool, storeSchool } from '../../../../tests/support/school.ts'
import {
  storeSchoolHiredMonth,
  withSchoolHiredStaff,
} from '../../../../tests/support/school-hired.ts'
import type { Cell } from '../../../../tests/support/workbooks.ts'
import { formatMoneyZh } from '../../../shared/money.ts'
import { computeTemporaryPayrollRowTotals } from '../../../shared/temp-payroll/row.ts'
import { readUnitSettings } from '../../app/settings/index.ts'
import { readWorkbookBuffer, type WorkbookSheet } from '../../workbooks/index.ts'
import { commitTemporaryPayrollImport, previewTemporaryPayrollImport } from './import.ts'
import { reviewImport } from './review.ts'
import { parseTemporaryPayrollSheet } from './workbook.ts'

/** `SHEET_SEEDS=5000` writes more of them. */
const SEED_COUNT = Number(process.env.SHEET_SEEDS ?? 100)

let business: TestBusiness

before(async () => {
  business = await openBusiness()
  storeSchool(business.db, withSchoolHiredStaff(inventSchool()))
})
beforeEach(() => business.db.run('DELETE FROM temporary_payroll_periods'))
// `business` stays undefined when the opening fails, and then there is nothing to close.
after(() => business?.close())

// One test covers a hundred seeds, so the count is rounded up: 150 gives two tests and 200 sheets.
for (let first = 1; first <= SEED_COUNT; first += 100)
  test(`a sheet made by hand pays what it states, or the preview says what differs, from seed ${first}`, async () => {
    const made = Array.from({ length: 100 }, (_, index) => inventHandMadeSheet(first + index))
    const sheets = await readBack(made.map(({ sheet }) => sheet))
    // A sheet without an earlier one fills its own place, so that both lists keep the same
    // indexes; that filler is never stored.
    const earlier = await readBack(made.map((handMade) => handMade.earlier ?? handMade.sheet))
    for (const [at, handMade] of made.entries()) {
      // The hook clears the periods only once for the whole hundred, so each sheet needs its own
      // clearing before its earlier month is stored.
      business.db.run('DELETE FROM temporary_payroll_periods')
      if (handMade.earlier) storeSchoolHiredMonth(business.db, '2025-01', review(earlier[at]).rows)
      check(handMade, sheets[at], `seed ${first + at}`)
    }
  })

/**
 * Passes the sheets through a real file, so that the parser gets cells as the reader delivers
 * them. One book for all of them saves a write and a read per sheet.
 */
async function readBack(sheets: readonly WorkSheet[]): Promise<WorkbookSheet[]> {
  const book = utils.book_new()
  for (const sheet of sheets) utils.book_append_sheet(book, sheet)
  return (await readWorkbookBuffer(write(book, { type: 'buffer', compression: true }))).sheets
}

function review(sheet: WorkbookSheet) {
  // Must name the month under which the loop stores the earlier sheet, or the review would find
  // nothing kept.
  return reviewImport(business.db, parseTemporaryPayrollSheet(sheet), [], '2025-01')
}

/**
 * Holds a sheet to one of two outcomes for each person: exactly the stated net pay, or messages
 * with the name, the column and the amount behind the difference. People must come out complete
 * and in order, as they are compared by position.
 */
function check(
  { people, netPayHeader, hidesSomebody }: HandMadeSheet,
  sheet: WorkbookSheet,
  seed: string,
) {
  const { rows, warnings, blockers } = review(sheet)
  const said = [...warnings, ...blockers].join('\n')
  const context = `${seed}: ${said}`
  const namesOf = (list: readonly { name: string }[]) => list.map(({ name }) => name)
  assert.deepEqual(namesOf(rows), namesOf(people), context)
  // Somebody hidden calls for a message even if every amount is right, so such a sheet does not
  // count as read in full.
  let isReadInFull = !hidesSomebody
  for (const [at, { name, net, unknown, kept }] of people.entries()) {
    const paid = computeTemporaryPayrollRowTotals(rows[at]).netPay
    if (paid === net) continue
    isReadInFull = false
    // The invented sheet knows which columns cannot be read and which stored amounts stay. A
    // difference with neither behind it is a misreading.
    const causes = [...unknown, ...kept]
    assert.ok(causes.length, `${context}\n${name} gets ${paid} in place of ${net}`)
    // The messages quote headers without the spaces and line breaks that the sheet may have in
    // them.
    const differences = causes.map(({ header, amount }) => [
      header.replace(/\s/g, ''),
      formatMoneyZh(amount),
    ])
    for (const text of [name, ...differences.flat()])
      assert.ok(said.includes(text), `${context}\nlacks ${text}`)
    // A refused sheet words its message otherwise, so this sentence is expected only without
    // blockers.
    if (netPayHeader && !blockers.length)
      assert.ok(said.includes(`${formatMoneyZh(net)}，导入后实发 ${formatMoneyZh(paid)}`), context)
  }
  if (hidesSomebody) assert.match(said, /隐藏/, context)
  // The other half of the promise: a sheet that is read in full raises no false alarm.
  if (isReadInFull) assert.equal(said, '', context)
}

const HEADER = ['姓名', '证件号码', '基本工资', '养老个人']
const numberOf = (place: number) => inventIdCard(2002, place)
/**
 * Each of the three earns 3,000 and pays 240 for the pension, so 2,760 is the net pay from which
 * the tests below reckon.
 */
const HAN: Cell[] = ['韩一', numberOf(1), 3000, 240]
const TANG: Cell[] = ['唐二', numberOf(2), 3000, 240]
const FENG: Cell[] = ['冯三', numberOf(3), 3000, 240]

/**
 * Takes rows by sheet name and applies the same merges to each sheet. Every call overwrites the
 * same file, which `commit` reads by its path, so commit before the next preview.
 */
async function preview(sheets: Record<string, Cell[][]>, merges: string[] = [], period?: string) {
  const book = utils.book_new()
  for (const [name, rows] of Object.entries(sheets)) {
    const sheet = utils.aoa_to_sheet(rows)
    sheet['!merges'] = merges.map((range) => utils.decode_range(range))
    utils.book_append_sheet(book, sheet, name)
  }
  const path = join(business.root, '校聘.xlsx')
  writeFileSync(path, write(book, { type: 'buffer' }))
  const shown = await previewTemporaryPayrollImport(path, period)
  const { previewId, existingVersion: expectedVersion, sourceContentHash } = shown
  const confirmation = { previewId, expectedVersion, sourceContentHash }
  const commit = () => commitTemporaryPayrollImport(path, shown.period, confirmation)
  // Warnings come before blockers, so a pattern that starts with ^ is held against the first
  // warning if there is one.
  return { ...shown, said: [...shown.warnings, ...shown.blockers].join('\n'), commit }
}

/**
 * Joins the names without a separator, as in 韩一冯三.
 */
const added = ({ addedPeople }: { addedPeople: string[] }) =>
  addedPeople.map((person) => person.split('|')[0]).join('')

test('an amount that no column takes is named, whatever the sheet calls its net pay', async () => {
  // In the first case 3,000 + 500 - 240 makes the stated 3,260; the import misses the 500 and pays
  // 2,760, while the 20 lessons are a count and go unmentioned. In the case of a sum, 390 is 240 +
  // 150, both read already, and the daily wage is a rate. In the last case the stated 2,500 is
  // itself what gets paid, so the unread meal money changes nothing.
  const cases: [string, Cell[][], said: RegExp][] = [
    [
      'a stated net pay',
      [
        [...HEADER, '课时费', '课时数', '实发金额'],
        [...HAN, 500, 20, 3260],
      ],
      /^韩一：表中实发金额是 3,260.00，导入后实发 2,760.00；没有读入：“课时费” 500.00\n.*“津贴补贴”/,
    ],
    [
      'the refusal',
      [
        [...HEADER, '课时费', '应发工资', '实发工资'],
        [...HAN, 500, 3500, 3260],
      ],
      /^韩一：实发工资不通过校验.*没有读入：“课时费” 500.00，请把.*“津贴补贴”/,
    ],
    [
      'no stated net pay',
      [
        [...HEADER, '餐费'],
        [...HAN, 60],
      ],
      /^“餐费”没有读入：韩一 60.00\n/,
    ],
    [
      'a sum of what was read',
      [
        [...HEADER, '公积金个人', '五险一金', '日工资'],
        [...HAN, 150, 390, 100],
      ],
      /^$/,
    ],
    [
      'a cent of rounding',
      [
        [...HEADER, '实发数'],
        [...HAN, 2760.01],
      ],
      /^$/,
    ],
    [
      'paid by the amount after insurance',
      [
        [...HEADER, '餐费', '本月实发数'],
        [...HAN, 60, 2500],
      ],
      /^$/,
    ],
  ]
  for (const [name, rows, said] of cases)
    assert.match((await preview({ 表: rows })).said, said, name)
})

test('a header of two rows with 姓名 merged downwards keeps its lower row', async () => {
  const { netPay, employerTotal, said } = await preview(
    {
      表: [
        ['姓名', '证件号码', '基本工资', '个税', '个人代扣', null, '单位承担'],
        [null, null, null, null, '养老个人', '失业个人', '养老单位'],
        ['韩一', numberOf(1), 3000, 10, 240, 15, 480],
      ],
    },
    ['A1:A2', 'B1:B2', 'C1:C2', 'D1:D2', 'E1:F1'],
  )
  // 3,000 less 10, 240 and 15 gives 2,735. The 480 is the employer's share and is not deducted.
  assert.deepEqual([netPay, employerTotal, said], [2735, 480, ''])
})

test('a total is nobody, and somebody is no total', async () => {
  const rest = await preview({
    表: [
      ['序号', ...HEADER],
      [1, 2, 3, 4, 5],
      [1, '总计', numberOf(4), 1000, 0],
      [2, '保洁：赵四', null, 2000, 0],
      [null, '本页小计', null, 3000, 0],
      ['序号', ...HEADER],
      ['合计：', null, null, 3000, 0],
      [null, '合计（2人）', null, 3000, 0],
      [null, '合计', 2, 3000, 0],
      [null, '合', '计', 3000, 0],
      [null, '制表人：李四', null, null, null],
      [null, '校长', '王五', '会计', null],
    ],
  })
  // Only the person named 总计, who has an ID number, and 保洁：赵四 are people: 1,000 + 2,000. Any
  // total, repeated header or signature line taken for a person would show in the names or the
  // sum.
  assert.deepEqual([added(rest), rest.grossPay, rest.blockers], ['总计保洁：赵四', 3000, []])
})

test('pay that is merged over several people is refused', async () => {
  const rows = (pay: number) => [HEADER, HAN.with(2, pay), TANG.with(2, null).with(3, 0)]
  // The merged cell C2:C3 covers the pay of both people, and nothing says how to divide the 3,000.
  assert.match((await preview({ 表: rows(3000) }, ['C2:C3'])).said, /有 1 条数据不通过校验/)
  // With no amount at stake the same merge does no harm and passes without a word.
  assert.equal((await preview({ 表: rows(0).map((row) => row.with(3, '')) }, ['C2:C3'])).said, '')
})

test('of a sheet for each month that of the target month is read', async () => {
  const [october, november] = [
    [HEADER, HAN, TANG],
    [HEADER, HAN, FENG],
  ]
  const other: Cell[][] = [['姓名', '证件号码', '出勤天数'], HAN]
  const months = {
    '10月': october,
    十一月: november,
    '12月': [HEADER, ['韩一', numberOf(1)]],
    考勤: other,
  }
  // The month is also recognised in Chinese numerals. 12月 and 考勤 hold no pay, so they are not
  // reported as unread.
  const chosen = await preview(months, [], '2024-11')
  assert.deepEqual([added(chosen), chosen.said], ['韩一冯三', ''])
  assert.equal((await chosen.commit()).peopleCount, 2)

  // No sheet is named for August, so the first one with pay is read and the other one is pointed
  // out.
  const undecided = await preview(months, [], '2024-08')
  assert.deepEqual(added(undecided), '韩一唐二')
  assert.match(undecided.said, /^本次只读取工作表“10月”，没有读取同样有工资的“十一月”/)
  // Both names say September, so the year has to decide.
  const years = await preview({ '2024年9月': october, '2025年9月': november }, [], '2025-09')
  assert.deepEqual([added(years), years.said], ['韩一冯三', ''])
  // A sheet plainly of another month needs no mention when one without a month can be read.
  const named = await preview({ '11月': november, 临时人员工资: october }, [], '2024-10')
  assert.equal(named.said, '')
})

test('the day of making is no month, and a refused month is said with its place', async () => {
  const title = '2月份校聘人员工资表'
  const previewBelow = (above: string[], period?: string) =>
    preview({ 表: [...above.map((text) => [text]), HEADER, HAN] }, [], period)
  // The titles say February or nothing, and the day in March only tells when the sheet was made,
  // with or without a label. Spaces within the label and Chinese numerals must not change that.
  for (const above of [
    [title, '制表日期：2025年3月3日'],
    [title, '2025年3月3日'],
    ['打 印 时 间：3月3日', title],
    ['校聘人员工资表', '2025年3月3日制表'],
    ['二月份校聘人员工资表', '2025年3月3日'],
    ['校聘人员工资表', '三月三日'],
  ])
    assert.equal((await previewBelow(above, '2025-02')).said, '', above.join())
  // Whatever month the ledger stands at, the day tells the year.
  for (const day of ['制表日期：2025年3月3日', '制表日期：2025年2月28日']) {
    const { period, said } = await previewBelow([title, day])
    assert.deepEqual([period, said], ['2025-02', ''], day)
  }

  // Here the label claims the month of payment, so the date contradicts the title and is quoted
  // with its row.
  const refusal = /标题是“2月份校聘人员工资表”，3 月读自第 2 行的“发放月份：2025年3月1日”$/
  assert.match((await previewBelow([title, '发放月份：2025年3月1日'], '2025-02')).said, refusal)
  for (const [written, stated] of [
    ['一月份校聘人员工资表', /^标题写的是 1 月，当前处理的是 2 月.*标题是“一月份校聘人员工资表”/],
    ['2025年十一月校聘人员工资表', /^表里写的是 2025-11.*读自第 1 行的“2025年十一月校聘/],
  ] as const)
    assert.match((await previewBelow([written], '2025-02')).said, stated)
  // Of a range the last month counts.
  const { said } = await previewBelow(['2025年1-2月校聘人员工资表'])
  assert.match(said, /^标题写的是 2 月，当前处理的是 1 月/)
  // Title and month column contradict each other within the sheet, so the preview itself fails
  // instead of returning a blocker.
  const months = preview({ 表: [['2025年3月'], [...HEADER, '月份'], [...HAN, 202502]] })
  await assert.rejects(months, /第 1 行的“2025年3月”是 2025-03，第 3 行的“月份”是 2025-02/)
})

test('whom a corrected sheet lacks is named, as the month goes on paying them', async () => {
  await (await preview({ 表: [HEADER, HAN, TANG, FENG] }, [], '2024-12')).commit()
  // 唐二 is gone, and 冯三 comes back with a wide space in the name and another ID number, which makes
  // a new row beside the stored one.
  const corrected = [HEADER, HAN, FENG.with(0, '冯　三').with(1, numberOf(9))]
  const { said, netPay } = await preview({ 表: corrected }, [], '2024-12')
  // Paid are 韩一, the kept 唐二, and 冯三 twice.
  assert.equal(netPay, 4 * 2760)
  assert.match(said, /^冯　三：本月已有证件号码为 .* 的一条，实发 2,760.00/)
  assert.match(said, /\n本月已有、表中没有的 1 人会保留，照发工资：唐二 2,760.00。/)

  const saidOf = async (...people: Cell[][]) =>
    (await preview({ 表: [HEADER, ...people] }, [], '2024-12')).said
  assert.equal(await saidOf(HAN, TANG, FENG), '')
  // Shares nobody with the month, so it counts as another group and the three stored people are
  // not listed.
  assert.equal(await saidOf(['董四', numberOf(4), 3000, 240]), '')
  // The changed number matches no stored row, so only the line about the double payment appears,
  // without a list of missing people.
  assert.match(await saidOf(corrected[2]), /^冯　三：[^\n]*$/)
})

test('a column that a corrected sheet lacks is named, but not a tax that was taken over', async () => {
  const stored = [...HEADER, '绩效工资', '个税']
  await (await preview({ 表: [stored, [...HAN, 500, 0]] }, [], '2024-12')).commit()
  const saidOf = async (netPayHeader: string, net: number) => {
    const corrected = [...HEADER, netPayHeader]
    return (await preview({ 表: [corrected, [...HAN, net]] }, [], '2024-12')).said
  }
  // The sheet no longer has the 500 of 绩效工资, but the month keeps it: the sheet states 2,760 and
  // the import pays 3,260.
  const named = /^韩一：.* 2,760.00，导入后.* 3,260.00.*“绩效工资” 500.00/
  for (const header of ['实发金额', '实发合计']) assert.match(await saidOf(header, 2760), named)
  assert.match(await saidOf('实发合计', 2760), /在“校聘工资”中打开此人清空，再重新导入/)

  // The JSON key contains a dot, so the path quotes it; otherwise SQLite would look for a nested
  // object.
  business.db.run(`
    UPDATE temporary_payroll_records
    SET personal_tax = 10, amount_sources_json =
      json_set(amount_sources_json, '$."otherDeductions.personalTax"', 'manual')`)
  // The stored tax of 10 lowers the pay to 3,250, yet a sheet that states 3,260 without it raises
  // no message.
  for (const header of ['实发金额', '实发合计']) assert.equal(await saidOf(header, 3260), '')
})

test('an amount after insurance that the month keeps is named when the earnings change', async () => {
  const header = [...HEADER, '本月实发数', '本月实发数已扣公积金']
  // Stores 2,700 as the amount after insurance, which the later sheets do not bring.
  await (await preview({ 表: [header, [...HAN, 2700, '是']] }, [], '2024-12')).commit()
  const saidOf = async (pay: number) =>
    (await preview({ 表: [HEADER, HAN.with(2, pay)] }, [], '2024-12')).said
  assert.equal(await saidOf(3000), '')
  // The earnings rise by 100, but the stored 2,700 still decides the pay.
  assert.match(await saidOf(3100), /^韩一：应发由 3,000.00 变为 3,100.00，但仍按.* 2,700.00 发放/)
})

test('an account is taken from a column of another name, unless Excel has cut it', async () => {
  const header = [...HEADER, '工资卡号']
  // As text all 19 digits survive.
  const whole = await preview({ 表: [header, [...HAN, '6200009900000000001']] })
  assert.match(JSON.stringify(whole.personDifferences), /"after":"6200009900000000001"/)
  const cut = await preview({ 表: [header, [...HAN, 6.2000099e18]] })
  assert.match(cut.said, /^韩一：银行卡号被 Excel 存成了数字/)
  // The cut number is left out of the changes to the person, but does not block the import of the
  // pay.
  assert.deepEqual(
    [cut.blockers, JSON.stringify(cut.personDifferences).includes('62000099')],
    [[], false],
  )
})

test('the sheet of another school is told from a shortened name', async () => {
  const { unitFullName } = readUnitSettings(business.db)
  const saidOf = async (name: string) =>
    (await preview({ 表: [[`单位名称：${name}`, null, '填表人：李四'], HEADER, HAN] })).said
  // Leaves out the third sign of the full name; the rest keeps its order, so it passes as a short
  // form.
  assert.equal(await saidOf(unitFullName.slice(0, 2) + unitFullName.slice(3)), '')
  assert.match(await saidOf('云溪中学'), /^表上的单位名称是“云溪中学”，不是本单位/)
})
