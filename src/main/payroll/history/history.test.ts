/*
 * Checks the archive from end to end: category replacement, sealing a month and taking the seal
 * back, school-hired rows, paging, clearing and the import of workbooks. The tests share one
 * database, opened once, and a hook empties the archive and the change log and stores the school
 * again before each of them. Months are written either through save(), which acts like an import,
 * or through the functions under test. Results are then read back with plain SQL or the module's
 * own lists.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, beforeEach, test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import { salaryExportBytes } from '../../../../tests/support/history.ts'
import { inventSchool, storeSchool } from '../../../../tests/support/school.ts'
import type { HistorySalaryRecordInput } from '../../../shared/payroll/history/history.ts'
import type { Period } from '../../../shared/periods.ts'
import { insertOperationBatch } from '../../worksheets/operations/index.ts'
import { clearAllHistorySalaryArchive } from './clear.ts'
import { importHistorySalaryExportFiles } from './import-files.ts'
import {
  currentHistoryUnitKey,
  hasAutomaticMonthCloseReceipt,
  listHistorySalaryPeriodsForUnit,
  listHistorySalaryRecordsForPeriod,
  removeAutomaticMonthCloseHistory,
  saveAutomaticMonthCloseHistory,
  savePeriod,
} from './index.ts'
import { queryHistorySalaryRecordPage } from './query.ts'
import { getHistorySalaryRecordRaw } from './records.ts'

const business = await openBusiness()
const { db, table } = business
after(() => business.close())
beforeEach(() => {
  // The record table isn't named here, yet names() reads it without a filter, so the tests count
  // on records going together with their month.
  db.exec('DELETE FROM history_salary_periods; DELETE FROM record_change_logs')
  storeSchool(db)
})

const march = { year: 2025, month: 3 }
const december = { year: 2024, month: 12 }
/**
 * A school-hired close of February that is reported in March, hence its place in the March
 * archive. Its period and version match the batch id that save() gives to local-temporary records.
 */
const marker = {
  version: 1,
  period: '2025-02',
  reportPeriod: '2025-03',
  nextPeriod: '2025-03',
  ledgerVersion: 1,
  sourceHash: 'a'.repeat(64),
  closedAt: '2025-03-05T01:00:00.000Z',
}

type Person = [salaryTypeId: string, salaryCategory: string, name: string, idCard?: string]

/**
 * Writes an unsealed month with source integrated. People share the identity number 1 unless they
 * bring their own, and an empty string makes a person without one.
 */
function save(period: Period, people: Person[], replaceSalaryTypeIds?: string[], raw = {}) {
  const records = people.map(
    ([salaryTypeId, salaryCategory, name, idCard = '1']): HistorySalaryRecordInput => ({
      ...period,
      salaryTypeId,
      salaryCategory,
      batchId: salaryTypeId === 'local-temporary' ? 'schoolhire-close:2025-02:v1' : '1',
      batchName: '工资',
      unitCode: '',
      unitName: '',
      name,
      idCard,
      values: { 姓名: name },
      rawValues: { name },
    }),
  )
  // The Map leaves one configuration for each salary type id, however many people have it. Type 2
  // gets a single column with the code c2.
  const configs = [...new Map(people.map(([id, category]) => [id, category]))].map(
    ([salaryTypeId, salaryCategory]) => ({
      salaryTypeId,
      salaryCategory,
      columns: [{ code: `c${salaryTypeId}`, name: salaryCategory, order: 0, raw }],
    }),
  )
  savePeriod(db, currentHistoryUnitKey(db), period, records, configs, 'integrated', false, {
    replaceSalaryTypeIds,
  })
}

/**
 * The empty replacement list makes the write purely additive, and the missing identity number
 * tests the exemption for school-hired staff.
 */
const closeSchoolHired = () =>
  save(march, [['local-temporary', '校聘工资', '校聘甲', '']], [], { schoolHireCloses: [marker] })
const names = () => table('SELECT name FROM history_salary_records ORDER BY id').flat()
const configIds = () =>
  table(
    `SELECT value ->> 'salaryTypeId' FROM history_salary_periods, json_each(field_configs_json)`,
  ).flat()

test('a write replaces the categories it brings and keeps the others', () => {
  save(march, [
    ['2', '002事业', '甲'],
    ['5', '事业退休', '乙'],
    ['file-其他工资', '其他工资', '丙', ''],
  ])
  // 甲 goes although type 2 isn't listed, because 002事业 and 事业 count as the same category. 乙 goes
  // because type 5 is listed, and 丙 stays.
  save(march, [['file-在职工资', '事业', '丁']], ['file-在职工资', '5'])
  assert.deepEqual(names(), ['丙', '丁'])
  assert.deepEqual(configIds(), ['file-其他工资', 'file-在职工资'])
  // 丙 has no identity number, so it counts as a row but not as a valid one, and the record list
  // leaves it out.
  const [{ rowCount, validRowCount, salaryCategories }] = listHistorySalaryPeriodsForUnit(db)
  assert.deepEqual([rowCount, validRowCount, salaryCategories], [2, 1, ['事业', '其他工资']])
  assert.equal(listHistorySalaryRecordsForPeriod(db, march).length, 1)

  // With a replacement list, a stored category that can't be matched clearly to the new one stops
  // the write. Without a list the whole month gives way, so the same record then goes in.
  assert.throws(() => save(march, [['x', '在职工资', '戊']], ['x']), {
    message: '2025年3月历史工资类别“事业”与本次“在职”无法确定替换范围，请补齐工资类别后重新导入。',
  })
  save(march, [['x', '在职工资', '戊']])
  assert.deepEqual(names(), ['戊'])
})

test('a close seals the month once, with a receipt that proves it', () => {
  // An unsealed imported month doesn't block a close; its 甲 is replaced by the three worksheet
  // rows.
  save(march, [['2', '002事业', '甲']])
  const { created, result } = saveAutomaticMonthCloseHistory(db, march)
  assert.deepEqual([created, result.rowCount, result.warnings], [true, 3, []])
  assert.deepEqual(configIds(), ['local-active', 'local-retired', 'local-other'])
  assert.ok(db.get(`SELECT 1 FROM app_settings WHERE key = 'local.month-close-receipt.2025-03'`))
  assert.ok(hasAutomaticMonthCloseReceipt(db, march))
  assert.ok(saveAutomaticMonthCloseHistory(db, march).alreadySealed)
  assert.throws(() => save(march, []), {
    message: '2025年3月 历史工资已封存，不能再写入；如需更正请在当月做补发/补扣。',
  })

  // One cent is enough to change the fingerprint of the worksheets, so a plain repeat of the close
  // fails. With the tables declared as advanced the comparison is skipped, and the sealed month is
  // accepted.
  db.run('UPDATE 在职工资 SET 岗位工资 = 岗位工资 + 0.01')
  assert.throws(() => saveAutomaticMonthCloseHistory(db, march), /三张工资表后来又被修改/)
  assert.ok(saveAutomaticMonthCloseHistory(db, march, true).alreadySealed)
  // This time the stored side changes, and the receipt no longer proves the month.
  db.run(`UPDATE history_salary_records SET values_json = json_set(values_json, '$.住房补贴', 1)`)
  assert.equal(hasAutomaticMonthCloseReceipt(db, march), false)

  // Taking the close back asks for a local snapshot, not for a matching receipt, so it still works
  // after the edit above. The second call finds no month and answers false.
  assert.ok(removeAutomaticMonthCloseHistory(db, march))
  assert.deepEqual(listHistorySalaryPeriodsForUnit(db), [])
  assert.deepEqual(table(`SELECT key FROM app_settings WHERE key LIKE '%receipt%'`), [])
  assert.equal(removeAutomaticMonthCloseHistory(db, march), false)
})

test('no month is sealed without its rows or without its receipt', () => {
  assert.throws(() => saveAutomaticMonthCloseHistory(db, december), /没有 2024年12月 的数据/)
  // Advanced tables without a sealed month mean that the rows to be sealed are no longer there.
  assert.throws(() => saveAutomaticMonthCloseHistory(db, march, true), /已经推进到下月/)
  // Makes the receipt fail after the month's rows have been written. The empty period list
  // afterwards shows that both are rolled back together.
  db.exec(`
    CREATE TEMP TRIGGER full_disk BEFORE INSERT ON app_settings
    BEGIN SELECT RAISE(ABORT, 'disk is full'); END`)
  assert.throws(() => saveAutomaticMonthCloseHistory(db, march), /disk is full/)
  db.exec('DROP TRIGGER full_disk')
  assert.deepEqual(listHistorySalaryPeriodsForUnit(db), [])

  // A row without an identity number is sealed with the rest and brings a warning, not an error.
  db.run(`UPDATE 退休工资 SET 证件号码 = ''`)
  assert.deepEqual(saveAutomaticMonthCloseHistory(db, march).result.warnings, [
    '退休工资 有 1 行缺少姓名或证件号码，已一并快照但不计入有效行',
  ])
})

test('the rows of a school-hired close outlast every other writer', () => {
  closeSchoolHired()
  // An import can't replace the school-hired category, even when it lists its own type id.
  assert.throws(() => save(march, [['9', '校聘工资', '甲']], ['9']), /独立校聘月结档案不能/)
  saveAutomaticMonthCloseHistory(db, march)
  // Three rows come from the worksheets and one from the school-hired close, which the sealing has
  // left in place.
  assert.equal(names().length, 4)
  assert.ok(hasAutomaticMonthCloseReceipt(db, march))

  const batchId = insertOperationBatch(db, { kind: 'monthly-payroll.cancel-month-close' })
  // Just the three worksheet rows are removed and logged. The month stays, as an unsealed
  // integrated one, for the sake of 校聘甲, who counts as valid without an identity number.
  removeAutomaticMonthCloseHistory(db, march, batchId)
  assert.deepEqual([names(), configIds()], [['校聘甲'], ['local-temporary']])
  assert.deepEqual(table('SELECT action, COUNT(*) FROM record_change_logs'), [
    ['cancel-archive', 3],
  ])
  const [{ sealed, snapshotSource, schoolHireClosed, validRowCount }] =
    listHistorySalaryPeriodsForUnit(db)
  assert.deepEqual(
    [sealed, snapshotSource, schoolHireClosed, validRowCount],
    [false, 'integrated', true, 1],
  )

  // Strips the run of letters from the marker's sourceHash. A damaged marker must raise an error,
  // since reading it as absent would make the month look like one without a school-hired close.
  db.run(
    `UPDATE history_salary_periods SET field_configs_json = REPLACE(field_configs_json, 'aa', '')`,
  )
  assert.throws(() => listHistorySalaryPeriodsForUnit(db), /校聘独立月结历史留痕损坏/)
})

test('pages run through the months, newest first', () => {
  // Names run down from 39 to 10, so rows returned in the order of insertion would fail the checks
  // on the first and last name.
  const people = (sign: string) =>
    Array.from({ length: 30 }, (_, index): Person => ['2', '002事业', `${sign}${39 - index}`])
  save(december, people('乙'))
  save(march, [...people('甲'), ['5', '事业退休', '丙', '99X']])
  const ask = (query: object) => {
    const { total, page, pageSize, records } = queryHistorySalaryRecordPage(db, query)
    return [total, page, pageSize, records.length, records[0]?.name, records.at(-1)?.name]
  }
  // A page that isn't a number becomes page 1, with 100 rows to a page. The total of 61 is 31 rows
  // for March and 30 for December.
  assert.deepEqual(ask({ page: 'x' }), [61, 1, 100, 61, '甲10', '乙39'])
  // A page size of 10 is raised to 20. Page 2 thus holds rows 21 to 40: ten from 甲30 to 甲39, then
  // 丙, then nine from 乙10 to 乙18.
  assert.deepEqual(ask({ page: 2, pageSize: 10 }), [61, 2, 20, 20, '甲30', '乙18'])
  assert.deepEqual(ask({ page: 3, pageSize: 20 }), [61, 3, 20, 20, '乙19', '乙38'])
  // The page size is cut to 500 at the upper end.
  assert.deepEqual(ask({ ...december, pageSize: 1000 }), [30, 1, 500, 30, '乙10', '乙39'])
  // The keyword is trimmed and matched without regard to case, here against the identity number
  // 99X. A percent sign is searched for as a plain character, not as a wildcard.
  assert.deepEqual(ask({ keyword: ' 9x ' }), [1, 1, 100, 1, '丙', '丙'])
  assert.equal(ask({ keyword: '%' })[0], 0)

  // The columns follow the category filter. Raw values are left empty in a page and have to be
  // fetched by record id.
  const { records, fieldColumns } = queryHistorySalaryRecordPage(db, { salaryCategory: '事业退休' })
  assert.deepEqual([fieldColumns.map(({ code }) => code), records[0].rawValues], [['c5'], {}])
  assert.deepEqual(getHistorySalaryRecordRaw(db, records[0].id), { name: '丙' })
})

test('clearing takes every month and keeps them in the operation log', async () => {
  closeSchoolHired()
  save(december, [['2', '002事业', '甲']])
  // March is neither sealed nor local, but it counts as the one protected month because of its
  // school-hired marker. The log then holds four rows, two periods and two records.
  assert.deepEqual(await clearAllHistorySalaryArchive(), {
    deletedPeriods: 2,
    deletedRows: 2,
    deletedSealedLocalPeriods: 1,
  })
  assert.deepEqual([names(), table('SELECT COUNT(*) FROM record_change_logs')], [[], [[4]]])
})

/**
 * Writes the files to the business folder and queues their paths as the answer to the next file
 * dialog, so the import runs through its usual entrance.
 */
function importFiles(files: Record<string, Buffer | string>) {
  const paths = Object.entries(files).map(([name, bytes]) => {
    writeFileSync(join(business.root, name), bytes)
    return join(business.root, name)
  })
  business.shell.queueDialogs([paths])
  return importHistorySalaryExportFiles()
}

test('exports fill a month in; a damaged one and a row without month are told of', async () => {
  const school = inventSchool(5, december)
  // A row without a month can't be filed, so it has to turn up in invalidRows and in a warning
  // while the rows around it are stored.
  school.rows.在职工资[2].月份 = ''
  const result = await importFiles({
    '在职.xlsx': salaryExportBytes(school, '在职工资'),
    '坏.xlsx': 'PK\u0003\u0004',
    '退休.xlsx': salaryExportBytes(school, '退休工资'),
  })
  assert.deepEqual(result, {
    availablePeriods: 1,
    existingPeriods: 0,
    syncedPeriods: [december],
    syncedRows: 3,
    invalidRows: 1,
    warnings: [
      `${join(business.root, '坏.xlsx')}：未识别为在职工资、退休工资或其他工资，已跳过`,
      '有 1 行缺少有效的业务年度或月份，没有导入。请在文件中补齐后重新导入',
    ],
  })
  assert.deepEqual(configIds(), ['file-在职工资', 'file-退休工资'])
  const stored = listHistorySalaryRecordsForPeriod(db, december).find(
    ({ name }) => name === school.people[0].name,
  )
  assert.deepEqual([stored?.batchId, Number(stored?.values.应发工资)], ['001', 5710])
})

test('an import says so when the survivors take the place of the retired', async () => {
  const school = inventSchool(3, december)
  const [retired, survivors] = ['退休工资', '其他工资'].map((name) =>
    salaryExportBytes(school, name),
  )
  await importFiles({ '退休.xlsx': retired })
  // The survivors come under the same category as the retired, so importing them alone displaces
  // the earlier record. Chosen together, both files go into one write and both records stay.
  const { warnings } = await importFiles({ '遗属.xlsx': survivors })
  assert.match(warnings.join(), /^2024年12月“事业退休”原有的 1 条记录是另一批人员/)
  const together = await importFiles({ '退休.xlsx': retired, '遗属.xlsx': survivors })
  assert.deepEqual(
    [together.warnings, listHistorySalaryRecordsForPeriod(db, december).length],
    [[], 2],
  )
})

test('an import names the batch that a category loses', async () => {
  const fileOfBatch = (code: string) => {
    const school = inventSchool(3, december)
    for (const row of school.rows.在职工资) row.工资批次编码 = code
    return salaryExportBytes(school, '在职工资')
  }
  // The three spellings stand for the same batch, so importing them in turn loses nothing. Code
  // 002 is another batch and pushes out 001.
  for (const code of ['001', '1', ''])
    assert.deepEqual((await importFiles({ '在职.xlsx': fileOfBatch(code) })).warnings, [])
  const { warnings } = await importFiles({ '在职.xlsx': fileOfBatch('002') })
  assert.equal(warnings.length, 1)
  assert.match(warnings[0], /^2024年12月“.+”原有的工资批次 001（1 条记录）不在所选文件中，已被/)
})

test('an import with one sealed month writes nothing', async () => {
  saveAutomaticMonthCloseHistory(db, march)
  // The first file belongs to a writable month. It must not be stored either, so the single period
  // left is the sealed March.
  const files = {
    'a.xlsx': salaryExportBytes(inventSchool(3, december), '在职工资'),
    'b.xlsx': salaryExportBytes(inventSchool(3, march), '在职工资'),
  }
  await assert.rejects(importFiles(files), /2025年3月 历史工资已封存/)
  assert.equal(listHistorySalaryPeriodsForUnit(db).length, 1)
  // No dialog answer is queued here, which stands for a user who picks nothing.
  await assert.rejects(importHistorySalaryExportFiles(), { message: '未选择历史工资文件' })
})
