import { MENU_IDS } from './menus.ts'
import { preheat } from './requests.ts'

export const SALARY_SESSION_PATH = '/sal-salary-pro-server/grpSalaryController/getCurrenetSession'

/** Makes the salary module known to the portal's server, as opening its page would. */
export async function preheatSalaryModule(menuid = MENU_IDS.salary) {
  await preheat(
    `/salary-pro-web/grp/salaryNanJ/html/message/salary/salSalaryMain.html?menuid=${menuid}&moduleid=${menuid}&myMenuid=2020120628491`,
  )
  await preheat(`${SALARY_SESSION_PATH}?menuid=${menuid}`)
}
