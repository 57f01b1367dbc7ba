import type { DataSourceMode } from '../../../shared/payroll/month/input.ts'
import { salaryApi } from '../../bridge.ts'
import { callInBackground } from '../../kit/index.ts'

/** Where the page kept the choice before it became a setting. */
const FORMER_CHOICE_KEY = 'xinchou.monthlyPayroll.dataSourceMode'

/** The mode of the settings, into which a former choice moves once. */
export async function readDataSourceMode(): Promise<DataSourceMode> {
  let settings = await callInBackground(salaryApi.getMonthlyPayrollSettings)
  const former = withStorage((storage) => storage.getItem(FORMER_CHOICE_KEY))
  if (former === 'integrated' || former === 'salary-workbook') {
    if (former !== settings.dataSourceMode)
      settings = await salaryApi.setMonthlyPayrollSettings({ dataSourceMode: former })
    withStorage((storage) => storage.removeItem(FORMER_CHOICE_KEY))
  }
  return settings.dataSourceMode
}

function withStorage<Answer>(use: (storage: Storage) => Answer): Answer | undefined {
  try {
    return use(localStorage)
  } catch {
    // A storage that cannot be used holds no choice.
    return undefined
  }
}
