/*
 * Builds a table of request definitions through which pages print, preview and export monthly
 * payroll workbooks, and read printers and fonts. Each entry ties a channel to a policy and to the
 * signature that a page's method and the core's handler share. `request` runs while the module
 * loads and only returns a plain object, so nothing is printed or sent here. Since no policy names
 * an action, each action equals its channel, such as `print:list-printers`.
 */
import type { Period } from '../periods.ts'
import type { ChineseFont } from '../print/fonts.ts'
import type { PrintJobRequest, PrintPageSummary } from '../print/jobs.ts'
import type { Printer, PrintViewOptions } from '../print/printers.ts'
import type { PrintSettings } from '../print/settings.ts'
import { request } from './request.ts'

/**
 * Only the last two entries reshape their arguments: `listSystemPrintFonts()` becomes `[false]`
 * and `printCurrentView()` becomes `[{}]`. Those defaults replace `undefined` alone, so a `null`
 * would go through as it is. The page summary, the HTML and the two lists set
 * `isOutsideOperations`, so they may run beside a month close; whoever gives another entry that
 * flag must route its business data through `runBriefly`. Renaming a channel here also renames its
 * action.
 */
export const printRequests = {
  prewarmMonthlyPayrollPrintSummary: request<
    (sources: Pick<PrintJobRequest, 'salaryWorkbookPath' | 'taxWorkbookPath'>) => void
  >('monthly-payroll:prewarm-print-summary', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  getSalaryWorkbookPrintPageSummary: request<(job: PrintJobRequest) => PrintPageSummary>(
    'monthly-payroll:salary-print-page-summary',
    {
      isOutsideOperations: true,
      module: 'payroll',
      permission: 'payroll.view',
      sensitiveLevel: 'sensitive',
    },
  ),
  printSalaryWorkbookHtml: request<(job: PrintJobRequest) => void>(
    'monthly-payroll:print-salary-html',
    {
      module: 'payroll',
      permission: 'payroll.export',
      audit: true,
      sensitiveLevel: 'internal',
    },
  ),
  getSalaryWorkbookHtml: request<(job: PrintJobRequest) => string>(
    'monthly-payroll:get-salary-html',
    {
      isOutsideOperations: true,
      module: 'payroll',
      permission: 'payroll.view',
      sensitiveLevel: 'sensitive',
    },
  ),
  exportSalaryWorkbookPdf: request<(job: PrintJobRequest) => { pdfPath: string }>(
    'monthly-payroll:export-salary-pdf',
    {
      module: 'payroll',
      permission: 'payroll.export',
      audit: true,
      sensitiveLevel: 'internal',
    },
  ),
  exportSalaryExcel: request<(period: Period) => { filePath: string; sheetNames: string[] }>(
    'monthly-payroll:export-salary-excel',
    {
      module: 'payroll',
      permission: 'payroll.export',
      audit: true,
      sensitiveLevel: 'internal',
    },
  ),
  getMonthlyPayrollPrintSettings: request<() => PrintSettings>(
    'monthly-payroll:print-settings:get',
    {
      module: 'payroll',
      permission: 'payroll.view',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  setMonthlyPayrollPrintSettings: request<(patch: Partial<PrintSettings>) => PrintSettings>(
    'monthly-payroll:print-settings:set',
    {
      module: 'payroll',
      permission: 'payroll.view',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  listPrinters: request<() => Printer[]>('print:list-printers', {
    isOutsideOperations: true,
    module: 'payroll',
    permission: 'payroll.export',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  listSystemPrintFonts: request<(refresh?: boolean) => ChineseFont[]>(
    'print:list-system-fonts',
    {
      isOutsideOperations: true,
      module: 'core',
      permission: 'core.read',
      sensitiveLevel: 'internal',
    },
    (refresh = false) => [refresh],
  ),
  printCurrentView: request<(options?: PrintViewOptions) => void>(
    'print:current-view',
    { module: 'payroll', permission: 'payroll.export', audit: true, sensitiveLevel: 'restricted' },
    (options = {}) => [options],
  ),
}
