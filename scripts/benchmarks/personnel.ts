/** A first staff register of 2,000 people: its way into 人事信息, the audit and the dialog. */

import { insertRow, type Row, transact } from '../../src/main/app/database/index.ts'
import { runConsistencyAudit } from '../../src/main/personnel/audit.ts'
import {
  applyTeacherDetailMasterSync,
  previewTeacherDetailMasterSync,
} from '../../src/main/personnel/master-sync.ts'
import { flattenHrSyncDiffs } from '../../src/shared/personnel/hr-sync.ts'
import { startTestApp } from '../../tests/support/app.ts'
import { openBusiness } from '../../tests/support/business.ts'
import { inventSchool, type School, storeSchool } from '../../tests/support/school.ts'
import { median, ratioOf, report } from '../measure.ts'

const REGISTER = '在编教职工基本信息'
/**
 * Filler fields of the register. Name and identity number are added apart, since they have to be
 * those of the invented person.
 */
const OTHER_FIELDS = [
  '籍贯',
  '入党时间',
  '本县入编时间',
  '职称学科',
  '职称获得时间',
  '岗位职务',
  '任命单位',
  '批复文号',
  '在现单位任现职时间',
  '现住址',
  '联系电话',
  '政治面貌',
  '民族',
  '性别',
  '职称',
  '单位名称',
]

await using business = await openBusiness()
const { db } = business
const school = withRegister(2000)
await transact(() => storeSchool(db, school))

const readAll = (...tables: string[]) => tables.map((table) => db.all(`SELECT * FROM ${table}`))
/**
 * The audit is measured first, while 人事信息 is still as storeSchool left it; the rounds of the sync
 * below empty and refill that table.
 */
const audit = await ratioOf(
  () => runConsistencyAudit(db),
  () => readAll('人事信息', '在职工资', '退休工资', '其他工资', REGISTER),
)
report('audit ÷ reading its tables', audit, 5)

const sync = await ratioOf(
  () =>
    transact(() => {
      // Each round has to begin as a first register does, with nobody in 人事信息. Without the
      // deletion a second round would find the people already there and have next to nothing to
      // apply.
      db.run('DELETE FROM 人事信息')
      // The preview runs after the deletion and in the same transaction, so it sees the empty
      // table, and all of its differences are applied.
      applyTeacherDetailMasterSync(db, flattenHrSyncDiffs(previewTeacherDetailMasterSync(db).diffs))
    }),
  () =>
    transact(() => {
      db.run('DELETE FROM 人事信息')
      // Once for the preview, once for the apply.
      readAll(REGISTER, REGISTER)
      // The bare side inserts one row a person straight from the register, without comparing
      // anything.
      for (const row of school.rows[REGISTER]) insertRow(db, '人事信息', row)
    }),
)
report('preview and apply ÷ reading and inserting', sync, 5)

await using app = await startTestApp()
await app.login()
// A hundred times as many rows may take at most five times as long.
report('dialog of 40,000 rows ÷ of 400', (await dialogMs(2000)) / (await dialogMs(20)), 5)

/** From the arrival of the differences to the answer to 全不选. */
async function dialogMs(size: number) {
  const { page } = app
  const { rows, ...rest } = withRegister(size)
  // With both tables empty the register meets no existing person, which gives the dialog as many
  // differences as possible.
  await app.storeSchool({ ...rest, rows: { ...rows, 人事信息: [], 在职工资: [] } })
  // A locator looks ever more seldom, and once in half a second at last.
  const untilShown = (text: string) =>
    page.waitForFunction((text) => document.body.textContent.includes(text), text)
  const times: number[] = []
  for (let round = 0; round < 5; round++) {
    // A reload starts the page's clock and its list of loads afresh, so entries of earlier rounds
    // cannot slip into the figure.
    await page.reload()
    await untilShown('全不选')
    // The bare event skips the checks that a real click makes first, which would be counted as
    // time of the dialog.
    await page.getByRole('button', { name: '全不选' }).dispatchEvent('click')
    await untilShown('更新已选 0 项')
    // The latest end of a request marks the arrival. Only addresses ending in /request count, so
    // scripts and styles that load later do not shift it.
    times.push(
      await page.evaluate(() => {
        const loads = performance.getEntriesByType('resource') as PerformanceResourceTiming[]
        return (
          performance.now() -
          Math.max(
            ...loads
              .filter(({ name }) => name.endsWith('/request'))
              .map(({ responseEnd }) => responseEnd),
          )
        )
      }),
    )
  }
  return median(times)
}

/**
 * The register is added to the invented school itself, with one row a person. Each filler is 某 and
 * the field's name, so 籍贯 becomes 某籍贯 for everybody.
 */
function withRegister(size: number): School {
  const invented = inventSchool(size)
  invented.rows[REGISTER] = invented.people.map(
    ({ name, idCard }): Row => ({
      ...Object.fromEntries(OTHER_FIELDS.map((field) => [field, `某${field}`])),
      姓名: name,
      身份证号码: idCard,
    }),
  )
  return invented
}
