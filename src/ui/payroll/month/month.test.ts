/*
 * Checks the decisions behind the monthly payroll page by passing plain objects to imported
 * functions: which period and run are on view, what a run's guidance says, which source file wins
 * and which workbook is printed. Expected texts are written out in full, so a changed wording
 * fails here as well. The cases share the March 2025 period and a small run builder, but no state
 * that one of them changes for another.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { MonthlyPayrollRun } from '../../../shared/payroll/runs/runs.ts'
import { resolveSources } from '../../../shared/payroll/sources/resolved-sources.ts'
import type { SourceFileVersion } from '../../../shared/payroll/sources/sources.ts'
import { resolveSalaryPrintSource } from './report/salary-source.ts'
import { monthClosedMessage, newestRunOf, runGuidance, viewedPeriodOf } from './runs/runs.ts'
import { scopeRows, sourceTagText } from './sources.ts'

const MARCH = { year: 2025, month: 3 }
/**
 * Members given by a case override the defaults. Both import paths are set by default, which makes
 * a bare run ready for closing; a case sets one to null to get a refusal.
 */
const run = (members: Partial<MonthlyPayrollRun>) =>
  ({
    id: 7,
    ...MARCH,
    sourceSocialPath: '社保',
    insuranceImportPath: '保险',
    ...members,
  }) as MonthlyPayrollRun

// Year and month fall back separately: '1900-07' keeps its July and takes only the year 2025 from
// today, while '2024-13' keeps its year and takes month 3.
test('each unusable part of the month on view is today’s', () => {
  assert.deepEqual(viewedPeriodOf('1900-07', MARCH), { year: 2025, month: 7 })
  assert.deepEqual(viewedPeriodOf('2024-13', MARCH), { year: 2024, month: 3 })
  assert.deepEqual(viewedPeriodOf('', MARCH), MARCH)
})

// Among open runs the highest id wins, so 3 beats 2. Run 1 then wins over both because it has
// archivedAt, although its id is the lowest.
test('a closed run is displayed before later ones', () => {
  const open = [run({ id: 2 }), run({ id: 3 })]
  assert.equal(newestRunOf(open)?.id, 3)
  assert.equal(newestRunOf([...open, run({ id: 1, archivedAt: '2025-03-31' })])?.id, 1)
})

/**
 * The rows also fix which state wins. A missing social path means another computer only when the
 * run's scope included social insurance, and a closed run is called closed even if it is outdated.
 * The outdated reason is trimmed before it is shown.
 */
const guidances: [Partial<MonthlyPayrollRun>, string][] = [
  [{}, '可发起月结。'],
  [{ sourceSocialPath: null, insuranceImportPath: null }, '暂不满足月结条件。'],
  [
    { sourceSocialPath: null, processScope: 'salary-social' },
    '报表是在另一台电脑上生成的，请到那台电脑上月结。要在本机月结，请先在本机点“工资报账”。',
  ],
  [
    { insuranceImportPath: null },
    '反月结后还没有重新生成导入文件，不能月结。请先点“工资报账”，再月结。',
  ],
  [{ isOutdated: true, outdatedReason: ' 工资已修改 ' }, '已过期——工资已修改'],
  [{ isOutdated: true, archivedAt: '2025-03-31' }, '已月结。本月不能再做工资报账或重新生成报表。'],
]
for (const [members, ending] of guidances)
  test(`guidance: ${ending}`, () =>
    assert.equal(runGuidance(run(members), '今天').label, `记录 #7（生成于 今天）：${ending}`))

test('a close tells what it carried into the next month', () => {
  const worksheetRows = [
    { worksheetName: '在职工资', rowCount: 85 },
    { worksheetName: '退休工资', rowCount: 40 },
  ]
  const periodAdvance = { from: MARCH, to: { year: 2025, month: 4 }, worksheetRows }
  assert.equal(
    monthClosedMessage({ files: ['甲', '乙'], periodAdvance }),
    '已月结 2 个文件；工资数据已前滚至2025年4月（在职工资85行、退休工资40行）',
  )
  assert.equal(monthClosedMessage({ files: [] }), '已月结 0 个文件')
})

// Setting aside counts per kind and month. March is listed under salary only, so the found social
// file still wins there; in February it loses to the current version, whose own path is used.
test('a found file beats the current version, unless it has been set aside in the month', () => {
  const versions = [
    { id: 2, kind: 'social', status: 'current', archivePath: null, filePath: '现行' },
    { id: 1, kind: 'social', status: 'replaced', archivePath: '副本', filePath: '旧' },
  ] as SourceFileVersion[]
  const setAside = { salary: ['2025-03'], social: ['2025-02'], tax: [] }
  const found = { socialSecurityWorkbookPath: '新到', setAside }
  const socialOf = (month: string, detected = {}) =>
    resolveSources(month, versions, detected).social.path
  assert.equal(socialOf('2025-03', found), '新到')
  assert.equal(socialOf('2025-02', found), '现行')
  assert.equal(socialOf('2025-03'), '现行')

  // Further tax workbooks carry their own months: March drops the first one, April keeps both in
  // the given order.
  const furtherTaxWorkbooks = [
    { path: '奖金', setAside: ['2025-03'] },
    { path: '工资', setAside: [] },
  ]
  const furtherOf = (month: string) =>
    resolveSources(month, [], { taxWorkbookPath: '更正', furtherTaxWorkbooks }).furtherTaxPaths
  assert.deepEqual([furtherOf('2025-03'), furtherOf('2025-04')], [['工资'], ['奖金', '工资']])
})

test('without a tax file the scope says that no tax is reported', () => {
  const sources = resolveSources('2025-03', [], {
    salaryWorkbookPath: '甲',
    socialSecurityWorkbookPath: '乙',
  })
  assert.equal(sourceTagText('salary-workbook', sources), 'Excel：工资+社保')
  assert.deepEqual(
    scopeRows('integrated', sources, {}).map(({ treatment, isSkipped }) => [treatment, isSkipped]),
    [
      ['按本地工资数据生成工资报账', undefined],
      ['生成社保报账', undefined],
      ['本次不报个税', true],
    ],
  )
})

// For a past open run the fallbacks are the March salary copies, the tax-filled one first; the tax
// file itself and the April workbook are left out. Once the run is closed, that first copy becomes
// the main path, whether or not the month is the current one.
test('a past month prints its own workbook, or the copies that its close made', () => {
  const archiveManifest = [
    '工资表_20250331_三月.xlsx',
    '写入个税工资表_三月.xlsx',
    '个税_三月.xlsx',
    '工资表_四月.xlsx',
  ].map((name) => `D:\\月结\\${name}`)
  const month = {
    period: MARCH,
    displayedRun: run({ sourceSalaryPath: 'D:\\导入\\工资报账_三月.xlsx', archiveManifest }),
    sources: resolveSources('2025-03', [], { salaryWorkbookPath: '四月.xlsx' }),
  }
  const past = resolveSalaryPrintSource('salary-workbook', { ...month, isCurrentMonth: false })
  assert.equal(past?.salaryWorkbookPath, 'D:\\导入\\工资报账_三月.xlsx')
  assert.deepEqual(past?.salaryWorkbookFallbackPaths, [archiveManifest[1], archiveManifest[0]])
  const current = resolveSalaryPrintSource('salary-workbook', { ...month, isCurrentMonth: true })
  assert.equal(current?.salaryWorkbookPath, '四月.xlsx')

  // The next month's workbook may have been saved under the same name.
  const closed = { ...month, displayedRun: { ...month.displayedRun, archivedAt: '2025-03-31' } }
  for (const isCurrentMonth of [true, false])
    assert.equal(
      resolveSalaryPrintSource('salary-workbook', { ...closed, isCurrentMonth })
        ?.salaryWorkbookPath,
      archiveManifest[1],
    )
})
