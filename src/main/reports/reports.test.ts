/*
 * Runs the statistics reports and the pivot queries against one business database, opened while
 * the module loads and shared by the tests. The figures they expect all come from the years of
 * service of the stored people: 12 + 15 + 16 in service and 37 retired, 80 together. Because the
 * database is shared, a test that adds people or pay has to take them back. The clock is held
 * still so that headings and file names can be compared word for word.
 */
import assert from 'node:assert/strict'
import path from 'node:path'
import { after, mock, test } from 'node:test'
import { openBusiness } from '../../../tests/support/business.ts'
import { inventSchool, storeSchool } from '../../../tests/support/school.ts'
import { newPivotConfig, type PivotConfig, type PivotFilter } from '../../shared/reports/pivot.ts'
import { readExternalWorkbook } from '../workbooks/index.ts'
import { listPivotConfigs, removePivotConfig, savePivotConfig } from './pivot-configs.ts'
import { exportPivotResult } from './pivot-export.ts'
import { runPivotQuery } from './pivot-query.ts'
import { drillStatReport, exportStatReport, runStatReport } from './statistics.ts'

const business = await openBusiness()
const { db } = business
after(() => business.close())
// Only Date is replaced; timers go on running, so code that waits is not held up.
mock.timers.enable({ apis: ['Date'], now: new Date('2025-03-09T08:05:07') })
// In service, with their years: 12, 15 and 16. One is retired, with 37.
storeSchool(db, inventSchool(5))

const hr = (fieldName: string) => ({ worksheetId: 'local-hr-info', fieldName })
const salary = (fieldName: string) => ({ worksheetId: 'salary-active', fieldName })
/**
 * A key given in `changes` replaces the default as a whole. A test that passes `values` therefore
 * loses the sum of 工龄, and one that passes only `filters` keeps it.
 */
const pivot = (changes: Partial<PivotConfig>): PivotConfig => ({
  ...newPivotConfig('local-hr-info'),
  values: [{ ...hr('工龄'), agg: 'sum' }],
  ...changes,
})

test('a report counts those in service, and is exported under a free name', async () => {
  // No report has run yet, so this drill has to load the staff itself. The retired person is left
  // out, which makes 3.
  assert.equal((await drillStatReport([], '全部')).totalRows, 3)
  const result = await runStatReport('by-gender')
  // Both exports fall in the same frozen second and ask for the same name, so the second one has
  // to step aside to "(2)".
  const files = [await exportStatReport(result), await exportStatReport(result)]
  assert.deepEqual(
    files.map(({ filePath }) => path.basename(filePath)),
    ['统计报表_按性别统计_202539080507.xlsx', '统计报表_按性别统计_202539080507(2).xlsx'],
  )
  const [{ rows }] = (await readExternalWorkbook(files[0].filePath)).sheets
  // The rows follow the order in which the export writes them: name, this line, an empty row, the
  // column titles, then the report. So `rows[4]` is the first line of figures, and its 3 comes
  // back as text.
  assert.equal(rows[1][0], '生成时间：2025/3/9 08:05:07\u3000数据行数：3\u3000数据源：人事信息')
  assert.deepEqual(rows[4].slice(0, 2), ['总计', '3'])
})

test('filters narrow a pivot table, and their values are only text', () => {
  // An `eq` without values does not filter, so the sum stays 80. `between` includes its upper end
  // and compares numbers: 12 + 15 = 27, whereas as text "9" would come after "15" and nothing
  // would match. A filter that matches nobody gives the sum 0, not null.
  const cases: [field: string, op: PivotFilter['op'], values: string[], sum: number][] = [
    ['人员状态', 'eq', ['在职'], 43],
    ['人员状态', 'eq', [], 80],
    ['人员状态', 'ne', ["' OR 1 --"], 80],
    ['人员状态', 'contains', ['退'], 37],
    ['工龄', 'between', ['9', '15'], 27],
    ['工龄', 'in', ['12', '16'], 28],
    ['薪级', 'is_null', [''], 37],
    ['备注', 'not_null', [], 0],
  ]
  for (const [field, op, values, sum] of cases) {
    const { rows } = runPivotQuery(db, pivot({ filters: [{ ...hr(field), op, values }] }))
    assert.deepEqual(rows, [{ sum_工龄_0: sum }], `${field} ${op}`)
  }
})

test('a join, with names that would otherwise overwrite one another', () => {
  const { rows } = runPivotQuery(
    db,
    pivot({
      joins: [{ worksheetId: 'salary-active', joinType: 'inner' }],
      rows: [hr('单位名称')],
      columns: [salary('单位名称')],
      values: [
        { ...salary('其他一'), agg: 'sum', alias: '单位名称' },
        { ...hr('工龄'), agg: 'max', alias: '"; DROP' },
      ],
    }),
  )
  // The field of the joined table and the alias both collide with 单位名称, so they are told apart by
  // the table name and then a number. The other alias stays a plain column title despite its
  // quote. The highest value is 16 because the inner join drops the retired person, who has no row
  // in 在职工资.
  assert.deepEqual(rows, [
    {
      单位名称: '澄阜县实验小学',
      '单位名称（在职工资）': '澄阜县实验小学',
      '单位名称（在职工资2）': 1200,
      '"; DROP': 16,
    },
  ])
})

test('a join counts each row once, and knows identity numbers however they are written', (t) => {
  // The rollback takes the extra rows out again, since the test that follows counts on the
  // original people.
  db.exec('SAVEPOINT joined')
  t.after(() => db.exec('ROLLBACK TO joined'))
  const [first] = inventSchool(5).people
  // A leading blank and a small letter must not keep this person from being matched.
  db.run(`UPDATE 在职工资 SET 证件号码 = ' ' || LOWER(证件号码) WHERE 证件号码 = ?`, [first.idCard])
  // The pay of a second batch, and two rows of people without a number.
  db.run(`INSERT INTO 在职工资 (证件号码, 其他一) SELECT 身份证号码, 5 FROM 人事信息`)
  // Two empty numbers must not match each other, or these 900 would reach the sum through the
  // person added next.
  db.exec(`INSERT INTO 在职工资 (证件号码, 其他一) VALUES ('', 900)`)
  db.exec(`INSERT INTO 人事信息 (身份证号码, 工龄) VALUES ('', 100)`)
  const run = (joinType: 'inner' | 'left') =>
    runPivotQuery(
      db,
      pivot({
        joins: [{ worksheetId: 'salary-active', joinType }],
        values: [
          { ...hr('工龄'), agg: 'sum', alias: '工龄' },
          { ...hr('姓名'), agg: 'count', alias: '人数' },
          { ...salary('其他一'), agg: 'sum', alias: '其他一' },
        ],
      }),
    ).rows
  // The second batch adds 4 × 5 to the earlier 1200, which gives 1220. The years stay at 80
  // although some people now have two pay rows. The left join adds the 100 years of the row
  // without a number, but 人数 stays 4 because that row has no name to count.
  assert.deepEqual(run('inner'), [{ 工龄: 80, 人数: 4, 其他一: 1220 }])
  assert.deepEqual(run('left'), [{ 工龄: 180, 人数: 4, 其他一: 1220 }])
})

test('what a pivot table names must be there', () => {
  const join = (worksheetId: string) => ({ joins: [{ worksheetId, joinType: 'left' as const }] })
  const cases: [Partial<PivotConfig>, string][] = [
    [{ primaryWorksheetId: '' }, '未找到主表'],
    [{ rows: [hr('旧字段')] }, '字段不存在：旧字段'],
    [{ rows: [salary('姓名')] }, '字段所在表未参与查询：姓名'],
    [join(''), '关联表未找到'],
    [join('post-salary-rates'), '「岗位工资对照」缺少身份证字段，无法关联'],
  ]
  for (const [changes, message] of cases)
    assert.throws(() => runPivotQuery(db, pivot(changes)), { message })
})

test('a pivot table is saved, changed, exported and deleted', async () => {
  const saved = savePivotConfig(db, pivot({ rows: [hr('人员状态')] }))
  // The saved config carries its id, so this changes the stored one and the list still holds a
  // single entry.
  const renamed = savePivotConfig(db, { ...saved, name: '工龄' })
  assert.deepEqual(
    listPivotConfigs(db).map(({ name, primaryWorksheetName }) => [name, primaryWorksheetName]),
    [['工龄', '人事信息']],
  )

  // No answer is queued for the dialog, which stands for a user who cancels: nothing is exported
  // and nothing is thrown.
  assert.equal(await exportPivotResult(renamed, '工龄.xlsx'), undefined)
  const filePath = path.join(business.root, '工龄.xlsx')
  business.shell.queueDialogs([filePath])
  assert.deepEqual(await exportPivotResult(renamed, '工龄.xlsx'), { filePath, rowCount: 2 })
  const [{ rows }] = (await readExternalWorkbook(filePath)).sheets
  assert.deepEqual(rows.slice(1), [
    ['人员状态', 'sum_工龄_0'],
    ['在职', '43'],
    ['退休', '37'],
  ])

  removePivotConfig(db, saved.id as number)
  // The config still has the id of the deleted entry; saving it must fail instead of seeming to
  // succeed.
  assert.throws(() => savePivotConfig(db, saved), { message: '保存后读取失败' })
})
