import { requests } from '../../shared/requests/index.ts'
import { handle } from '../app/requests/index.ts'
import { chooseExcelFiles } from './choose-files.ts'

export function registerAdjustmentsIpc() {
  handle(requests.chooseAnnualAdjustmentFiles, chooseExcelFiles)
}
