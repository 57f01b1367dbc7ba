import type { RevertLastBatchResult, Ticked } from '../adjustments/corrections/changes.ts'
import type {
  RetireeHousingApplyResult,
  RetireeHousingPreview,
} from '../adjustments/corrections/retiree-housing.ts'
import type {
  SalaryBriefApplyResult,
  SalaryBriefPreview,
  SalaryBriefRequest,
} from '../adjustments/corrections/salary-brief.ts'
import type {
  TownshipCheckApplyResult,
  TownshipCheckPreview,
} from '../adjustments/corrections/township-check.ts'
import type { ExcelFileChoice, ExcelFileRequest } from '../adjustments/files.ts'
import { type LaterRequest, request } from './request.ts'

export const adjustmentsRequests = {
  previewSalaryBrief: request<(request: SalaryBriefRequest) => SalaryBriefPreview>(
    'salary-brief:preview',
    {
      module: 'payroll',
      permission: 'core.read',
      sensitiveLevel: 'internal',
    },
  ),
  applySalaryBrief: request<(request: SalaryBriefRequest & Ticked) => SalaryBriefApplyResult>(
    'salary-brief:apply',
    {
      module: 'payroll',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  revertLastSalaryBrief: request<() => RevertLastBatchResult>('salary-brief:revert-last', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  previewTownshipCheck: request<() => TownshipCheckPreview>('township-check:preview', {
    module: 'payroll',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  applyTownshipCheck: request<(request: Ticked) => TownshipCheckApplyResult>(
    'township-check:apply',
    {
      module: 'payroll',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  revertLastTownshipCheck: request<() => RevertLastBatchResult>('township-check:revert-last', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  previewRetireeHousing: request<(request: { filePath: string }) => RetireeHousingPreview>(
    'retiree-housing:preview',
    {
      module: 'payroll',
      permission: 'core.read',
      sensitiveLevel: 'internal',
    },
  ),
  applyRetireeHousing: request<
    (request: { filePath: string } & Ticked) => RetireeHousingApplyResult
  >('retiree-housing:apply', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  revertLastRetireeHousing: request<() => RevertLastBatchResult>('retiree-housing:revert-last', {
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
