/*
 * Tests salary printing from the outside, by sending requests to a started test core and reading
 * back the PDFs, the printed jobs, the stored settings and the log. One core and one folder of
 * source files serve all tests. State therefore carries over: one test restarts the core and
 * changes the time stamp of the salary workbook, and the last one leaves the print settings
 * unreadable, so a test that needs them belongs before it.
 */
import assert from 'node:assert/strict'
import { readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { after, test } from 'node:test'
import { startTestCore } from '../../../../tests/support/core.ts'
import { readPdfPages } from '../../../../tests/support/printers.ts'
import { salarySheets, writeSourceFiles } from '../../../../tests/support/source-files.ts'
import { eventually } from '../../../../tests/support/waiting.ts'
import { workbookBytes } from '../../../../tests/support/workbooks.ts'
import type { PrintJobRequest } from '../../../shared/print/jobs.ts'
import type { ReportPrintProfile } from '../../../shared/print/profiles.ts'

const core = await startTestCore({ now: '2025-03-10T09:00:00' })
after(() => core.stop())
await core.login()
const school = await core.storeSchool()
const folder = path.join(core.instance.tempRoot, 'sources')
const { salaryWorkbookPath, taxWorkbookPath } = writeSourceFiles(folder, school)

/**
 * Adds the monthly-payroll: prefix; requests outside that group are sent through core.request
 * directly.
 */
const ask = (action: string) => (job: object) => core.request(`monthly-payroll:${action}`, job)
const [preview, print, exportPdf, count, saveSettings] = [
  'get-salary-html',
  'print-salary-html',
  'export-salary-pdf',
  'salary-print-page-summary',
  'print-settings:set',
].map(ask)

async function pdfTexts(job: PrintJobRequest) {
  const pages = await readPdfPages(readFileSync((await exportPdf(job)).pdfPath))
  return pages.map(({ text }) => text)
}

/** A report of numbered people with two footer rows; the first person stands in row 3. */
function report(size: number, profile: Partial<ReportPrintProfile>, merges: string[] = []) {
  const people = Array.from({ length: size }, (_, index) => [index + 1, '职工', '1234567.89'])
  // Person n stands in row n + 2 and the footer follows directly: with two people, 合计 is row 5 and
  // 制表 row 6. The merges in the cases below are chosen by this.
  const rows = [['发放表'], ['序号', '姓名', '金额'], ...people, ['合计'], ['制表']]
  const extraSheets = [{ name: '发放<表>', rows, merges: ['A1:C1', ...merges] }]
  const printProfiles = { salary: profile }
  return { paper: 'a4', extraSheetsOnly: true, extraSheets, printProfiles } as const
}

/**
 * Every person's row holds 职工 once, so the number of pieces less one is the number of people on
 * the page.
 */
const peopleOn = (pages: string[]) => pages.map((text) => text.split('职工').length - 1)
/**
 * The first piece is what comes before the first page, so it is dropped.
 */
const previewPages = (html: string) => html.split('class="print-profile-page"').slice(1)

test('preview, PDF, count and printer agree on the pages', async () => {
  const job = report(25, { rowsPerPage: 10, showPageNumbers: true })
  const pages = await pdfTexts(job)
  assert.deepEqual(peopleOn(pages), [10, 10, 5])
  // Twenty people precede the last page, so it repeats title and header and goes on with 21; the
  // footer and the page number close it.
  assert.match(pages[2], /^发放表序号姓名金额21.*合计制表第3页\/共3页$/)
  assert.deepEqual(peopleOn(previewPages(await preview(job))), [10, 10, 5])
  assert.equal((await count(job)).totalPages, 3)

  // The range 1 to 1 prints the second page, pages[1], so page ranges count from 0.
  await print({ ...job, printerName: '报表打印机', pageRanges: [{ from: 1, to: 1 }] })
  await print(job) // The dialog is cancelled.
  await assert.rejects(print({ ...job, printerName: '旧打印机' }), /找不到打印机/)
  // Of the three calls only the first prints: cancelling the dialog ends quietly, an unknown
  // printer is an error.
  assert.equal(core.printed.length, 1)
  const printed = await readPdfPages(core.printed[0].pdf)
  assert.deepEqual(
    printed.map(({ text }) => text),
    [pages[1]],
  )
})

test('merged rows and a footer at the bottom stay together; heights decide too', async () => {
  // In the first case C11:C13 joins persons 9 to 11. A cut after ten would split them, so the
  // first page ends after person 8 and the other four follow.
  const cases: [job: PrintJobRequest, people: number[]][] = [
    [report(12, { rowsPerPage: 10 }, ['C11:C13']), [8, 4]],
    // 272 mm hold the head and 13 rows of 20 mm.
    [report(30, { rowHeightMm: 20, scalePercent: 80, footerPosition: 'bottom' }), [13, 13, 4]],
    [report(5, { heightMode: 'stretch', orientation: 'landscape' }), [5]],
  ]
  for (const [job, people] of cases) assert.deepEqual(peopleOn(await pdfTexts(job)), people)
  // Three people at two per page make two pages, and with repeatHeader off only the first carries
  // the header.
  const once = previewPages(await preview(report(3, { rowsPerPage: 2, repeatHeader: false })))
  assert.deepEqual(
    once.map((page) => page.includes('序号')),
    [true, false],
  )
})

test('what does not fit is refused by name, and leaves no file behind', async () => {
  const narrow = report(1, { fontSizePt: 24, scalePercent: 40 })
  // In the merge cases C4:C5 ties the second person to 合计, C3:C5 needs three rows where a page
  // allows two, and C3:C12 is ten rows of 30 mm, 300 mm in all and more than the 297 mm of an A4
  // sheet.
  const cases: [job: PrintJobRequest, reason: string][] = [
    [report(1, { offsetXmm: 50 }), '放大或偏移后超出纸张左右边距'],
    [report(1, { offsetYmm: -20 }), '偏移后没有可用的打印高度'],
    [report(2, { footerPosition: 'bottom' }, ['C4:C5']), '合计签字区与明细有跨行合并'],
    [report(3, { rowsPerPage: 2 }, ['C3:C5']), '单个合并区域超过每页允许的行数'],
    [report(10, { rowHeightMm: 30 }, ['C3:C12']), '单行或不可拆分的合并区域超出一页'],
    [narrow, '部分文字超出单元格宽度'],
  ]
  // The message must start with the name of the report, with its angle brackets as they were
  // given.
  for (const [job, reason] of cases)
    await assert.rejects(exportPdf(job), { message: new RegExp(`^报表「发放<表>」${reason}`) })
  // Checked after all the failed exports: none may leave an entry starting with xcjs- in the root
  // folder.
  assert.deepEqual(
    readdirSync(core.root).filter((name) => name.startsWith('xcjs-')),
    [],
  )
})

test('a font must be installed', async () => {
  const [{ family }] = await core.request('print:list-system-fonts')
  assert.equal((await count(report(1, { fontFamily: family }))).totalPages, 1)
  // The message repeats the refused name exactly as given, quote and angle brackets included.
  await assert.rejects(preview(report(1, { fontFamily: '"></style>' })), /本机未安装.*"><\/style>/)
})

test('a workbook is printed from its archived copy, with the tax of the tax file', async () => {
  const job = {
    salaryWorkbookPath: path.join(folder, '已归档.xlsx'),
    salaryWorkbookFallbackPaths: [salaryWorkbookPath],
    taxWorkbookPath,
  }
  // Without profiles the fixed layout is used, with an empty object the one by profiles; both must
  // give the same two pages.
  for (const printProfiles of [undefined, {}]) {
    const [active, survivors, ...others] = await pdfTexts({ ...job, printProfiles })
    assert.match(active, /在职人员工资表.*15\.00/)
    assert.match(survivors, /遗属补助发放表/)
    assert.deepEqual(others, [])
  }
  assert.deepEqual((await count(job)).items, [
    { label: '工资表', sheetName: '公办在职', pages: 1 },
    { label: '遗补', sheetName: '遗属补助', pages: 1 },
  ])

  const blankTax = path.join(folder, '无个税.xlsx')
  // Blanks the cell at index 24. The second slice keeps shorter rows at their length: a title row
  // of one cell becomes two and is cut back to one.
  const rows = salarySheets(school).公办在职.map((row) =>
    [...row.slice(0, 24), ''].slice(0, row.length),
  )
  writeFileSync(blankTax, workbookBytes({ 公办在职: rows }))
  // The 个税 column keeps its heading at the end of the row although no tax is given.
  assert.match(
    await preview({ salaryWorkbookPath: blankTax }),
    /住房公积金<\/td><td>个税<\/td><\/tr>/,
  )
})

test('no text above or below the list stops the printing, however many blanks push it', async () => {
  const pushed = path.join(folder, '带单位.xlsx')
  const [title, unit, ...list] = salarySheets(school).公办在职
  const blanks = ' '.repeat(200)
  // The unit text is pushed 27 cells to the right and the date line starts with 200 blanks, so
  // both reach far beyond the width of the list if taken literally.
  const above = [title, [...unit, ...Array(27).fill(''), '单位：元'], [`${blanks}三月十日`]]
  const rows = [
    ...above,
    ...list,
    [`制表人：${blanks}审核人：`],
    ['', '校长（签字并加盖公章）：', '甲'],
  ]
  writeFileSync(pushed, workbookBytes({ 公办在职: rows }))
  const [page] = await pdfTexts({ salaryWorkbookPath: pushed, printProfiles: {} })
  // The blanks are gone from the page text, and the full-width colons and brackets written above
  // are expected as half-width ones.
  assert.match(page, /单位:元三月十日序号.*制表人:审核人:校长\(签字并加盖公章\):甲$/)
})

test('a source that is missing, damaged or outside the business folders is told so', async () => {
  const [damaged, outside] = [path.join(folder, '坏.xlsx'), path.join(core.root, '外.xlsx')]
  // The first 900 bytes only, so the file exists but cannot be read as a workbook.
  writeFileSync(damaged, readFileSync(salaryWorkbookPath).subarray(0, 900))
  writeFileSync(outside, readFileSync(salaryWorkbookPath))
  // The path check is tried on a fallback path and on the tax file, not just on the main workbook.
  const cases: [job: PrintJobRequest, message: RegExp][] = [
    [{}, /工资表文件不存在，无法打印工资表：未提供路径/],
    [{ salaryWorkbookPath: damaged }, /损坏|无法/],
    [{ salaryWorkbookFallbackPaths: [outside] }, /不在业务目录内/],
    [{ salaryWorkbookPath, taxWorkbookPath: outside }, /不在业务目录内/],
    [{ salaryWorkbookPath, onlySheetCandidates: ['退休'] }, /工资表中没有所选工作表/],
    [{ extraSheetsOnly: true }, /没有可打印的报表内容/],
  ]
  for (const [job, message] of cases) await assert.rejects(print(job), message)
  // Printing an empty job fails, but counting it gives zero pages as long as no print profiles are
  // set.
  assert.deepEqual(await count({}), { items: [], totalPages: 0 })
  await assert.rejects(count({ printProfiles: {} }), /无法统计打印页数/)
})

test('two exports of a month at once get two files', async () => {
  const job = { integratedPeriod: school.period, paper: 'small', printProfiles: {} }
  // Both names share period and paper, so only the time stamp could tell them apart; within the
  // same second the second file gets "(2)".
  const [first, second] = await Promise.all([exportPdf(job), exportPdf(job)])
  assert.notEqual(first.pdfPath, second.pdfPath)
  assert.match(first.pdfPath, /工资表_本地一体化_2025-03_210x130_20250310-\d{6}(\(2\))?\.pdf$/)
})

test('the count of a workbook is made once, and again when the file has changed', async () => {
  const prewarm = () => ask('prewarm-print-summary')({ salaryWorkbookPath })
  const stored = () => core.sql("SELECT 1 FROM app_settings WHERE key LIKE 'print-page-summary:%'")
  const untilStored = (rows: number) => eventually(async () => (await stored()).length >= rows)
  // Two equal requests at once share one running count and so add a single cache miss to the log.
  await Promise.all([prewarm(), prewarm()])
  await untilStored(1)
  // The restart drops the counts held in memory, so the next prewarm has to find the stored one.
  await core.restart()
  await core.login()
  await prewarm()
  // A new modification time gives a new key. The earlier prewarm took its stamp before it was
  // answered, so this change cannot affect its key.
  utimesSync(salaryWorkbookPath, 1, 1)
  await prewarm()
  await untilStored(2)
  // One miss for the first pair and one for the changed file; the prewarm after the restart adds
  // none.
  assert.equal((await core.log()).match(/缓存未命中/g)?.length, 2)
})

test('the main page is printed on its form; a cancelled dialog fails', async () => {
  // Given in thousandths of a millimetre: 230,000 is the 230 mm expected below.
  const pageSize = { width: 230_000, height: 132_000 }
  // No dialog answer is queued yet, so the dialog counts as cancelled; unlike a salary print job,
  // this request then rejects.
  await assert.rejects(core.request('print:current-view', { pageSize }), /已取消打印/)
  await core.queueDialogs('凭证打印机')
  await core.request('print:current-view', { pageSize })
  assert.deepEqual(core.printed.at(-1)?.paper, { widthMm: 230, heightMm: 132 })
})

test('settings saved at once are both kept; a damaged record is never replaced', async () => {
  // Each save carries a different profile. Were one to write back a record read before the other
  // finished, only one of the two keys would be left.
  await Promise.all([
    saveSettings({ reportProfiles: { '["P","salary","a4"]': { offsetXmm: 2 } } }),
    saveSettings({ reportProfiles: { '["Q","salary","a4"]': {} }, salaryPaper: 'a4' }),
  ])
  const { reportProfiles, salaryPaper } = await core.request('monthly-payroll:print-settings:get')
  assert.deepEqual([Object.keys(reportProfiles).length, salaryPaper], [2, 'a4'])

  // A lone brace is no valid JSON. Even an empty save must be refused then, as it would otherwise
  // write over the damaged record.
  await core.sql("UPDATE app_settings SET value = '{' WHERE key = 'monthlyPayrollPrintSettings'")
  await assert.rejects(saveSettings({}), /本机打印设置内容损坏/)
  await assert.rejects(core.request('monthly-payroll:print-settings:get'), /本机打印设置内容损坏/)
})
