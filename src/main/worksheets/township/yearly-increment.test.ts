/*
 * Runs the yearly allowance increment and its import variant on four sample people, passing in
 * dates so that the real clock plays no part. One database serves all the tests, and the sample
 * rows are rebuilt before each of them.
 */
import assert from 'node:assert/strict'
import { after, beforeEach, test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import { insertRow } from '../../app/database/index.ts'
import {
  applyTownshipAllowanceYearlyIncrement,
  incrementTownshipAllowanceForImportBatch,
} from './yearly-increment.ts'

const business = await openBusiness()
const { db, table } = business
after(() => business.close())
// Clearing app_settings forgets the last year added, and an empty 在职工资 lets the increment count as
// due. The dates cover an old year behind a leading blank, 2024 in two spellings, and no date at
// all.
beforeEach(() =>
  db.exec(`
    DELETE FROM app_settings;
    DELETE FROM 乡镇补贴;
    DELETE FROM 乡镇工作年限对照;
    DELETE FROM 在职工资;
    INSERT INTO 乡镇工作年限对照 (乡镇工作年限, 金额) VALUES (1, 200), (6, 300), (11, 400);
    INSERT INTO 乡镇补贴 (姓名, 工龄, 乡镇工作年限, 新标准, 执行时间) VALUES
      ('林一', 10, NULL, 200, ' 2021.07'),
      ('周二', NULL, 11, 350, '2024.01'),
      ('吴三', 5, 5, 200, ''),
      ('郑四', 0.5, 0.5, 200, '2024年')`),
)

const rows = () =>
  table('SELECT 姓名, 工龄, 乡镇工作年限, 原标准, 新标准, 执行时间 FROM 乡镇补贴 ORDER BY id')

test('the first start of a year adds the years that have passed', async () => {
  const today = new Date(2024, 0, 2)
  assert.deepEqual(await applyTownshipAllowanceYearlyIncrement(today), {
    applied: true,
    year: 2024,
    affectedRows: 1,
    messages: [
      '调整乡镇补贴 执行完成，影响 1 行',
      '已按执行时间递增 1 条乡镇补贴记录的工龄、乡镇工作年限，并联动刷新新标准 3 条',
    ],
    warnings: [
      '有 1 条记录在"乡镇工作年限对照"中未找到匹配年限段，请补充对照表',
      '有 2 条乡镇补贴记录执行时间已是 2024 年或以后，本次未递增',
      '有 1 条乡镇补贴记录缺少有效执行时间，本次未自动递增',
    ],
  })
  // 林一 goes from 2021 to 2024, so 10 becomes 13 and an empty value becomes 3, which falls in the
  // bracket from 1 and gives 200. 周二 is not due, yet 11 years now give 400. The 0.5 years of 郑四
  // lie below the lowest bracket, which leaves no standard.
  const expected = [
    ['林一', 13, 3, 200, 200, '2024.01'],
    ['周二', null, 11, null, 400, '2024.01'],
    ['吴三', 5, 5, null, 200, ''],
    ['郑四', 0.5, 0.5, null, null, '2024年'],
  ]
  assert.deepEqual(rows(), expected)

  // A later day of 2024 and a clock set back to 2023 both find 2024 already recorded.
  for (const later of [new Date(2024, 11, 31), new Date(2023, 0, 1)])
    assert.equal((await applyTownshipAllowanceYearlyIncrement(later)).applied, false)
  assert.deepEqual(rows(), expected)
})

test('the year is added only once the salary tables have nearly reached it', async () => {
  const isAdded = async (tablesYear: number, month: number, today: Date) => {
    db.exec('DELETE FROM 在职工资')
    insertRow(db, '在职工资', { 业务年度: tablesYear, 月份: month })
    return (await applyTownshipAllowanceYearlyIncrement(today)).applied
  }
  const before = rows()
  assert.equal(await isAdded(2024, 3, new Date(2035, 2, 1)), false) // a wrong clock
  assert.equal(await isAdded(2024, 11, new Date(2025, 0, 5)), false)
  assert.deepEqual(rows(), before)
  // December 2024 is near enough to confirm 2025, where November was not.
  assert.equal(await isAdded(2024, 12, new Date(2025, 0, 5)), true)
  assert.equal(await isAdded(2026, 1, new Date(2026, 0, 20)), true)
})

test('an increment that fails leaves everything for the next start', async () => {
  // 吴三 is not due, so the trigger fires in the lookup step, after 林一 has been increased; the
  // rollback has to undo that first step too.
  db.exec(`
    CREATE TRIGGER refuse BEFORE UPDATE ON 乡镇补贴
    WHEN NEW.姓名 = '吴三'
    BEGIN SELECT RAISE(ABORT, '磁盘已满'); END`)
  const before = rows()
  const today = new Date(2024, 0, 2)
  await assert.rejects(applyTownshipAllowanceYearlyIncrement(today), {
    message: '调整乡镇补贴 执行失败：磁盘已满',
  })
  assert.deepEqual(rows(), before)
  db.exec('DROP TRIGGER refuse')
  // The failed run did not record 2024, so the same date still applies.
  assert.equal((await applyTownshipAllowanceYearlyIncrement(today)).affectedRows, 1)
})

test('an import brings only its own rows up to the current year', () => {
  db.exec(`
    INSERT INTO import_batches (id) VALUES (7);
    INSERT INTO import_batch_rows (batch_id, worksheet_name, record_id)
    SELECT 7, '乡镇补贴', id FROM 乡镇补贴 WHERE 姓名 IN ('林一', '周二')`)
  // 周二 moves from 2024 to 2026: 11 becomes 13, the empty 工龄 becomes 2, and 350 goes to 原标准 before
  // 400 replaces it. 郑四 is outside the batch and keeps 200.
  const result = incrementTownshipAllowanceForImportBatch(db, 7, new Date(2026, 4, 1))
  assert.deepEqual(result, { adjustedRows: 2, refreshedRows: 2 })
  assert.deepEqual(rows(), [
    ['林一', 15, 5, 200, 200, '2026.01'],
    ['周二', 2, 13, 350, 400, '2026.01'],
    ['吴三', 5, 5, null, 200, ''],
    ['郑四', 0.5, 0.5, null, 200, '2024年'],
  ])
})

test('an emptied lookup keeps the standards', async () => {
  db.exec('DELETE FROM 乡镇工作年限对照')
  await applyTownshipAllowanceYearlyIncrement(new Date(2024, 0, 2))
  assert.deepEqual(
    rows().map((row) => row[4]),
    [200, 350, 200, 200],
  )
})
