/*
 * Runs the split of a social insurance declaration, and the matching of a tax file with its
 * people, on a small cast: two regular people and one school-hired person. ITEMS holds what both
 * groups pay; declare turns it into rows of 2025-03, schoolRow gives the payroll row that agrees
 * with them, and split sends both through the real code. Unchanged data add up, so each case shows
 * the effect of the few changes it names. The tax tests build rows of their own and match them
 * with the school-hired payroll of 2025-02. Many messages are compared whole, so wording, order
 * and row numbers count.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { ID_CARDS, type Someone, workbookPerson } from '../../../../tests/support/salary-tables.ts'
import type { TemporaryPayrollRow } from '../../temp-payroll/row.ts'
import { parseYearMonth } from '../../temp-payroll/year-month.ts'
import { buildWorkbookBackpayRows } from '../outputs/month-sheets.ts'
import { type ParsedSalaryWorkbook, taxAmountsByIdCard } from '../sources/sources.ts'
import { classifySocialRow, type SocialDeclarationRow } from './declaration.ts'
import { buildSocialDeclarationSplit } from './declaration-split.ts'
import { warnOfMissingUnitShare } from './incomplete-declaration.ts'
import { insuranceBasisOfWorkbook } from './insurance-basis.ts'
import { buildTaxPersonnelScope } from './tax-scope.ts'

type Declared = Partial<SocialDeclarationRow>

/** Two regular people. */
const BASIS = {
  headcount: 2,
  partlyInsuredCount: 0,
  idCards: [ID_CARDS.甲, ID_CARDS.乙],
  personal: { 'pension-institution': 800, annuity: 400, unemployment: 30 },
  medicalPersonalMerged: 210,
}

/** Of each item: the regular staff's amount and the one school-hired person's. */
const ITEMS: Record<string, [regular: number | null, school: number | null]> = {
  '机关事业单位养老(个人缴纳)': [800, null],
  '机关事业单位养老(单位缴纳)': [1600, null],
  '企业职工养老(个人)': [null, 240],
  '企业职工养老(单位)': [null, 480],
  '职业年金(个人缴纳)': [400, null],
  '职业年金(单位缴纳)': [800, null],
  '基本医疗(个人缴纳)': [200, 60],
  '基本医疗(单位缴纳)': [700, 210],
  '大额医疗(个人)': [10, 5],
  '大额医疗(单位)': [10, 5],
  '失业保险(个人缴纳)': [30, 15],
  '失业保险(单位缴纳)': [30, 15],
  工伤保险: [20, 6],
  生育保险: [40, 12],
}

/**
 * The amounts equal the second column of ITEMS, so this row and the declared ones add up. A change
 * replaces a whole top-level field: whoever changes personalInsurance must give all its kinds
 * again.
 */
function schoolRow(changes: object = {}) {
  const shared = { 'medical-large': 5, unemployment: 15 }
  return {
    rowIndex: 1,
    name: '丙',
    idCard: ID_CARDS.丙,
    coverage: {},
    otherDeductions: { personalTax: null },
    personalInsurance: { 'pension-enterprise': 240, 'medical-basic': 60, ...shared },
    employerInsurance: {
      'pension-enterprise': 480,
      'medical-basic': 210,
      ...shared,
      injury: 6,
      maternity: 12,
    },
    ...changes,
  } as unknown as TemporaryPayrollRow
}

/** A change of null takes the item's row out; an unknown item adds a row. */
function declare(schoolRows: TemporaryPayrollRow[], changes: Record<string, Declared | null>) {
  // Changed items keep their place in ITEMS and unknown ones follow, so row numbers stay put: 工伤保险
  // is thirteenth and thus in row 14, an added 合计 in row 16.
  return Object.keys({ ...ITEMS, ...changes }).flatMap((itemName, index) => {
    // An unknown item gets the two regular people and no money unless its change says otherwise.
    const [regular, ofSchool] = ITEMS[itemName] ?? [0, null]
    const school = schoolRows.length ? ofSchool : null
    const headcount = (regular === null ? 0 : 2) + (school === null ? 0 : 1)
    // An item that nobody pays has no row, unless a change asks for one. Without school-hired
    // staff the two rows of 企业职工养老 drop out and twelve remain.
    if (changes[itemName] === null || !(headcount || changes[itemName])) return []
    const month = { periodStart: '2025-03', periodEnd: '2025-03', chargeType: '正常 应缴' }
    const amount = (regular ?? 0) + (school ?? 0)
    const row = { rowIndex: index + 2, unitCode: '', projectName: '', itemName, headcount, amount }
    return { ...row, ...month, ...changes[itemName] } as SocialDeclarationRow
  })
}

/**
 * The month is 2025-03 throughout, and 7 is the school-hired staff's tax, which must come out
 * again unchanged.
 */
function split(
  schoolRows: TemporaryPayrollRow[],
  changes: Record<string, Declared | null> = {},
  partlyInsuredCount = 0,
) {
  const rows = declare(schoolRows, changes)
  const basis = { ...BASIS, partlyInsuredCount }
  return buildSocialDeclarationSplit(rows, '2025-03', basis, schoolRows, 7)
}

// The serial 45000 is a day in March 2023. What is not taken for a month gives an empty string, as
// eight digits without separators and a month 13 do.
test('months are read from six digits, written dates and date serials', () =>
  assert.deepEqual(
    ['202503', '2025年 3月', '2025/03/31', 45000, '20250301', '2025-13', 19999].map(parseYearMonth),
    ['2025-03', '2025-03', '2025-03', '2023-03', '', '', ''],
  ))

/**
 * A name gives either its kind and side or the reason for refusal. Injury insurance needs no side
 * in its name, as only the employer pays it, but an annuity without one stays ambiguous.
 */
const classifications = {
  '机关事业单位基本养老保险(个人缴纳)': 'pension-institution personal',
  '职工基本医疗保险（单位）': 'medical-basic employer',
  机关事业单位工伤保险: 'injury employer',
  机关事业单位职业年金: 'ambiguous-side',
  失业保险个人缴单位缴: 'ambiguous-side',
  '生育保险(个人)': 'side-not-applicable',
  合计: 'unknown-item',
}
for (const [itemName, expected] of Object.entries(classifications))
  test(`${itemName} is ${expected}`, () => {
    const result = classifySocialRow({ projectName: '', itemName })
    assert.equal(result.ok ? `${result.item} ${result.side}` : result.reason, expected)
  })

// The 99 yuan of January and February are neither added nor reported, and without school-hired
// staff the answer has no schoolHire at all.
test('rows of earlier months are left out', () => {
  const earlier = { periodStart: '2025-01', periodEnd: '2025-02', amount: 99, chargeType: '补缴' }
  const { rowCount, byItem, schoolHire } = split([], { '失业(个人)': earlier })
  assert.deepEqual(
    [rowCount, byItem.工伤保险, byItem['失业(个人)'], schoolHire],
    [12, 20, undefined, undefined],
  )
})

/**
 * With regular staff alone the split stops at the first reason, in one sentence; problems with the
 * rows themselves are listed together, one to a line.
 */
const inseparable = (reason: string) => `本期申报无法可靠分离，已停止生成：${reason}。`
const unsplittable = (...lines: string[]) =>
  ['本期社保无法可靠拆分，已停止生成：', ...lines].join('\n')

/**
 * Most cases break one figure. 200.01 and 10 make 210.01 of medical insurance against 210 in the
 * salary table, so a single cent is enough. The last case has three faulty rows and fixes their
 * order: undated ones first, then back payments, then invalid amounts.
 */
const withoutSchoolHire: [Record<string, Declared | null>, string][] = [
  [
    { '基本医疗(个人缴纳)': { amount: 200.01 } },
    inseparable('医疗个人合计申报210.01元，在职210元，差0.01元'),
  ],
  [{ '失业保险(个人缴纳)': { amount: 31 } }, inseparable('失业保险个人申报31元，在职30元')],
  [
    { '职业年金(个人缴纳)': null },
    inseparable('机关事业单位职业年金个人申报与在职400元不一致或缺行'),
  ],
  [{ '失业保险(单位缴纳)': { headcount: 3 } }, inseparable('失业保险申报各行人数冲突：2、3')],
  [{ 工伤保险: { headcount: 3 } }, inseparable('工伤保险申报3人，在职名册2人，差1人')],
  [
    { '企业职工养老(个人)': { headcount: 1 } },
    inseparable('企业职工养老含校聘部分，但未启用校聘人员或缺少本期拆分依据'),
  ],
  [
    {
      工伤保险: { chargeType: '补缴' },
      生育保险: { amount: -1 },
      合计: { periodStart: '', amount: 9 },
    },
    unsplittable(
      '第16行缺少有效所属期，不能确定是否属于本期',
      '第14行「工伤保险」属于本期跨月或补缴退费，金额20元，缺少单独归属依据',
      '第15行「生育保险」金额或缴费人数无效',
    ),
  ],
]
// The whole message must match, so a second problem slipping in would fail the test too.
for (const [changes, message] of withoutSchoolHire)
  test(`the month stops over ${Object.keys(changes)}`, () =>
    assert.throws(() => split([], changes), { message }))

test("only where a kind has no row for the unit's share, the clerk is warned", () => {
  const warn = (changes: Record<string, Declared | null>) =>
    warnOfMissingUnitShare(declare([], changes), '2025-03', '社保.xlsx')
  const withoutPension = { '机关事业单位养老(单位缴纳)': null }
  assert.match(warn(withoutPension)[0], /^社保文件“社保.xlsx”里，机关事业单位基本养老保险只有个人/)
  // None of these may warn: an annuity without the unit's row, a unit's row of zero, and a medical
  // share declared under a joint name with maternity insurance.
  const right = {
    '职业年金(单位缴纳)': null,
    '失业保险(单位缴纳)': { amount: 0 },
    '基本医疗(单位缴纳)': null,
    '医疗保险(含生育)（单位承担）': { amount: 740 },
  }
  assert.deepEqual(warn(right), [])
})

// The personal parts are 240, 60, 5 and 15, which make 320; the employer parts are 480, 210, 5,
// 15, 6 and 12, which make 728.
test('what the school-hired staff pay is taken off every declared amount', () => {
  const { schoolHire } = split([schoolRow()])
  const partsOf = (key: string) => [schoolHire?.regularByItem[key], schoolHire?.byItem[key]]
  assert.deepEqual([schoolHire?.personal, schoolHire?.employer, schoolHire?.tax], [320, 728, 7])
  assert.deepEqual(partsOf('职工基本医疗保险（个人）'), [200, 60])
  assert.deepEqual(partsOf('企业职工基本养老保险（单位）'), [0, 480])
  assert.deepEqual(partsOf('工伤保险（单位）'), [20, 6])
})

// The last argument of split lets one regular person be missing. Two regular people may then be
// declared as 1 or 2, and with the school-hired person as 2 or 3. Too many are refused even with
// that allowance.
test('who lacks a contribution that colleagues pay may be declared or not', () => {
  const oneLess = (headcount: number) => ({ 工伤保险: { headcount } })
  assert.equal(split([], oneLess(1), 1).byItem.工伤保险, 20)
  assert.ok(split([schoolRow()], oneLess(2), 1).schoolHire)
  assert.ok(split([schoolRow()], oneLess(3), 1).schoolHire)
  assert.throws(() => split([], oneLess(1)), /工伤保险申报1人，在职名册2人，差-1人/)
  assert.throws(() => split([], oneLess(3), 1), /工伤保险申报3人/)
  assert.throws(() => split([schoolRow()], oneLess(1), 1), /工伤保险人数不符/)
})

test('with school-hired staff every problem is listed', () => {
  // Takes a regular person's ID card and denies injury insurance while its 6 yuan stay booked.
  // That alone brings the first two problems and the headcount of 3 against 2.
  const row = schoolRow({ idCard: ID_CARDS.甲, coverage: { injury: false } })
  // Unemployment is then 1 yuan over, as 46 faces 30 and 15, and the medical sum 0.5 over, as
  // 275.5 faces 210 and 65. Without its row, maternity insurance leaves the regular staff -12.
  const changes = {
    '失业保险(个人缴纳)': { amount: 46 },
    '大额医疗(个人)': { amount: 15.5 },
    生育保险: null,
  }
  assert.throws(() => split([row], changes), {
    message: unsplittable(
      '校聘第1行证件号码缺失、重复或与在职名册重叠',
      '校聘第1行工伤保险标记未参保但金额为6元',
      '失业保险个人金额不符：申报46元，在职30元＋校聘15元，差1.00元',
      '工伤保险人数不符：申报3人，在职2人＋校聘0人，差1人',
      '生育保险单位缺少本期申报行',
      '生育保险单位金额不符：申报0元，在职-12元＋校聘12元，差0.00元（分摊为负）',
      '医疗合计（个人，含大额医疗互助）金额不符：申报275.5元，在职210元＋校聘65元，差0.5元',
    ),
  })
})

test('a headcount is explained by who has left, or has both medical amounts in one field', () => {
  const { personalInsurance, employerInsurance } = schoolRow()
  // The sums stay right, 65 and 215, but no amount is left for 大额医疗. Its headcount falls to 2
  // against 3 declared, and the message must say how to divide the field.
  const inOneField = schoolRow({
    personalInsurance: { ...personalInsurance, 'medical-basic': 65, 'medical-large': 0 },
    employerInsurance: { ...employerInsurance, 'medical-basic': 215, 'medical-large': 0 },
  })
  assert.throws(
    () => split([inOneField]),
    /：\n丙 有基本医疗，没有大额医疗。.*“校聘工资”202503.*大额医疗个人和大额医疗单位，并从基本医疗.*减去.*\n.*申报3人，在职2人＋校聘0人，差1人$/,
  )
  // A second school-hired person makes four where three are declared, so the advice is to delete
  // whoever has left.
  const colleague = schoolRow({ rowIndex: 2, name: '丁', idCard: ID_CARDS.丁 })
  assert.throws(
    () => split([schoolRow(), colleague]),
    /：\n“校聘工资”202503中参保的有 丙、丁，比申报多 1 人。已经离开的人，请在其中删除/,
  )
  // One office's data are missing, and nobody has left.
  const withoutOffice = { '企业职工养老(个人)': null, '企业职工养老(单位)': null }
  // The missing rows must be named first, with no advice to delete people ahead of them.
  assert.throws(
    () => split([schoolRow()], withoutOffice),
    /：\n企业职工基本养老保险个人缺少本期申报行/,
  )
})

/**
 * The school-hired payroll of 2025-02 has one person, 丙; personalTax is what was withheld there,
 * and null means that the field was left blank.
 */
function scopeOf(taxes: [Someone, number][], personalTax: number | null = null) {
  const rows = taxes.map(([name, taxAmount], index) => ({
    name,
    idCard: ID_CARDS[name],
    taxAmount,
    rowNumber: index + 2,
  }))
  const ledger = { rows: [schoolRow({ otherDeductions: { personalTax } })], isClosed: false }
  return buildTaxPersonnelScope({ rows }, BASIS.idCards, '2025-02', ledger)
}

// A refund to a regular person is accepted as well, and a zero for 丙 agrees with a blank field in
// the payroll.
test('a stranger without tax is only unmatched', () => {
  const { regular, school, unmatched } = scopeOf([
    ['甲', -5],
    ['丙', 0],
    ['丁', 0],
  ])
  assert.deepEqual(
    [regular, school, unmatched].map((rows) => rows.map(({ name }) => name).join()),
    ['甲', '丙', '丁'],
  )
})

// While the payroll is open, a person on both lists is refused with the advice to clear the ID
// card and the tax there; the next check proves that this works. A closed payroll keeps its claim,
// and the tax goes to the school-hired side.
test('whoever has joined the regular staff is refused with what works, unless the ledger is closed', () => {
  const rows = [{ name: '甲', idCard: ID_CARDS.甲, taxAmount: 5, rowNumber: 2 }]
  const scopeWith = (row: Parameters<typeof schoolRow>[0], isClosed = false) =>
    buildTaxPersonnelScope({ rows }, BASIS.idCards, '2025-02', { rows: [schoolRow(row)], isClosed })
  const withheld = { otherDeductions: { personalTax: 5 } }
  assert.throws(
    () => scopeWith({ idCard: ID_CARDS.甲, ...withheld }),
    /同时出现在在职和校聘名册。.*“校聘工资”202502的此人，清空证件号码和个税/,
  )
  assert.deepEqual(scopeWith({ idCard: '', otherDeductions: { personalTax: 0 } }).regular, rows)
  const personnelScope = scopeWith({ idCard: ID_CARDS.甲, ...withheld }, true)
  assert.deepEqual(personnelScope.school, rows)
  // Clears the tax that the unit's own workbook or an earlier preprocess has for them.
  assert.deepEqual(taxAmountsByIdCard({ rows, personnelScope }), { [ID_CARDS.甲]: 0 })
  // The same person stands in the regular workbook, yet no back pay row may come of a tax that
  // belongs to the school-hired side.
  const workbook = { activePeople: [workbookPerson('甲', {})] }
  const [tax, period] = [
    { rows, personnelScope },
    { year: 2025, month: 3 },
  ]
  assert.deepEqual(buildWorkbookBackpayRows(workbook, tax, period, String, []), [])
})

/**
 * Each case has the tax file's lines, the tax withheld from 丙 and the message. In order: a person
 * listed twice, a taxed stranger, a refund to school-hired staff, a tax withheld but not declared,
 * and one declared but left blank in the payroll.
 */
const taxRefusals: [[Someone, number][], withheld: number | null, RegExp][] = [
  [
    [
      ['甲', 1],
      ['甲', 2],
    ],
    null,
    /个税第3行（甲）证件号码重复/,
  ],
  [
    [
      ['乙', 0],
      ['丁', 1],
    ],
    null,
    /：个税第3行（丁）税额1\.00元，证件号码无法匹配.*已经退休.*请从个税文件中删去其所在行/,
  ],
  [[['丙', -20]], null, /校聘退税-20\.00元/],
  [[], 35, /丙已扣税额无有效申报记录/],
  [[['丙', 35]], null, /申报35\.00元，2025-02校聘工资已扣未填元/],
]
for (const [taxes, withheld, message] of taxRefusals)
  test(`the tax file is refused: ${message.source}`, () =>
    assert.throws(() => scopeOf(taxes, withheld), message))

// The three calls differ in the payroll they pass: one without rows, one whose row lacks the ID
// card, and none at all. Only the first two may ask for the payroll to be completed.
test("a tax without an owner first asks for last month's school-hired payroll, if the unit has such staff", () => {
  const rows = [{ name: '丙', idCard: ID_CARDS.丙, taxAmount: 20, rowNumber: 2 }]
  const scopeWith = (...schoolRows: TemporaryPayrollRow[][]) => {
    // Without arguments the list is empty and ledger is undefined, which stands for a unit without
    // school-hired staff.
    const [ledger] = schoolRows.map((rows) => ({ rows, isClosed: false }))
    return buildTaxPersonnelScope({ rows }, BASIS.idCards, '2025-02', ledger)
  }
  assert.throws(() => scopeWith([]), /2025年2月没有校聘工资.*录入或导入.*已经退休/)
  assert.throws(() => scopeWith([schoolRow({ idCard: '' })]), /202502中补录.*已经退休/)
  assert.throws(() => scopeWith(), /在职或校聘名册。已经退休/)
})

// Two people at 76.253 pay 76.25 each, so the total of 152.506 must count as 152.5 and not as
// 152.51. A total already in whole cents stands as it is.
test('an unformatted workbook counts with what each person pays in cents', () => {
  const activePeople = [76.253, 76.253].map((amount) => ({
    idCard: '',
    values: { 失业保险: amount },
  }))
  const basisOf = (total: number) =>
    insuranceBasisOfWorkbook({
      active: { 失业保险: total },
      activePeople,
    } as unknown as ParsedSalaryWorkbook).personal.unemployment
  assert.deepEqual([basisOf(152.506), basisOf(152.51)], [152.5, 152.51])
})
