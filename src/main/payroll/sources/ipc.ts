import { requests } from '../../../shared/requests/index.ts'
import { getDatabase } from '../../app/database/index.ts'
import { handle } from '../../app/requests/index.ts'
import { listMonthlyPayrollSourceVersions } from './versions.ts'

export function registerPayrollSourcesIpc() {
  handle(requests.listMonthlyPayrollSourceVersions, async (year, month) =>
    listMonthlyPayrollSourceVersions(await getDatabase(), {
      year: Number(year),
      month: Number(month),
    }),
  )
}
