import type { ExcelFileChoice, ExcelFileRequest } from '../adjustments/files.ts'
import { type LaterRequest, request } from './request.ts'

export const adjustmentsRequests = {
  previewSalaryBrief: request<LaterRequest>('salary-brief:preview', {
    module: 'payroll',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  applySalaryBrief: request<LaterRequest>('salary-brief:apply', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  revertLastSalaryBrief: request<LaterRequest>('salary-brief:revert-last', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  previewTownshipCheck: request<LaterRequest>('township-check:preview', {
    module: 'payroll',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  applyTownshipCheck: request<LaterRequest>('township-check:apply', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  revertLastTownshipCheck: request<LaterRequest>('township-check:revert-last', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  previewRetireeHousing: request<LaterRequest>('retiree-housing:preview', {
    module: 'payroll',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  applyRetireeHousing: request<LaterRequest>('retiree-housing:apply', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  revertLastRetireeHousing: request<LaterRequest>('retiree-housing:revert-last', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  chooseAnnualAdjustmentFiles: request<(request?: ExcelFileRequest) => ExcelFileChoice[] | null>(
    'annual-adjustment:choose-files',
    {
      module: 'core',
      permission: 'core.read',
      sensitiveLevel: 'internal',
    },
  ),
  generatePersonalTaxImport: request<LaterRequest>('personal-tax:generate-import', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  previewInsuranceAssessment: request<LaterRequest>('insurance-assessment:preview', {
    module: 'payroll',
    permission: 'payroll.view',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  exportInsuranceAssessment: request<LaterRequest>('insurance-assessment:export', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  applyInsuranceAssessment: request<LaterRequest>('insurance-assessment:apply', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  listInsuranceFinalResults: request<LaterRequest>('insurance-assessment:results', {
    module: 'payroll',
    permission: 'payroll.view',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  changeInsuranceFinalResult: request<LaterRequest>('insurance-assessment:result-action', {
    module: 'payroll',
    permission: 'payroll.manage',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  previewSocialInsuranceBase: request<LaterRequest>('social-base:preview', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  applySocialInsuranceBase: request<LaterRequest>('social-base:apply', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  exportSocialInsuranceBase: request<LaterRequest>('social-base:export', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
}
