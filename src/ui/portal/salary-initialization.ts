/*
 * Runs the salary export in the portal page, gives the exported files to the core and tells the
 * user how it went. initializeSalaryData keeps a second run out and waits for the view;
 * exportAndImport leaves before the import if the export failed, if a single combination failed or
 * if there are no files. That order protects the local data from being replaced by a partial set.
 */
import { ref } from 'vue'
import type { SalaryInitializationResult } from '../../shared/portal/salary-initialization.ts'
import { salaryApi } from '../bridge.ts'
import { callExclusively, errorMessage, showToast } from '../kit/index.ts'
import { buildScript } from './script-text.ts'
import type finishSalaryExport from './scripts/salary-export/finish.ts'
import finishBundle from './scripts/salary-export/finish.ts?script'
import type runSalaryExport from './scripts/salary-export/main.ts'
import exportBundle from './scripts/salary-export/main.ts?script'
import { type PortalView, waitForBusinessView } from './tabs.ts'

export const isInitializing = ref(false)

/** Fills the salary tables from the portal's exports. Answers nothing once the user is told why. */
export async function initializeSalaryData(): Promise<SalaryInitializationResult | undefined> {
  // Stands before the try on purpose: inside it, the finally of a refused second call would clear
  // the flag of the run still at work.
  if (isInitializing.value) return undefined
  isInitializing.value = true
  try {
    const view = await waitForBusinessView(15_000)
    if (view) return await exportAndImport(view)
    showToast('warning', '0101 业务操作页面尚未就绪')
  } catch (error) {
    showToast('error', `读取单位或执行工资导出失败：${errorMessage(error, '未知错误')}`)
  } finally {
    isInitializing.value = false
  }
}

async function exportAndImport(view: PortalView): Promise<SalaryInitializationResult | undefined> {
  // Shows the closing text in the portal page. It is not awaited and its failure is swallowed, so
  // a page that has gone away cannot change the outcome. Answering undefined lets the callers end
  // with it in one return.
  function finish(ok: boolean, text: string): undefined {
    view.run(buildScript<typeof finishSalaryExport>(finishBundle, { ok, text })).catch(() => {})
  }
  function fail(message: string) {
    showToast('error', message)
    return finish(false, `✗ ${message}`)
  }

  const { unitFullName, unitImportCode } = await salaryApi.getUnitSettings()
  // getMonth counts from 0, so January gives 0 + 1 and the text "1", without a leading zero.
  const month = String(new Date().getMonth() + 1)
  const exported = await view.run(
    buildScript<typeof runSalaryExport>(exportBundle, {
      month,
      filterUnitName: unitFullName.trim(),
      filterUnitCode: unitImportCode.trim(),
    }),
  )
  if (!exported.ok)
    return void showToast('error', `一体化工资导出失败：${exported.error || '未知错误'}`)
  if (exported.failed.length)
    return fail(
      `一体化工资导出不完整：${exported.failed.length} 个组合失败；为避免覆盖本地数据，未执行重新初始化。`,
    )
  if (!exported.files.length) {
    const message = describeEmptyExport(exported.skipped.length, month)
    showToast('warning', message, 8000)
    return finish(false, `⊘ ${message}`)
  }

  // Errors from here on are also told in the portal page through fail. Those thrown earlier, by
  // the settings or the export, go to the catch in initializeSalaryData, which only shows a toast.
  try {
    const files = exported.files.map(({ filename, base64 }) => ({ filename, base64 }))
    const result = await callExclusively(salaryApi.initializeIntegratedSalaryData, files)
    const summary = describeInitialization(result)
    showToast('success', summary)
    finish(true, `✅ ${summary}\n备份：${result.backupPath}`)
    // Combinations skipped with good reason stay unmentioned; those that the export script marked
    // as doubtful are named after the success, for 30 seconds.
    const doubtful = exported.skipped.filter(({ isDoubtful }) => isDoubtful)
    if (doubtful.length) showToast('warning', describeDoubtfulSkips(doubtful), 30_000)
    return result
  } catch (error) {
    return fail(`初始化失败：${errorMessage(error, '未知错误')}`)
  }
}

function describeEmptyExport(skippedCount: number, month: string): string {
  const outcome = skippedCount
    ? `本次没有可导出的工资数据（已跳过 ${skippedCount} 个无数据组合）。`
    : '没有可导出的工资数据。'
  return `${outcome}导出按当前月份(${month}月)取数。若该月已月结或工资尚未录入，一体化维护区就没有可导的工资——请在一体化确认“工资信息维护”当前是几月、且该月未月结。`
}

function describeDoubtfulSkips(skips: { saltype: string; salbatch: string }[]): string {
  const names = skips.map(({ saltype, salbatch }) => `${saltype} ${salbatch}`).join('、')
  return `一体化没有给出 ${names} 的工资，已按无数据跳过。如果其中本应有人，请在一体化导出该工资表，放进“数据导入”文件夹。`
}

/**
 * Sheets that got no rows are left out: with 12 rows in one sheet and 0 in another, the total is
 * 12 and only the first is listed. If all are empty, the brackets go too.
 */
function describeInitialization({ importedRows, worksheets }: SalaryInitializationResult): string {
  const filled = worksheets
    .filter((worksheet) => worksheet.importedRows > 0)
    .map((worksheet) => `${worksheet.worksheetName} ${worksheet.importedRows} 行`)
  return `已初始化工资数据：导入 ${importedRows} 行${filled.length ? `（${filled.join('；')}）` : ''}`
}
