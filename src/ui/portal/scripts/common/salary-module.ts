/*
 * Requests the salary page and then the session, each awaited in turn with the same menu id.
 * `preheat` swallows failures and gives each request up after five seconds, so a normal return
 * does not prove that the server answered.
 */
import { MENU_IDS } from './menus.ts'
import { preheat } from './requests.ts'

export const SALARY_SESSION_PATH = '/sal-salary-pro-server/grpSalaryController/getCurrenetSession'
export const SALARY_BATCHES_PATH = '/sal-config-pro-server/salaryBatchController/getBatchAgency'
export const CODED_BATCHES_PATH = '/sal-config-pro-server/salaryBatchController/getSalbatchByAgency'

/** Makes the salary module known to the portal's server, as opening its page would. */
export async function preheatSalaryModule(menuid = MENU_IDS.salary) {
  await preheatSalaryPage(menuid)
  await preheat(`${SALARY_SESSION_PATH}?menuid=${menuid}`)
}

export async function preheatSalaryPage(menuid = MENU_IDS.salary) {
  await preheat(
    `/salary-pro-web/grp/salaryNanJ/html/message/salary/salSalaryMain.html?menuid=${menuid}&moduleid=${menuid}&myMenuid=2020120628491`,
  )
}
