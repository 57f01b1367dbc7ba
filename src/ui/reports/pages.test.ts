/*
 * Drives the report pages in a running app, against an invented school and a fixed day. Both tests
 * share one app and page, set up once, and run in the order written. The first therefore closes
 * its list with Escape before the second moves on to the pivot page.
 */
import { after, before, test } from 'node:test'
import { startTestApp, type TestApp } from '../../../tests/support/app.ts'
import { controlsOf } from '../../../tests/support/controls.ts'
import { SAMPLE_DAY } from '../../../tests/support/month.ts'
import { inventSchool } from '../../../tests/support/school.ts'

let app: TestApp

before(async () => {
  app = await startTestApp({ now: SAMPLE_DAY })
  await app.login()
  await app.storeSchool(inventSchool(5))
  // The school is stored behind the open page's back, so the page is loaded anew to read it.
  await app.page.reload()
  await button('统计分析').click()
})
after(() => app?.stop())

/**
 * The page is passed as a function because `app` is still unset when this line runs.
 */
const { button, see } = controlsOf(() => app.page, { exact: true })

async function addLine(zone: string, field: string) {
  const section = app.page.getByRole('region', { name: zone })
  await section.getByRole('button', { name: '添加' }).click()
  await section.getByRole('combobox', { name: '字段' }).fill(field)
  await app.page.getByRole('option', { name: field, exact: true }).last().click()
}

test('a click on a count lists its people', async () => {
  await app.page
    .getByRole('row', { name: /^专业技术人员/ })
    .getByRole('button')
    .first()
    .click()
  await see('职级识别为专业技术人员 / 合计')
  await see('3 人')
  await see('王文华')
  await app.page.keyboard.press('Escape')
})

test('a pivot table is built, saved, opened again and deleted', async () => {
  await button('自定义透视').click()
  await addLine('行维度', '人员状态')
  await addLine('值字段', '工龄')
  await button('保存').click()
  await see('已保存')
  // Empties the editor, so the rows seen below come from the stored table and not from what was
  // just typed.
  await button('新建').click()
  await button('新透视表 人事信息').click()
  await see('共 2 行')
  await see('43')
  await button('删除新透视表').click()
  await button('删除').click()
  await see('尚未保存任何透视表')
  await see('点上方"运行"出结果')
})
