/*
 * Drops workbooks into the watched import folder of a real core and kills that core in the middle
 * of the work. After a restart each workbook must have been imported completely and once. The
 * outcome is read from the database and from where the files end up.
 */
import assert from 'node:assert/strict'
import { appendFileSync, existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import type { ImportWatcherStatus } from '../src/shared/import-folder/import-watcher.ts'
import { startTestCore } from './support/core.ts'
import { eventually } from './support/waiting.ts'
import { workbookBytes } from './support/workbooks.ts'

const resume = (name: string) =>
  workbookBytes({
    Sheet1: [
      ['姓名', '身份证号码', '开始时间', '职级'],
      [name, null, '201203', '十二级'],
    ],
  })

test('dropped workbooks come in once, whatever happens meanwhile', async () => {
  await using core = await startTestCore({ now: '2025-03-20T09:00:00' })
  await core.login()
  const folder = core.instance.importFolder
  const moved = (name: string) => existsSync(join(folder, '已导入', name))

  // None of these may be imported: a lock file, a text file and a workbook in a subfolder. They
  // must still be there at the end.
  for (const name of ['~$慢.xlsx', '说明.txt']) writeFileSync(join(folder, name), '甲')
  mkdirSync(join(folder, '旧文件'))
  writeFileSync(join(folder, '旧文件', '旧.xlsx'), resume('旧'))

  // It grows for much longer than a file needs to count as settled, in steps that a crowded
  // machine does not stretch that far.
  const slow = resume('慢')
  // Twenty pieces, 200 ms apart, keep the file growing for about four seconds.
  const pieceSize = Math.ceil(slow.length / 20)
  for (let start = 0; start < slow.length; start += pieceSize) {
    appendFileSync(join(folder, '慢.xlsx'), slow.subarray(start, start + pieceSize))
    await wait(200)
  }
  for (const name of ['甲', '乙']) writeFileSync(join(folder, `${name}.xlsx`), resume(name))
  await eventually(() => moved('慢.xlsx'))

  // The second file is on its way when the power fails.
  const arrived = () => core.sql(`SELECT 1 FROM 职级简历 WHERE 姓名 IN ('甲', '乙')`)
  // One arrived record is enough: the kill should hit before both files are finished.
  await eventually(async () => (await arrived()).length)
  await core.kill()
  await core.restart()
  await eventually(() => moved('甲.xlsx') && moved('乙.xlsx'))
  // The name is taken in 已导入 but the content is new, so it is imported and filed as 乙_v2.xlsx.
  writeFileSync(join(folder, '乙.xlsx'), resume('丙'))
  await eventually(() => moved('乙_v2.xlsx'))

  const imported = await core.sql('SELECT 姓名 FROM 职级简历')
  assert.deepEqual(imported.map(({ 姓名 }) => 姓名).sort(), ['慢', '甲', '乙', '丙'].sort())
  assert.deepEqual(
    readdirSync(folder).sort(),
    ['~$慢.xlsx', '下载待识别', '导入失败', '已导入', '待确认', '旧文件', '说明.txt'].sort(),
  )
  await core.login()
  const status: ImportWatcherStatus = await core.request('import-watcher:get-status')
  assert.deepEqual([status.running, status.logs.length], [true, 4])
})

test('a staff register cut off before its child rows is completed at the next start', async () => {
  await using core = await startTestCore({ now: '2025-03-20T09:00:00' })
  const file = join(core.instance.importFolder, '名册.xlsx')
  // Keys are column positions. Column 26 names two classes, which become two child rows.
  const cells = { 0: 1, 2: '李四', 4: '110101199502280033', 26: '一（1）班；一（2）班' }
  const person = Object.assign(Array(36).fill(null), cells)
  writeFileSync(
    file,
    workbookBytes({ Sheet1: [['名册'], ['在编教职工名册'], [], [], [], [], [], person] }),
  )
  const count = async (table: string) => (await core.sql(`SELECT id FROM ${table}`)).length

  // Polls every 5 ms to kill the core soon after the staff row appears, if possible before its
  // child rows.
  await eventually(() => count('在编教职工基本信息'), { everyMs: 5 })
  await core.kill()
  await core.restart()
  await eventually(() => !existsSync(file))
  // One person, not two, shows that the repeated import completes the first instead of doubling
  // it.
  assert.deepEqual([await count('在编教职工基本信息'), await count('教职工任教信息')], [1, 2])
})
