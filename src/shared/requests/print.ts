import { type LaterRequest, request } from './request.ts'

export const printRequests = {
  prewarmMonthlyPayrollPrintSummary: request<LaterRequest>(
    'monthly-payroll:prewarm-print-summary',
    { module: 'payroll', permission: 'payroll.edit', audit: true, sensitiveLevel: 'sensitive' },
  ),
  getSalaryWorkbookPrintPageSummary: request<LaterRequest>(
    'monthly-payroll:salary-print-page-summary',
    { module: 'payroll', permission: 'payroll.view', sensitiveLevel: 'sensitive' },
  ),
  printSalaryWorkbookHtml: request<LaterRequest>('monthly-payroll:print-salary-html', {
    module: 'payroll',
    permission: 'payroll.export',
    audit: true,
    sensitiveLevel: 'internal',
  }),
  getSalaryWorkbookHtml: request<LaterRequest>('monthly-payroll:get-salary-html', {
    module: 'payroll',
    permission: 'payroll.view',
    sensitiveLevel: 'sensitive',
  }),
  exportSalaryWorkbookPdf: request<LaterRequest>('monthly-payroll:export-salary-pdf', {
    module: 'payroll',
    permission: 'payroll.export',
    audit: true,
    sensitiveLevel: 'internal',
  }),
  exportSalaryExcel: request<LaterRequest>('monthly-payroll:export-salary-excel', {
    module: 'payroll',
    permission: 'payroll.export',
    audit: true,
    sensitiveLevel: 'internal',
  }),
  getMonthlyPayrollPrintSettings: request<LaterRequest>('monthly-payroll:print-settings:get', {
    module: 'payroll',
    permission: 'payroll.view',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  setMonthlyPayrollPrintSettings: request<LaterRequest>('monthly-payroll:print-settings:set', {
    module: 'payroll',
    permission: 'payroll.view',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  listPrinters: request<LaterRequest>('print:list-printers', {
    module: 'payroll',
    permission: 'payroll.export',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  listSystemPrintFonts: request<LaterRequest>(
    'print:list-system-fonts',
    { module: 'core', permission: 'core.read', sensitiveLevel: 'internal' },
    (refresh = false) => [refresh],
  ),
  printCurrentView: request<LaterRequest>(
    'print:current-view',
    { module: 'payroll', permission: 'payroll.export', audit: true, sensitiveLevel: 'restricted' },
    (options = {}) => [options],
  ),
}
