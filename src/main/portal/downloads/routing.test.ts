import assert from 'node:assert/strict'
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { after, before, test } from 'node:test'
import { openBusiness, type TestBusiness } from '../../../../tests/support/business.ts'
import { salaryWorkbook } from '../../../../tests/support/portal/areas/salary.ts'
import { inventSchool } from '../../../../tests/support/school.ts'
import { workbookBytes } from '../../../../tests/support/workbooks.ts'
import { setNow } from '../../app/clock.ts'
import { appInstance, importFolderPath } from '../../app/instance/index.ts'
import { routeDownload } from './routing.ts'

const STAMP = '_20240506_070809_1'
const { rows } = inventSchool()
let business: TestBusiness

before(async () => {
  business = await openBusiness()
})
after(() => business?.close())

function download(name: string, bytes: Uint8Array, isExternalSite = false) {
  setNow(new Date('2024-05-06T07:08:09.123Z'))
  async function saveAs(file: string) {
    mkdirSync(path.dirname(file), { recursive: true })
    writeFileSync(file, bytes)
  }
  const ended = Promise.resolve('completed' as const)
  const address = 'http://127.0.0.1/sal-server/export'
  return routeDownload({ name, address, ended, saveAs, async discard() {} }, isExternalSite)
}

const salaryOf = (...months: number[]) =>
  salaryWorkbook(
    months.map((月份) => ({ ...rows.在职工资[0], 业务年度: 2024, 月份 })),
    'xlsx',
  )
const housing = workbookBytes({ 表: [['名单'], ['证件号码', '个人 账号', '(个人)缴存基数']] })
const budget = workbookBytes(
  Object.fromEntries(
    '行政在职在编人员信息情况表 事业在职在编人员信息情况表 行政离退休人员信息情况表 事业退休人员信息情况表 其他人员表'
      .split(' ')
      .map((name) => [name, [['姓 名', '身份证号']]]),
  ),
)

const cases: [
  name: string,
  bytes: Uint8Array,
  fromPortal: string,
  fromSite: string,
  reason: RegExp,
][] = [
  ['工资', salaryOf(5), '一体化_', '外部站点_', /业务期间为 2024年5月/],
  ['上月', salaryOf(4), '下载待识别/', '下载待识别/', /2024年4月/],
  ['两月', salaryOf(5, 6), '待确认/待确认_', '下载待识别/', /多个业务期间：2024-5、2024-6/],
  ['无月', salaryOf(13), '待确认/待确认_', '下载待识别/', /缺少有效业务期间/],
  ['人事', salaryWorkbook(rows.人事信息, 'xlsx'), '一体化_', '外部站点_', /识别为“人事信息”/],
  ['个人', housing, 'grxxlist_', 'grxxlist_', /公积金/],
  ['GRXXLIST', housing, '', '', /公积金/],
  ['预算', budget, '待确认/预算_', '待确认/预算_', /五张固定业务表/],
  ['损坏', salaryOf(5).subarray(0, 900), '待确认/待确认_', '下载待识别/', /^工作簿无法读取：/],
]
for (const [name, bytes, fromPortal, fromSite, reason] of cases)
  test(`where the workbook ${name} goes`, async () => {
    const event = await download(`${name}.xlsx`, bytes)
    assert.equal(event?.savedPath, importFolderPath(`${fromPortal}${name}${STAMP}.xlsx`))
    assert.match(event?.reason ?? '', reason)
    assert.partialDeepStrictEqual(await download(`${name}:外.xlsx`, bytes, true), {
      savedPath: importFolderPath(`${fromSite}${name}_外${STAMP}.xlsx`),
      staged: fromSite.includes('/'),
    })
  })

test('two downloads of one name and moment both stay', async () => {
  const events = await Promise.all([1, 2].map(() => download('同名.xlsx', salaryOf(5))))
  assert.deepEqual(events.map((event) => path.basename(event?.savedPath ?? '')).sort(), [
    `一体化_同名${STAMP}.xlsx`,
    `一体化_同名${STAMP}_2.xlsx`,
  ])
})

test('merged vouchers of the portal go to 数据输出, other files where the user says', async () => {
  const { dataOutputRoot } = appInstance()
  business.shell.queueDialogs([path.join(dataOutputRoot, '自选.pdf')])
  for (const isExternalSite of [false, true])
    assert.equal(
      await download('财政凭证合并版 (1).PDF', Buffer.from('%PDF'), isExternalSite),
      undefined,
    )
  assert.deepEqual(readdirSync(dataOutputRoot).sort(), [
    '自选.pdf',
    `财政凭证合并版 (1)${STAMP}.PDF`,
  ])
})
