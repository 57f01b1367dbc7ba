import { ADDING_PATHS } from '../../../../shared/portal/addresses.ts'
import { messageOf } from '../../../../shared/text.ts'
import type { Agency } from '../common/agencies.ts'
import type { PortalAnswer } from '../common/answers.ts'
import { preheatSalaryPage } from '../common/salary-module.ts'
import { fileOf, outcomeOf } from '../common/sending.ts'
import { createReporter, type PortalScriptResult, type Reporter } from '../common/status.ts'
import { sleep } from '../common/waiting.ts'
import { discoverAgency, discoverBatch, SALARY_MENU } from './target.ts'
import { firstTextOf, uploadWithFallback } from './upload.ts'

export interface SalaryImportInputs {
  /** A salary change file replaces an earlier one; back pay adds up. */
  mode: 'salary' | 'backpay'
  file: { fileName: string; base64: string }
  filterUnitName: string
  filterUnitCode: string
  month?: string
  batchCode?: string
}

interface SalaryImportResult extends PortalScriptResult {
  response?: PortalAnswer
  agency?: Agency
  batchId?: string
}

/** Uploads one salary file into the unit's open batch, by the interfaces alone. */
export default async function runSalarySystemImport(
  inputs: SalaryImportInputs,
): Promise<SalaryImportResult> {
  const reporter = createReporter('[salary-system-import]', { id: 'salary-system-import-status' })
  try {
    const imported = await importFile(inputs, reporter)
    const said = firstTextOf(imported.response, 'data', 'reason', 'message')
    reporter.status(`导入成功：${said || inputs.file.fileName}`, 'ok')
    reporter.hideLater()
    return { ok: true, outcome: 'success', ...imported, ...reporter.traced() }
  } catch (error) {
    reporter.status(`导入失败：${messageOf(error)}`, 'err')
    reporter.hideLater(15_000)
    return { ok: false, outcome: outcomeOf(error), message: messageOf(error), ...reporter.traced() }
  }
}

async function importFile(inputs: SalaryImportInputs, reporter: Reporter) {
  const { file, filterUnitCode, filterUnitName, month = '', batchCode = '' } = inputs
  const isBackpay = inputs.mode === 'backpay'
  reporter.status(
    `准备工资系统导入：${isBackpay ? '补发工资' : '工资变动'}\n文件：${file.fileName}`,
  )
  await preheatSalaryPage()
  await sleep(300)
  const agency = await discoverAgency(filterUnitCode, filterUnitName)
  const batchId = await discoverBatch(agency, batchCode, reporter)
  if (!file.base64) throw new Error('导入文件为空')
  if (!isBackpay && !month) throw new Error('工资导入缺少月份')

  const [unit, batch, name] = [agency.agency_id, batchId, file.fileName].map(encodeURIComponent)
  const path = isBackpay
    ? `${ADDING_PATHS.backpay}?${SALARY_MENU}&agency_id=${unit}&salbatch_id=${batch}&importFile=${name}`
    : `/sal-salary-pro-server/SalExcelController/sal_imp?${SALARY_MENU}&impType=2&impAgencyId=${unit}&month=${encodeURIComponent(month)}&salbatch_id=${batch}`
  reporter.status(
    `上传中...\n单位：${agency.agency_name}\n批次：${batchId}${isBackpay ? '' : `\n月份：${month}`}`,
  )
  const workbook = fileOf(file.base64, file.fileName, 'application/vnd.ms-excel')
  return {
    response: await uploadWithFallback(path, workbook, isBackpay, reporter),
    agency,
    batchId,
  }
}
