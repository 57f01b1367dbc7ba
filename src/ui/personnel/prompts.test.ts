import assert from 'node:assert/strict'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { test } from 'node:test'
import { startTestApp } from '../../../tests/support/app.ts'
import { controlsOf } from '../../../tests/support/controls.ts'
import { SAMPLE_DAY } from '../../../tests/support/month.ts'
import { inventSchool } from '../../../tests/support/school.ts'
import { workbookBytes } from '../../../tests/support/workbooks.ts'

test('an empty 人事信息 is filled at login, and a later import asks first', async () => {
  await using app = await startTestApp({ now: SAMPLE_DAY })
  const { page } = app
  const { see } = controlsOf(() => page)
  await app.login()
  const { people } = await app.storeSchool(inventSchool(4))
  await app.sql('DELETE FROM 人事信息')
  await page.reload()
  await see('已更新人事信息：新增 2 人，更新 0 人')

  const rows = [
    [
      '序号',
      '单位',
      '姓名',
      '身份证号',
      '工作时间',
      '工龄',
      '乡镇工作年限',
      '原标准',
      '新标准',
      '执行时间',
    ],
    [1, '澄阜县实验小学', people[0].name, people[0].idCard, '2013.08', 12, 10, 400, 450, '2025.01'],
  ]
  await writeFile(
    join(app.instance.importFolder, '乡镇补贴.xlsx'),
    workbookBytes({ 乡镇补贴: rows }),
  )
  await see('乡镇补贴：更新 1 人，共 3 项差异，已选 3 项')
  await page.getByRole('button', { name: '全不选' }).click()
  await page.getByRole('row').filter({ hasText: '参加工作时间' }).locator('label').click()
  await page.getByRole('button', { name: '更新已选 1 项' }).click()
  await see('已更新人事信息：1 人')
  const [person] = await app.sql('SELECT 参加工作时间, 工龄 FROM 人事信息 ORDER BY id')
  assert.deepEqual({ ...person }, { 参加工作时间: '2013.08', 工龄: null })
})
