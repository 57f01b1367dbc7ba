/**
 * Opens 100,000 records of 45 fields at once in the real window, scrolls and jumps through them.
 * The window must never stand still.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { startTestApp } from '../../tests/support/app.ts'
import { longestStandstill, report } from '../measure.ts'

const ROWS = 100_000
const LONGEST_STANDSTILL_MS = 500

const app = await startTestApp()
const { page } = app
await app.login()
// The rows go in by SQL behind the page's back, so the reload below is what makes it read them.
await insertSalaryRows()
await page.setViewportSize({ width: 1280, height: 820 })
await page.reload()
await page.getByRole('button', { name: '工资数据', exact: true }).click()
await page.getByText(`共 ${ROWS} 行，1-100`).waitFor()

await measure('open all', async () => {
  await page.locator('.paging .el-select').click()
  await page.getByRole('option', { name: '全部' }).click()
  await page.getByText(`1-${ROWS}`).waitFor()
})
// A hundred wheel steps of 120 pixels come to 12,000 pixels; sideways, steps of 60 come to 6,000.
await measure('scroll down, 300 rows', () => scroll(0, 120))
await measure('scroll sideways, all columns', () => scroll(60, 0))
// The newest records come first, so the first one inserted, 教师1, stands at the very end. The name
// must match exactly, or 教师10 and many others would match as well.
await measure('jump to the last record', async () => {
  await page.locator('.scroller').evaluate((table) => table.scrollTo(0, table.scrollHeight))
  await page.getByRole('cell', { name: '教师1', exact: true }).waitFor()
})
await app.stop()

/**
 * Wheel events go to whatever lies under the pointer, so the mouse is moved over the table first.
 * The pauses of 16 ms, about one frame at 60 Hz, spread the steps over at least 1.6 seconds.
 */
async function scroll(x: number, y: number) {
  await page.mouse.move(700, 400)
  for (let step = 0; step < 100; step++) {
    await page.mouse.wheel(x, y)
    await pause(16)
  }
}

async function measure(what: string, work: () => Promise<unknown>) {
  report(
    `${what}: longest standstill in ms`,
    await longestStandstill(page, work),
    LONGEST_STANDSTILL_MS,
  )
}

async function insertSalaryRows() {
  const columns = await app.sql(`
    SELECT name, type
    FROM pragma_table_info('在职工资')
    WHERE name <> 'id' AND name <> 'sync_uid' AND name NOT LIKE 'md_%'`)
  // Returns an SQL expression in n, not a value, so that SQLite itself works out every row and no
  // row has to pass through this process.
  const valueSql = ({ name, type }: { name: string; type: string }) => {
    // With a unit's name the login would carry all these people into 人事信息 meanwhile.
    if (name === '单位名称') return 'NULL'
    if (name === '姓名') return `'教师' || n`
    if (name === '证件号码') return `'1101011990' || (10000000 + n)`
    // Dividing by 100.0 keeps the decimals: n = 1 gives 0.37, where a whole divisor would give 0.
    return type === 'REAL' ? '(n * 37 % 900000) / 100.0' : `'文字' || n % 977`
  }
  // The recursive query counts from 1 to the bound row number. Column names and expressions come
  // from the same list, so each value meets its own column.
  await app.sql(
    `
    INSERT INTO 在职工资 (${columns.map(({ name }) => `"${name}"`).join(', ')})
    WITH RECURSIVE number(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM number WHERE n < ?)
    SELECT ${columns.map(valueSql).join(', ')} FROM number`,
    ROWS,
  )
}
