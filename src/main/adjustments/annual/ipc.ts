/*
 * Connects four requests to the annual adjustment and the tax file. Preview, export and write,
 * which share their sessions, each run through `runExclusiveOperation` under a label of their own,
 * while the tax file is generated without it.
 */
import { requests } from '../../../shared/requests/index.ts'
import { handle, runExclusiveOperation } from '../../app/requests/index.ts'
import {
  applyAnnualAdjustment,
  exportAnnualAdjustment,
  previewAnnualAdjustment,
} from './adjustment.ts'
import { generatePersonalTaxImportFile } from './personal-tax.ts'

export function registerAnnualAdjustmentIpc() {
  handle(requests.generatePersonalTaxImport, generatePersonalTaxImportFile)
  handle(requests.previewSocialInsuranceBase, (request) =>
    runExclusiveOperation('生成年度调整预览', () => previewAnnualAdjustment(request)),
  )
  handle(requests.exportSocialInsuranceBase, (request) =>
    runExclusiveOperation('导出年度核对文件', () => exportAnnualAdjustment(request)),
  )
  handle(requests.applySocialInsuranceBase, (preview) =>
    runExclusiveOperation('写入年度调整', () => applyAnnualAdjustment(preview)),
  )
}
