/*
 * Drives the history and performance pages of a running app against an invented portal. The tests
 * share one app and its database and build on each other in order: the import stores December, the
 * synchronisation adds February, and the last test clears both. Its counts therefore hold only
 * after the first two have run.
 */
import assert from 'node:assert/strict'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { startTestApp } from '../../../../tests/support/app.ts'
import { controlsOf, holdRequests, nextAnswer } from '../../../../tests/support/controls.ts'
import { salaryExportBytes } from '../../../../tests/support/history.ts'
import {
  inventHistoryPortal,
  startHistoryPortal,
} from '../../../../tests/support/history-portal.ts'
import { SAMPLE_DAY } from '../../../../tests/support/month.ts'
import { inventSchool } from '../../../../tests/support/school.ts'

// The performance page begins at February and December of last year.
const year = 2024
/**
 * The portal is invented for February alone, while December comes from files, so each message can
 * be traced to one source. The portal starts first because the app is given its host.
 */
const server = await startHistoryPortal(inventHistoryPortal([inventSchool(2, { year, month: 2 })]))
const app = await startTestApp({ now: SAMPLE_DAY, env: { PAYROLL_PORTAL_HOST: server.host } })
after(async () => {
  await app.stop()
  server.stop()
})
await app.login()
await app.storeSchool()
// Loaded again after the school is stored, so that the page starts from the stored data.
await app.page.reload()

const { button, see } = controlsOf(() => app.page, { exact: true })
const press = (name: string) => button(name).first().click()

test('an import moves the filter to its month, and names every file it left out', async () => {
  const school = inventSchool(4, { year, month: 12 })
  const files = ['在职工资', '退休工资'].map((table) => ({
    table,
    path: join(app.root, `${table}.xlsx`),
  }))
  for (const { table, path } of files) await writeFile(path, salaryExportBytes(school, table))
  const damaged = ['坏一.xlsx', '坏二.xlsx'].map((name) => join(app.root, name))
  // These four bytes open a zip archive, as in an .xlsx file, but no workbook follows them, so the
  // files must be skipped and named.
  for (const path of damaged) await writeFile(path, 'PK\u0003\u0004')
  // The paths are queued before the button is pressed, since the import takes its files from the
  // dialog.
  await app.queueDialogs([...files.map(({ path }) => path), ...damaged])
  await press('工资业务')
  await press('历史工资信息表')
  await see('没有符合条件的历史工资记录')
  await press('从文件导入历史工资')
  // The messages are awaited side by side, so that waiting for one cannot miss another that has
  // gone again.
  await Promise.all([
    see('已从文件导入 1 个月、3 条历史工资'),
    ...damaged.map((path) => see(`${path}：未识别为在职工资、退休工资或其他工资，已跳过`)),
  ])
  await see(`${year}年12月工资记录`)
  await see('共 3 条')
})

test('a synchronised category is shown as in the portal, with its raw fields', async () => {
  // The progress text stands only while the request is pending, so the request is held until the
  // text has been seen.
  const release = await holdRequests(app.page, 'sync-missing')
  await press('同步缺少月份')
  await see('正在从一体化逐月读取，请稍候…')
  await release()
  await see(`新增 ${year}年2月，完整保存 2 条原始明细`)
  await press('重置')
  await press(`查看最新月份（${year}年12月）`)
  await app.page.getByPlaceholder('全部月份').fill(`${year}年02月`)
  await app.page.keyboard.press('Enter')
  await app.page.getByRole('combobox', { name: '工资类别' }).click()
  await app.page.getByRole('option', { name: '002事业' }).click()
  await see('5,710.00')
  await see('440101 澄阜县实验小学')
  await press('全部字段')
  await see('salbatch_id')
  await app.page.keyboard.press('Escape')
})

test('performance pay is written and opened', async () => {
  await press('绩效工资')
  await press('生成绩效工资')
  await see('输出 2 行，匹配 1 人，晋级/小档 0 人。')
  // Listening starts before the click, or a quick answer could be missed.
  const answered = nextAnswer(app.page, 'open-path')
  await press('打开结果')
  await answered
  assert.match(app.opened[0], /绩效工资_.*\.xlsx$/)
})

test('clearing warns of the sealed months', async () => {
  // Both values are set because a sealed month counts in the warning only if its snapshot is
  // local. December stays as it is, so one of the two months is named, with 3 and 2 rows making 5.
  await app.sql(
    `UPDATE history_salary_periods SET sealed = 1, snapshot_source = 'local' WHERE month = 2`,
  )
  await press('历史工资信息表')
  await see(`查看最新月份（${year}年12月）`)
  await press('清空历史工资')
  await see(
    '将清空全部历史工资数据（2 个月、5 条明细）。其中 1 个月是本地月结封存的工资档案，删除后无法从一体化同步回来。清空结果会通过统一同步传到另一端。',
  )
  await press('确认全部清空')
  await see('已清空 2 个月、5 条历史工资明细（含 1 个本地月结封存月份，已留操作日志快照）')
})
