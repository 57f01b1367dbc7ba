/*
 * Tests the refresh of personnel statuses and the unique identity index against a real database.
 * Each test opens a business of its own, puts rows in with plain SQL, runs a refresh or reopens
 * the database, and compares the tables with what is expected. The rows go past the import, so
 * numbers can be stored in spellings that the code has to normalize itself.
 */
import assert from 'node:assert/strict'
import test from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import { closeDatabase, getDatabase } from '../../app/database/index.ts'
import {
  listIdentityDuplicateIssues,
  refreshAllPersonnelStatuses,
  refreshPersonnelStatusesIn,
} from './index.ts'

const [LIN, ZHOU, WU, QIAN, SUN] = [
  '11010119800101001X',
  '110101198001010028',
  '110101198001010036',
  '110101198001010044',
  '110101198001010052',
]

test('the salary worksheets decide where a person stands', async () => {
  await using business = await openBusiness()
  const { db, table } = business
  // The two spellings of the first number pass the unique index, which compares text as written,
  // yet must end up as one person. The first has no name, so 林一 is filled in from the next row;
  // the blank number of 合计 names nobody.
  db.exec(`
    INSERT INTO 在职工资 (姓名, 证件号码) VALUES ('', '110101 19800101,001x'), ('林一', '${LIN}');
    INSERT INTO 退休工资 (姓名, 证件号码) VALUES ('林一', '${LIN}'), ('周二', '${ZHOU}');
    INSERT INTO 其他工资 (姓名, 证件号码) VALUES ('周二', '${ZHOU}'), ('吴三', '${WU}'), ('合计', ' ');
    INSERT INTO 人事信息 (姓名, 身份证号码, 人员状态, md_updated_at) VALUES
      ('林一', '${LIN.toLowerCase()}', '在职', 'before'), ('周二', '${ZHOU}', '在职', 'before'),
      ('吴三', '${WU}', NULL, 'before'), ('钱四', '${QIAN}', '在职', 'before'), ('无证', NULL, '', 'before')`)
  await refreshAllPersonnelStatuses()

  assert.deepEqual(
    table(
      `SELECT id_card, name, status, source_tables, is_conflict
      FROM personnel_status_index ORDER BY id_card`,
    ),
    [
      [LIN, '林一', '在职', '在职工资,退休工资', 1],
      [ZHOU, '周二', '退休', '退休工资,其他工资', 0],
      [WU, '吴三', '其他', '其他工资', 0],
    ],
  )
  const statuses = `SELECT 人员状态, md_updated_at = 'before' FROM 人事信息 ORDER BY id`
  // 林一 keeps 'before' because the status was right already; 钱四, listed nowhere, and the row
  // without a number become 调出.
  assert.deepEqual(table(statuses), [
    ['在职', 1],
    ['退休', 0],
    ['其他', 0],
    ['调出', 0],
    ['调出', 0],
  ])
  // With nothing left to change, a second refresh must not touch any row's time.
  db.exec(`UPDATE 人事信息 SET md_updated_at = 'before'`)
  await refreshAllPersonnelStatuses()
  assert.deepEqual(table(`SELECT DISTINCT md_updated_at FROM 人事信息`), [['before']])

  // Only a name differs now, so the stored index has to be compared by name as well as by status.
  db.exec(`UPDATE 其他工资 SET 姓名 = '吴珊' WHERE 姓名 = '吴三'`)
  await refreshAllPersonnelStatuses()
  assert.deepEqual(table(`SELECT name FROM personnel_status_index WHERE status = '其他'`), [
    ['吴珊'],
  ])
})

test('the refresh of one person finds the number however it is written', async () => {
  await using business = await openBusiness()
  const { db, table } = business
  for (const written of ['110101 19800101,001x', '１１０10119800101001X', '11010119800101001Ｘ']) {
    // Emptied each round, so that every spelling has to set the status itself.
    db.exec(`
      DELETE FROM 在职工资;
      DELETE FROM 人事信息;
      INSERT INTO 在职工资 (证件号码) VALUES ('${written}');
      INSERT INTO 人事信息 (身份证号码) VALUES ('${LIN}')`)
    refreshPersonnelStatusesIn(db, LIN)
    assert.deepEqual(table('SELECT 人员状态 FROM 人事信息'), [['在职']], written)
  }
})

test('a person has one row per worksheet, or per pay batch, or as many as a history needs', async () => {
  await using business = await openBusiness()
  const { db } = business
  const addTwice = (sql: string) => () => [db.run(sql), db.run(sql)]
  const refusal = /UNIQUE/
  assert.throws(addTwice(`INSERT INTO 人事信息 (身份证号码) VALUES ('${LIN}')`), refusal)
  assert.throws(
    addTwice(`INSERT INTO 在职工资 (证件号码, 工资批次编码) VALUES ('${LIN}', '001')`),
    refusal,
  )
  // The first 001 row is still there; another batch makes this a different key.
  db.run(`INSERT INTO 在职工资 (证件号码, 工资批次编码) VALUES ('${LIN}', '002')`)
  for (const allowed of [
    `INSERT INTO 人事信息 (姓名, 身份证号码) VALUES ('待补', '')`,
    `INSERT INTO 职级简历 (身份证号码) VALUES ('${LIN}')`,
    `INSERT INTO 个税明细 (证件号码) VALUES ('${LIN}')`,
    `INSERT INTO 公积金明细 (证件号码) VALUES ('${LIN}')`,
    `INSERT INTO 人员明细导出 (证件号码) VALUES ('${LIN}')`,
  ])
    addTwice(allowed)()
  assert.deepEqual(await listIdentityDuplicateIssues(), [])
})

test('duplicates of an older database are listed and do not stop the start', async (t) => {
  await using business = await openBusiness()
  business.db.exec(`
    DROP INDEX "uniq_在职工资_证件号码_工资批次编码";
    INSERT INTO 在职工资 (证件号码, 工资批次编码) VALUES
      ('${SUN}', '001'), ('${SUN}', '001'), ('${SUN}', '002'), ('', '001'), ('', '001')`)
  await closeDatabase()
  // Replaced before the reopening, which is when the index is tried again.
  const warnings = t.mock.method(console, 'warn', () => {})
  await getDatabase()
  const [warning] = warnings.mock.calls.map(({ arguments: [text] }) => String(text))
  assert.ok(
    warning?.startsWith(
      `无法在 在职工资.证件号码 创建身份证唯一索引，存在重复值（示例：${SUN}(2)）`,
    ),
  )
  // Batch 002 is a group of its own, so the count is 2 and not 3; empty numbers are left out.
  assert.deepEqual(await listIdentityDuplicateIssues(), [
    { worksheetName: '在职工资', identityFieldName: '证件号码', idCard: SUN, count: 2 },
  ])
})
