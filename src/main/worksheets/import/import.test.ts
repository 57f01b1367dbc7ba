/*
 * Runs real workbook files through import, preview and detection against one business database,
 * and checks the stored rows, batches, logs and exact messages. `file` turns records into a
 * workbook, `salary` and `retired` supply complete rows that a test alters where it matters, and
 * `importSalaries` imports them with automatic confirmation. Before each test the clock is set and
 * the main tables are emptied; tables not named there keep their rows from test to test. Refusals
 * and detections are lists from which one test per entry is made.
 */
import assert from 'node:assert/strict'
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { after, beforeEach, test } from 'node:test'
import excel from 'exceljs'
import { openBusiness } from '../../../../tests/support/business.ts'
import { workbookBytes } from '../../../../tests/support/workbooks.ts'
import { setNow } from '../../app/clock.ts'
import { OperationBusyError } from '../../app/requests/index.ts'
import { writeJsonSetting } from '../../app/settings/index.ts'
import { detectImportWorksheet, importWorksheetFile, previewWorksheetImport } from './index.ts'

const business = await openBusiness()
const { db, rowsOf } = business
after(() => business.close())

/**
 * The code has a leading zero that the unit setting lacks; imports must still take both for the
 * same school.
 */
const UNIT = { 单位编码: '012345', 单位名称: '青禾中心学校' }
const [ZHANG, LI, WANG] = ['110101199001010011', '110101199002020022', '110101195003030033']

beforeEach(() => {
  // Makes March 2025 the current month, so that April is the latest period a salary file may have.
  setNow(new Date('2025-03-20T09:00:00'))
  writeJsonSetting(db, 'unit', { unitFullName: '青禾中心学校', unitImportCode: '12345' })
  for (const table of ['在职工资', '退休工资', '其他工资', '人事信息', '职级简历', '乡镇补贴'])
    db.run(`DELETE FROM "${table}"`)
  db.exec('DELETE FROM import_logs; DELETE FROM import_batch_rows; DELETE FROM import_batches')
})

type Records = Record<string, string | number | null>[]

/**
 * Columns are the keys of all rows together, and a key that a row lacks becomes an empty cell. The
 * default name is reused, so import a file before building the next one or it is overwritten.
 */
async function file(rows: Records, name = '文件.xlsx'): Promise<string> {
  const headers = [...new Set(rows.flatMap(Object.keys))]
  const cells = [headers, ...rows.map((row) => headers.map((header) => row[header] ?? null))]
  const target = path.join(business.root, name)
  await writeFile(target, workbookBytes({ Sheet1: cells }))
  return target
}

/**
 * The total of such a row is 2000 + 1500.5 − 300 = 3200.5, the figure that the tests below expect.
 * 薪级工资 is text with a thousands comma on purpose.
 */
const salary = (姓名: string, 证件号码: string | null, more: Records[number] = {}) => ({
  ...UNIT,
  工资类别名称: '事业在职人员',
  业务年度: 2025,
  月份: 3,
  姓名,
  证件号码,
  工资批次编码: '001',
  岗位工资: 2000,
  薪级工资: '1,500.50',
  公积金: 300,
  ...more,
})
/**
 * 备注一 decides where the row goes: blank stays in 退休工资, 遗属 goes to 其他工资. The total is the 400 of
 * 住房补贴.
 */
const retired = (姓名: string, 证件号码: string | null, 备注一 = '') => ({
  ...UNIT,
  工资类别名称: '事业退休人员',
  业务年度: 2025,
  月份: 3,
  姓名,
  证件号码,
  工资批次编码: '001',
  住房补贴: 400,
  备注一,
})

const importSalaries = async (rows: Records) =>
  importWorksheetFile(await file(rows), 'salary-active', { integratedAutoConfirm: true })

test('new people come in, with the status that the salary worksheets give them', async () => {
  // Must come first: 张三 gets his status from standing in 在职工资.
  await importSalaries([salary('张三', ZHANG)])
  // Only two of these are people. The first row merely numbers the columns and the third repeats
  // the headers, so neither may be imported.
  const people = [
    { 姓名: 1, 身份证号码: 2, 人员状态: 3 },
    { 姓名: '张三', 身份证号码: ZHANG, 人员状态: '退休' },
    { 姓名: '姓名', 身份证号码: '身份证号码', 人员状态: '人员状态' },
    { 姓名: '李四', 身份证号码: LI, 人员状态: '在职' },
  ]
  const result = await importWorksheetFile(await file(people), 'local-hr-info')
  assert.equal(result.message, '导入 2 行到 人事信息；新增 2 行，更新 0 行，未变化跳过 0 行')
  // The file's own statuses lose: 张三 came as 退休 but draws active pay, and 李四 came as 在职 but stands
  // in no salary worksheet.
  assert.deepEqual(rowsOf('人事信息', '姓名, 人员状态'), [
    { 姓名: '张三', 人员状态: '在职' },
    { 姓名: '李四', 人员状态: '调出' },
  ])
  assert.deepEqual(rowsOf('import_logs', 'file_name, worksheet_name, ok, imported_rows').at(-1), {
    file_name: '文件.xlsx',
    worksheet_name: '人事信息',
    ok: 1,
    imported_rows: 2,
  })
})

test('changes of existing people need confirmation, and their old values are kept', async () => {
  const person = {
    姓名: '张三',
    身份证号码: ZHANG,
    参加工作时间: '2010.1',
    职称: '一级教师',
    人员编号: '6228480012345678901',
  }
  await importWorksheetFile(await file([person]), 'local-hr-info')
  // Blanks around the name are no change. The other values would look alike if read as numbers:
  // 2010.1 equals 2010.10, and the two 19-digit numbers differ only beyond the precision of a
  // double. The empty 职称 must clear the stored one.
  const changed = await file([
    {
      ...person,
      姓名: ' 张三 ',
      参加工作时间: '2010.10',
      职称: null,
      人员编号: '6228480012345678902',
    },
  ])

  await assert.rejects(importWorksheetFile(changed, 'local-hr-info'), {
    message: [
      '导入已暂停：人事信息 有 1 行存在字段变化，需要人工确认后才能更新。',
      '示例：',
      `${ZHANG}：参加工作时间 2010.1 → 2010.10，职称 一级教师 → 空，人员编号 6228480012345678901 → 6228480012345678902`,
      '请在导入预览中确认差异后重新执行导入。',
    ].join('\n'),
  })
  // The same file passes once the changes are confirmed; the refused attempt has left nothing that
  // stands in its way.
  await importWorksheetFile(changed, 'local-hr-info', { confirmUpdates: true })
  assert.deepEqual(rowsOf('人事信息', '职称, 人员编号'), [
    { 职称: null, 人员编号: '6228480012345678902' },
  ])
  // The first batch row is the original insert. The update keeps only the fields that changed, so
  // 姓名 is absent.
  const [, update] = rowsOf('import_batch_rows', 'action, previous_values')
  assert.deepEqual(update, {
    action: 'update',
    previous_values: '{"参加工作时间":"2010.1","职称":"一级教师","人员编号":"6228480012345678901"}',
  })
})

test('salaries: numbers are numbers, totals are recomputed, the last of two equal rows counts', async () => {
  // The first and last rows share person and pay batch. If the first one counted, its total would
  // be 1 + 1500.5 − 300 = 1201.5; batch 002 is a row of its own.
  const result = await importSalaries([
    salary('张三', ZHANG, { 岗位工资: 1 }),
    salary('李四', LI, { 实发合计: 5000 }),
    salary('张三', ZHANG, { 工资批次编码: '002' }),
    salary('张三', ZHANG),
  ])
  // All three rows differ from the recomputed total: 李四 claims 5000, and the blank totals of the
  // others count as differing too.
  assert.match(
    result.message,
    /^导入 3 行到 在职工资；按工资明细重算合计字段 3 行；源文件合计与系统重算值不一致 3 行，示例：第 1 行：/,
  )
  assert.deepEqual(rowsOf('在职工资', '姓名, 工资批次编码, 薪级工资, 实发合计'), [
    { 姓名: '张三', 工资批次编码: '001', 薪级工资: 1500.5, 实发合计: 3200.5 },
    { 姓名: '李四', 工资批次编码: '001', 薪级工资: 1500.5, 实发合计: 3200.5 },
    { 姓名: '张三', 工资批次编码: '002', 薪级工资: 1500.5, 实发合计: 3200.5 },
  ])
})

test('a filled salary worksheet takes only new people', async () => {
  await importSalaries([salary('张三', ZHANG)])
  const result = await importSalaries([salary('张三', ZHANG, { 岗位工资: 9 }), salary('李四', LI)])
  assert.match(result.message, /在职工资 已有数据，本次只补入新增人员：新增 1 行，跳过已存在 1 行/)
  // 张三 keeps his 2000; the 9 in the second file is skipped along with his row, not treated as an
  // update.
  assert.deepEqual(rowsOf('在职工资', '岗位工资'), [{ 岗位工资: 2000 }, { 岗位工资: 2000 }])

  // The same person and pay batch, as other programs may write them
  const fullWidth = '１１０１０１１９９００１０１００１１'
  // Full-width digits must equal ordinary ones and batch 1 must equal 001, or a third row would
  // appear.
  await importSalaries([salary('张三', fullWidth, { 工资批次编码: 1 })])
  assert.equal(rowsOf('在职工资', 'id').length, 2)

  db.run('INSERT INTO monthly_payroll_runs (year, month) VALUES (2025, 3)')
  // A file that adds nobody leaves the finished monthly run valid; the next one brings 王五 and
  // makes it outdated.
  await importSalaries([salary('张三', ZHANG)])
  const runs = () => rowsOf('monthly_payroll_runs', 'is_outdated, outdated_reason')
  assert.deepEqual(runs(), [{ is_outdated: 0, outdated_reason: null }])
  await importSalaries([salary('王五', WANG)])
  assert.deepEqual(runs(), [
    { is_outdated: 1, outdated_reason: '本地工资数据已修改，请重新生成报表' },
  ])
})

test('a retired file is split by 备注一 and written whole or not at all', async () => {
  // Both rows are valid and go to different worksheets. The third row of the incomplete file is
  // routed to 其他工资 and lacks its number, which must keep 王五 out of 退休工资 as well.
  const rows = [retired('王五', WANG), retired('赵六', LI, '遗属')]
  const incomplete = await file([...rows, retired('钱七', null, '遗属')])
  await assert.rejects(
    importWorksheetFile(incomplete, 'salary-retired'),
    /其他工资 有 1 行缺少 证件号码/,
  )
  // Not even a failed batch remains, because the refusal comes during preparation, before any
  // batch is being written.
  assert.deepEqual([...rowsOf('退休工资', 'id'), ...rowsOf('import_batches', 'id')], [])

  const result = await importWorksheetFile(await file(rows), 'salary-retired')
  assert.match(result.message, /^导入 1 行到 退休工资；.*；分流另导入 其他工资 1 行（批次 #\d+）$/)
  assert.deepEqual(rowsOf('其他工资', '姓名, 实发合计'), [{ 姓名: '赵六', 实发合计: 400 }])

  // Whoever stands in another salary worksheet may draw other pay as well.
  await importWorksheetFile(await file([retired('王五', WANG, '遗属')]), 'salary-retired')
  // The file holds no row for its own worksheet 退休工资. 王五 is already there from the import before
  // and is still accepted here.
  assert.deepEqual(rowsOf('其他工资', '姓名'), [{ 姓名: '赵六' }, { 姓名: '王五' }])
})

test('a detail worksheet takes one row of each person for every month or benefit', async () => {
  const month = (月: number) => ({ ...UNIT, 年: 2025, 月, 证件号码: ZHANG, 个人金额: 100 + 月 })
  await importWorksheetFile(await file([month(1), month(2)]), 'housing-fund-detail')
  // Month 2 comes twice with the same amount, so it neither doubles nor asks for confirmation.
  await importWorksheetFile(await file([month(2), month(3)]), 'housing-fund-detail')
  assert.deepEqual(rowsOf('公积金明细', '月, 个人金额').map(Object.values), [
    [1, 101],
    [2, 102],
    [3, 103],
  ])

  // Same person, two kinds of benefit: 待遇类别 has to tell the rows apart, or one would replace the
  // other.
  const benefit = (待遇类别: string, 待遇标准: number) => ({ 证件号码: ZHANG, 待遇类别, 待遇标准 })
  const benefits = [benefit('基础养老金', 3000), benefit('职业年金', 500)]
  await importWorksheetFile(await file(benefits), 'benefit-export')
  assert.equal(rowsOf('人员明细导出', 'id').length, 2)
})

test('the township rates are told apart by their years, not by their amounts', async () => {
  // `beforeEach` does not empty this table, and leftover rates would break the exact list below.
  db.exec('DELETE FROM 乡镇工作年限对照')
  const rates = (...rows: [years: number, amount: number][]) =>
    file(rows.map(([乡镇工作年限, 金额]) => ({ 乡镇工作年限, 金额 })))
  // Years 5 and 6 share the amount 260, and both rows must survive.
  await importWorksheetFile(await rates([0, 200], [5, 260], [6, 260]), 'township-years-rates')
  assert.deepEqual(rowsOf('乡镇工作年限对照', '乡镇工作年限, 金额').map(Object.values), [
    [0, 200],
    [5, 260],
    [6, 260],
  ])
  // Year 0 exists with 200, so 260 is a change of that row and not a new one.
  await assert.rejects(
    importWorksheetFile(await rates([0, 260]), 'township-years-rates'),
    /有 1 行存在字段变化，需要人工确认后才能更新。\n示例：\n0：金额 200 → 260/,
  )
})

test('the directory of schools lists others than our own, each once', async () => {
  // Neither name nor code is that of the configured school, which would stop a salary file. The
  // codes must keep their leading zeros.
  const schools = ['001101', '001102'].map((单位预算编码) => ({
    单位名称: `第${单位预算编码}小学`,
    单位预算编码,
    学段: '小学',
  }))
  await importWorksheetFile(await file(schools.slice(0, 1)), 'school-directory')
  // Brings the first school again beside the second; it must not be listed twice.
  await importWorksheetFile(await file(schools), 'school-directory')
  const stored = rowsOf('学校对照表', '单位预算编码')
  assert.deepEqual(stored.flatMap(Object.values), ['001101', '001102'])
})

test('a failure while writing leaves no row and a failed batch', async () => {
  // Lets preparation succeed and breaks only the write to 其他工资. By then the batch for 退休工资, whose
  // row comes first in the file, has been written and has to be undone.
  db.exec(`
    CREATE TRIGGER full_disk BEFORE INSERT ON 其他工资
    BEGIN SELECT RAISE(ABORT, '磁盘已满'); END`)
  const rows = [retired('王五', WANG), retired('赵六', LI, '遗属')]
  await assert.rejects(importWorksheetFile(await file(rows), 'salary-retired'), /磁盘已满/)
  // The database is shared, so the trigger must go before other tests write to this table.
  db.exec('DROP TRIGGER full_disk')
  assert.deepEqual(rowsOf('退休工资', 'id'), [])
  // The failed batch names the worksheet being written, not the one the file was meant for. The
  // message must not count as a reason to import later, or neither this record nor the log entry
  // would exist.
  assert.deepEqual(rowsOf('import_batches', 'worksheet_name, status, message'), [
    { worksheet_name: '其他工资', status: 'failed', message: '磁盘已满' },
  ])
  assert.deepEqual(rowsOf('import_logs', 'ok, message'), [{ ok: 0, message: '磁盘已满' }])
})

test('a month in words comes in as the numbers by which the tables name theirs', async () => {
  // The period check has to understand these words as well, since `importSalaries` confirms
  // automatically.
  await importSalaries([salary('张三', ZHANG, { 业务年度: '2025年', 月份: '03月' })])
  assert.deepEqual(rowsOf('在职工资', '业务年度, 月份'), [{ 业务年度: 2025, 月份: 3 }])
})

test('oddities that cost nobody a cent do not keep a salary file out', async () => {
  // Two columns that become 岗位工资 without their blank pass because their amounts agree: `+2000.` is
  // 2000. Unlike 李四 in the refusals, 张叁 may share the number of 张三, and a long number stored as a
  // number does no harm in 备注.
  await importSalaries([
    salary('张三', ZHANG, { 岗位工资: '+2000.', '岗位 工资': 2000, 薪级工资: '.50' }),
    salary('张叁', ZHANG, { 工资批次编码: '002', '岗位 工资': 2000, 备注: 6228480012345670000 }),
  ])
  // The first total is 2000 + 0.5 − 300, the second 2000 + 1500.5 − 300.
  assert.deepEqual(rowsOf('在职工资', '实发合计'), [{ 实发合计: 1700.5 }, { 实发合计: 3200.5 }])
})

test('failed formulas and merged cells stop an import only where pay depends on them', async () => {
  const failed = { formula: 'Z1', result: { error: '#REF!' } }
  // 岗位工资 of the first two data rows is always merged. That is a fault only if a second person
  // stands under it, whose pay would then be unclear.
  async function importMerged(...rows: unknown[][]) {
    const book = new excel.Workbook()
    const sheet = book.addWorksheet('表')
    sheet.addRows([['姓名', '证件号码', '岗位工资', '应发工资', '实发合计', '备注'], ...rows])
    sheet.mergeCells('C2:C3')
    const target = path.join(business.root, '公式.xlsx')
    await book.xlsx.writeFile(target)
    return importWorksheetFile(target, 'salary-active')
  }

  await assert.rejects(
    importMerged(['张三', ZHANG, 2000], ['李四', LI], ['王五', failed, { formula: 'C2' }]),
    /有 3 个单元格.*\n第 2 行「岗位工资」：与下面的行合并.*\n第 4 行「证件号码」：公式结果为 #REF!\n第 4 行「岗位工资」：公式没有保存/,
  )
  // With one person the merge reaches into an empty row. The broken totals are recomputed from
  // 岗位工资, and the failed formula in 备注 is kept as its error text.
  await importMerged(['张三', ZHANG, 2000, { formula: 'C2' }, failed, failed])
  assert.deepEqual(rowsOf('在职工资', '应发工资, 实发合计, 备注'), [
    { 应发工资: 2000, 实发合计: 2000, 备注: '#REF!' },
  ])
})

/**
 * Each pattern also fixes how many cells are reported, and so what is tolerated: a dash as amount
 * and the full-width １，０００．５ are not counted as faults, while 1,50 and 100,5000 are. The regular
 * expressions check the wording that tells the user which row and column to correct.
 */
const refusals: [what: string, worksheetId: string, rows: Records, message: RegExp][] = [
  [
    'an unregistered column',
    'local-hr-info',
    [{ 姓名: '张三', 身份证号码: ZHANG, 微信号: 'a' }],
    /^导入已暂停：人事信息 发现系统未登记字段。\n新增字段：微信号\n请先到「人事信息 - 字段结构」中新增/,
  ],
  [
    'another school',
    'salary-active',
    [salary('张三', ZHANG, { 单位名称: '红星小学', 单位编码: '67890' })],
    /不能导入 在职工资。\n- 单位名称为"红星小学"，系统设置为"青禾中心学校"\n- 单位预算编码为"67890"，系统设置为"12345"/,
  ],
  [
    'an identity number cut short by Excel',
    'local-hr-info',
    [
      { 姓名: '张三', 身份证号码: 110101199001010000 },
      { 姓名: '李四', 身份证号码: '1.10101E+17' },
    ],
    /有 2 个单元格.*\n第 2 行「身份证号码」：长编号按数字保存，末几位已丢失（1\.10101E\+17）\n第 3 行/,
  ],
  [
    'an amount with words in it',
    'salary-active',
    [salary('张三', ZHANG, { 岗位工资: '2000元', 薪级工资: '—' })],
    /有 1 个单元格无法使用。\n第 2 行「岗位工资」：“2000元”不是数字\n/,
  ],
  [
    'amounts with a comma in a strange place',
    'salary-active',
    [
      salary('张三', ZHANG, { 岗位工资: '1.000,50', 薪级工资: '1,50', 公积金: '１，０００．５' }),
      salary('李四', LI, { 岗位工资: '100,5000' }),
    ],
    /有 3 个单元格无法使用。\n第 2 行「岗位工资」：“1\.000,50”不是数字\n第 2 行「薪级工资」：“1,50”.*\n第 3 行「岗位工资」：“100,5000”/,
  ],
  [
    'two columns of one amount',
    'salary-active',
    [salary('张三', ZHANG, { '岗位 工资': 100 })],
    /有两列“岗位工资”，无法确定以哪一列为准/,
  ],
  [
    'two people under one number',
    'salary-active',
    [salary('张三', ZHANG), salary('李四', ZHANG)],
    /有 1 个证件号码对应不同的人。\n110101199001010011：张三、李四\n/,
  ],
  [
    'totals that look like a person',
    'salary-active',
    [salary('张三', ZHANG), salary('合计', '合计')],
    /有“合计”行，会被当成一个人/,
  ],
  [
    'an active person who has retired here',
    'salary-active',
    [salary('王五', WANG)],
    /^导入已暂停，本文件未写入任何数据：\n王五 在文件里是在职人员，但本地已经转入「退休工资」/,
  ],
  [
    'a month that is over',
    'salary-active',
    [salary('张三', ZHANG, { 月份: 2 })],
    /文件期间 2025年2月 早于本地已有的 2025年3月/,
  ],
  [
    'a month far ahead',
    'salary-active',
    [salary('张三', ZHANG, { 月份: 5 })],
    /文件期间 2025年5月 晚于当前允许的最新期间 2025年4月/,
  ],
  [
    'two months',
    'salary-active',
    [salary('张三', ZHANG), salary('李四', LI, { 月份: 4 })],
    /文件含多个业务期间（2025年3月、2025年4月）/,
  ],
  [
    'a row without month',
    'salary-active',
    [salary('张三', ZHANG), salary('李四', LI, { 月份: null })],
    /第 2 条业务数据的业务年度\/月份为空或无效/,
  ],
]
for (const [what, worksheetId, rows, message] of refusals)
  test(`refuses ${what}`, async () => {
    // Several entries depend on this import: it makes 王五 retired and sets the local period to
    // March 2025, against which February is too early.
    await importWorksheetFile(await file([retired('王五', WANG)]), 'salary-retired')
    const batches = rowsOf('import_batches', 'id')
    await assert.rejects(
      importWorksheetFile(await file(rows), worksheetId, { integratedAutoConfirm: true }),
      { message },
    )
    // A refusal adds no batch, not even a failed one, but it does leave a log entry with `ok` 0.
    assert.deepEqual(rowsOf('import_batches', 'id'), batches)
    assert.equal(rowsOf('import_logs', 'ok').at(-1)?.ok, 0)
  })

test('a file of the month to come waits without a trace', async () => {
  await importSalaries([salary('张三', ZHANG)])
  const logs = rowsOf('import_logs', 'id')
  // April is one month ahead of the stored salaries: allowed, but not yet due. Hence the error
  // type that means waiting, whereas May is refused and logged.
  await assert.rejects(importSalaries([salary('李四', LI, { 月份: 4 })]), (error) => {
    assert.ok(error instanceof OperationBusyError)
    assert.match(error.message, /三张工资表仍为2025年3月.*月份推进后自动重试/)
    return true
  })
  assert.deepEqual(rowsOf('import_logs', 'id'), logs)
})

test('headers that could harm an object are headers like any other', async () => {
  // Built from plain cell lists because `__proto__` in an object literal would set the prototype
  // instead of a key, and the header would never reach the workbook.
  const target = path.join(business.root, '表头.xlsx')
  await writeFile(
    target,
    workbookBytes({
      Sheet1: [
        ['姓名', '身份证号码', '__proto__', 'constructor'],
        ['张三', ZHANG, 'a', 'b'],
      ],
    }),
  )
  await assert.rejects(
    importWorksheetFile(target, 'local-hr-info'),
    /新增字段：__proto__、constructor/,
  )
})

test('the preview tells what an import would do and writes nothing', async () => {
  // A column without header text must not be reported as unknown. 微信号 is reported here, where a
  // real import would throw.
  const emptyColumn = { '': '' }
  const preview = await previewWorksheetImport(
    await file([{ ...salary('张三', ZHANG), ...emptyColumn, 微信号: 'a' }, salary('李四', LI)]),
  )
  assert.equal(preview.worksheetName, '在职工资')
  assert.deepEqual(preview.unknownHeaders, ['微信号'])
  // The preview shows values as they would be stored: the text 1,500.50 is already a number.
  assert.equal(preview.rows[0].values.薪级工资, 1500.5)
  assert.deepEqual([preview.totalRows, preview.diff.insertedRows], [2, 2])
  assert.deepEqual(rowsOf('在职工资', 'id'), [])
})

/**
 * The answer is a worksheet name or the whole reason. The thirty filler rows push the headers to
 * index 30, just past the rows searched. In the last entry 2 of 9 headers match, where 80 % would
 * need 8.
 */
const detections: [what: string, rows: (string | number | null)[][], answer: string][] = [
  [
    'a title above strange headers',
    [[], ['青禾学校在编教职工名册'], ['甲', '乙']],
    '在编教职工基本信息',
  ],
  [
    'two categories of pay',
    [
      ['工资类别名称', '姓名', '证件号码'],
      ['事业在职人员', '张三', ZHANG],
      ['遗属补助', '李四', LI],
    ],
    '工作簿同时包含多种工资类别（在职工资、退休工资），无法确定应导入哪张工资表。请在一体化按工资类别分别导出后再导入。',
  ],
  [
    'headers that several worksheets know, but only one as all of its fields',
    [['姓名', '证件号码', '单位名称', '住房补贴', '备注']],
    '新房补',
  ],
  ['nothing known', [['甲', '乙']], 'no matching header row found'],
  [
    'headers too far down',
    [...Array(30).fill(['-']), ['姓名', '身份证号码', '民族']],
    'no matching header row found',
  ],
  [
    'too few matches',
    [['姓名', '证件号码', '民族', ...'甲乙丙丁戊己'.split('')]],
    'closest worksheet 在职工资 matched 2 columns, below threshold',
  ],
]
for (const [what, rows, answer] of detections)
  test(`detection by ${what}`, async () => {
    const target = path.join(business.root, '识别.xlsx')
    await writeFile(target, workbookBytes({ Sheet1: rows }))
    const { worksheet, reason } = await detectImportWorksheet(target)
    // Exactly one of the two is set, so a wrong match and a wrong reason both show up in this
    // comparison.
    assert.equal(worksheet?.name ?? reason, answer)
  })
