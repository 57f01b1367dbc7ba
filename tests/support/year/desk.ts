/** The handgrips of the year's clerk: in the window, and by requests. */

import type { UnitSettings } from '../../../src/shared/app/settings.ts'
import type { WorksheetRecordValues } from '../../../src/shared/worksheets/worksheets.ts'
import type { TestApp } from '../app.ts'
import { controlsOf } from '../controls.ts'
import type { TestCore } from '../core.ts'
import { openPortalPage } from '../portal/driving.ts'
import { eventually } from '../waiting.ts'

/**
 * Works the app in two ways. useWindow clicks and types in the page: settings are filled in from
 * tables of label and UnitSettings member, enter and leave change the session, and the two push
 * methods wait for the messages that end a push. The functions after it change worksheet rows
 * through the core, finding the worksheet by its table name and the row by its card number.
 */
type Field = [label: string, member: keyof UnitSettings, position?: number]

/**
 * Both payees have fields with the same three labels, so position 1 picks the second match, the
 * housing payee's.
 */
const UNIT_FIELDS: Field[] = [
  ['预算单位编码', 'unitImportCode'],
  ['单位全称', 'unitFullName'],
  ['在职预算项目编码', 'budgetActiveCode'],
  ['退休预算项目编码', 'budgetRetiredCode'],
  ['账户名称', 'socialPayeeName'],
  ['开户行', 'socialPayeeBank'],
  ['账号', 'socialPayeeAccount'],
  ['账户名称', 'housingPayeeName', 1],
  ['开户行', 'housingPayeeBank', 1],
  ['账号', 'housingPayeeAccount', 1],
]
const SCHOOL_HIRE_FIELDS: Field[] = [
  ['校聘凭证单位', 'schoolHireUnitName'],
  ['校聘预算项目编码', 'schoolHireBudgetProjectCode'],
]

export function useWindow(app: TestApp) {
  const { page } = app
  const { button, see } = controlsOf(() => page)

  async function press(...names: string[]) {
    for (const name of names) await button(name).last().click()
  }

  async function fillIn(fields: readonly Field[], unit: UnitSettings) {
    for (const [label, member, position = 0] of fields) {
      const field = page.getByRole('tabpanel').getByLabel(label, { exact: true }).nth(position)
      await field.fill(String(unit[member]))
    }
  }

  async function showLogin() {
    // A logout that is refused counts as not done yet and is tried again until it succeeds or the
    // patience runs out.
    await eventually(() => app.logout().catch(() => false))
    await page.reload()
    await page.getByLabel('用户名').waitFor()
  }

  return {
    see,
    press,

    /** For a unit with school-hired staff that works from the local salary tables. */
    async fillInSettings(unit: UnitSettings) {
      await app.login()
      await page.reload()
      await press('设置 / 备份')
      const dialog = page.getByRole('dialog', { name: '系统设置' })
      await dialog.getByRole('tab', { name: '单位信息' }).click()
      await fillIn(UNIT_FIELDS, unit)
      await press('保存单位信息')
      await see('单位设置已保存')

      await dialog.getByRole('tab', { name: '工资设置' }).click()
      for (const choice of ['本单位有校聘人员', '本地工资数据'])
        await dialog.getByText(choice).click()
      await press('保存工资设置')
      await see('工资设置已保存')

      await dialog.getByRole('tab', { name: '单位信息' }).click()
      await fillIn(SCHOOL_HIRE_FIELDS, unit)
      await press('保存单位信息')
      // The message 单位设置已保存 already came with the first save and cannot tell the second apart, so
      // the stored value is polled; an empty unit name would keep this waiting until it fails.
      await eventually(async () => (await app.request('unit-settings:get')).schoolHireUnitName)
    },

    /** Logs in, also to the portal. */
    async enter() {
      await showLogin()
      await openPortalPage(app)
    },

    /** On its login page the window asks for nothing, so no request of the test finds the core busy. */
    async leave() {
      await showLogin()
      // Without a reload the window stays on its login page, while the core has a session again.
      await app.login()
    },

    /** The pages push, in every month: there is no request that would. */
    async pushSalaries() {
      await press('工资业务')
      // The current run stands above those that it has replaced.
      await page.getByRole('button', { name: '全部推送' }).first().click()
      await see('推送和自动送审完成')
      await press('工资业务')
      for (const name of ['凭证', '保险', '工资']) await see(`${name} 已推送`)
    },

    async pushSchoolHiredVoucher() {
      await press('推送凭证', '确认推送')
      await see('一体化推送完成：全部 1 项成功')
      await press('工资业务')
      // The anchors keep longer texts such as 凭证 已推送 from matching.
      await see(/^已推送$/)
    },
  }
}

export async function addRow(pc: TestCore, table: string, values: WorksheetRecordValues) {
  await pc.request('worksheet:create-record', await worksheetIdOf(pc, table), values)
}

export async function editRow(
  pc: TestCore,
  table: string,
  idCard: string,
  values: WorksheetRecordValues,
) {
  const [worksheetId, id] = [await worksheetIdOf(pc, table), await rowIdOf(pc, table, idCard)]
  await pc.request('worksheet:update-record', worksheetId, id, values)
}

export async function rowIdOf(pc: TestCore, table: string, idCard: string): Promise<number> {
  // The table name goes into the statement as it stands, and only the card number is bound.
  // Without a matching row the destructuring throws.
  const [{ id }] = await pc.sql(`SELECT id FROM ${table} WHERE 证件号码 = ?`, idCard)
  return id
}

async function worksheetIdOf(pc: TestCore, table: string): Promise<string> {
  const { worksheets } = await pc.request('app:get-summary')
  return worksheets.find(({ name }: { name: string }) => name === table).worksheetId
}
