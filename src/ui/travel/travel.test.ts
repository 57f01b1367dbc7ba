import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { startTestApp } from '../../../tests/support/app.ts'
import { controlsOf } from '../../../tests/support/controls.ts'
import { readPdfPages } from '../../../tests/support/printers.ts'
import { closeToasts, toastsOf } from '../../../tests/support/toasts.ts'
import {
  sampleRegistration,
  sampleTripLine,
  startTravelService,
} from '../../../tests/support/travel-service.ts'
import { eventually } from '../../../tests/support/waiting.ts'

const service = await startTravelService()
// A second registration whose hotel fee of ten million is too large for the amount boxes of the
// school's form. The printing test uses it to provoke a failure.
service.applications.push(
  sampleRegistration(2, { applicant_name: '赵六' }, [sampleTripLine({ hotel_fee: 1e7 })]),
)
/**
 * The clock is fixed because the batch test expects the number 20240320001, which begins with this
 * day.
 */
const app = await startTestApp({ env: service.env, now: '2024-03-20T09:00:00' })
after(() => app.stop())
await app.login()
await app.storeSchool()
const { page } = app

const { press, see } = controlsOf(() => page)
const tick = (number: string) =>
  page.getByRole('row').filter({ hasText: number }).getByRole('checkbox').click()

/**
 * Reloading drops what the page held, such as ticks and open dialogs, and proves that saved
 * settings come back from storage. Seeing the number means that the list has arrived.
 */
async function openPanel() {
  await page.reload()
  await press('报账业务')
  await press('差旅报账')
  await see('CL20240001')
}

/**
 * Counts the print jobs beforehand, so the pages of earlier prints are left out. The toast must be
 * awaited first, as it appears after the last job was sent.
 */
async function printedPages(button: string, toast: string) {
  const before = app.printed.length
  await press(button)
  await see(toast)
  return (await Promise.all(app.printed.slice(before).map(({ pdf }) => readPdfPages(pdf)))).flat()
}

test('each form is one page of its paper, with only its values unless overprint is off', async () => {
  await openPanel()
  await press('打印设置')
  // These two kinds are off at first, so the clicks enable them and 全部打印 covers four forms.
  for (const form of ['学校报销单', '财务支出审核监督表'])
    await page.locator('.el-checkbox', { hasText: form }).click()
  // Changes the overprint switch for 登记单 alone. That is why its page below contains the form's own
  // title, while the 报销单 page must lack printed words such as 合计.
  await page.locator('tr', { hasText: '登记单' }).locator('.el-switch').first().click()
  await press('保存并关闭')
  await see('打印设置已保存')
  await openPanel()
  await tick('CL20240001')
  const pages = await printedPages(
    '全部打印',
    '已发送到打印机 报表打印机：登记单、报销单、学校报销单、财务支出审核监督表',
  )
  // Rounded to whole millimetres, since page sizes in a PDF are not exact millimetre values.
  const sizes = pages.map(({ widthMm, heightMm }) => [widthMm, heightMm].map(Math.round).join('×'))
  assert.deepEqual(sizes, ['230×140', '230×140', '225×135', '225×135'])
  assert.match(pages[0].text, /出差登记单.*澄阜至岳麓/)
  assert.match(pages[1].text, /肆佰叁拾伍元伍角/)
  assert.doesNotMatch(pages[1].text, /合计|差旅费/)
  // The amount 435.50 stands digit by digit in boxes, so the page's text has no decimal point.
  assert.match(pages[2].text, /¥43550/)
  assert.match(pages[3].text, /肆佰叁拾伍元伍角/)

  await page.getByRole('button', { name: '查看填报' }).first().click()
  const details = page.getByRole('dialog', { name: '差旅填报情况' })
  await details.getByText('CL2024000').waitFor()
  await page.keyboard.press('Escape')
  await details.waitFor({ state: 'hidden' })

  // The first registration is still ticked, so both are in the request; the oversized amount of
  // the second stops it while the forms are being built, before anything is printed.
  await tick('CL20240002')
  assert.deepEqual(
    await printedPages('打印学校报销单', '准备打印失败：金额超出学校报销单金额格范围'),
    [],
  )
})

test('a correction is previewed, saved and taken back; a void ends a registration', async () => {
  await openPanel()
  await press('修改')
  await page.getByRole('spinbutton', { name: '住宿费' }).fill('250')
  // The total rises by 50, from 435.50 to 485.50, so the fee of 250 replaces one of 200.
  await see('共 2 天，合计 ¥485.50 （修改前 ¥435.50）')
  await press('保存到本机')
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
  await see('本地已改')
  await press('修改')
  // Taking the correction back also restores the ¥435.50 that the batch test finds on its sheet.
  await press('恢复填报原件')
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
  await see('¥435.50')

  // The first 作废 button belongs to the second registration, so CL20240001 stays usable for the
  // batch.
  await page.getByRole('button', { name: '作废' }).first().click()
  await page.getByRole('dialog').getByRole('button', { name: '作废' }).click()
  await see('已作废登记 CL20240002')
})

test('without the service a batch is made, and its revert shows in the kept panel', async () => {
  // With the service unreadable, the registrations have to come from the local copy.
  service.trouble = 'no JSON'
  await openPanel()
  await see('服务器暂时连不上')
  await tick('CL20240001')
  await press('执行报账')
  await press('生成报账表')
  await page.getByPlaceholder('如：中国农业银行澄阜支行').fill('澄阜支行')
  // Another payee now owns this account, so saving it for 张三 must fail on the unique account
  // number.
  await app.sql(`INSERT INTO bank_account (payee_name, payee_account) VALUES ('赵六', '6228002')`)
  await page.getByPlaceholder('收款账号').fill('6228002')
  await press('保存并继续')
  await see('张三：账号 6228002 已被「银行账号」表里的另一条记录占用，请核对账号')
  // The blanks around the number check that it is trimmed: the option below is 6228001 without
  // them.
  await page.getByPlaceholder('收款账号').fill(' 6228001 ')
  // A sync has just brought another account of his.
  await app.sql(`
    INSERT INTO bank_account (payee_name, payee_bank, payee_account)
    VALUES ('张三', '澄阜支行', '6228003')`)
  await press('保存并继续')
  // He now has two accounts, the one just saved and the one inserted above, so the user has to
  // choose.
  await page.getByText('请选择收款账号').click()
  await page.getByRole('option', { name: '6228001' }).click()
  await press('保存并继续')
  await see('第 1 / 1 页')
  const [sheet] = await printedPages('打印报账明细', '已发送到打印机')
  assert.match(sheet.text, /3月份报账明细表批次:20240320001.*张三差旅费¥435.50澄阜支行6228001合计/)
  await press('确认报账并入批次')
  await see('批次 20240320001 已确认并进入已报账批次')

  await press('已报发票')
  await page.getByRole('button', { name: '20240320001' }).click()
  await press('撤销该批')
  await page.getByRole('dialog').getByRole('textbox').fill('ok')
  await press('确认撤销')
  await see('已撤销 1 条报账记录')
  // Goes back without a reload, so the registration's return shows that the kept panel has
  // followed the revert.
  await press('差旅报账')
  await see('CL20240001')
})

test('settings are saved without a word about the service, whose failure waits on the page', async () => {
  service.trouble = 'no JSON'
  // Without the local copy and edits nothing can stand in for the service, and loading fails
  // outright.
  for (const table of ['travel_application_edit', 'travel_application_cache'])
    await app.sql(`DELETE FROM ${table}`)
  await page.reload()
  await press('报账业务')
  await press('差旅报账')
  // Opening the panel is the user's own request, so the failure comes as a toast. It is closed
  // here so that the count at the end covers just what saving the settings causes.
  await toastsOf(page, /^加载差旅数据失败：/).waitFor({ state: 'attached' })
  await closeToasts(page)

  await press('设置 / 备份')
  const calls = service.requestCount
  await press('保存单位信息')
  // Waits until saving has led to a new request; otherwise the missing toast could merely mean
  // that nothing was asked yet.
  await eventually(() => service.requestCount > calls)
  await page.getByRole('dialog').getByRole('button', { name: '关闭' }).first().click()
  await see('差旅登记读取失败')
  assert.equal(await toastsOf(page, /^加载差旅数据失败/).count(), 0)
})
