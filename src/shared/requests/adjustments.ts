/*
 * Declares the requests behind the payroll adjustment tools: corrections with a preview, an apply
 * and a revert, the insurance assessment, the social insurance base and the personal tax import.
 * An entry ties a method name to a channel, a policy and the signature a caller sees, while the
 * work itself is done by handlers elsewhere. The usual path is to preview, let the user decide,
 * then apply, and the types carry the user's decision from one step to the next. The object is
 * spread into `requests` in index.ts, where its channels and policies also enter `IPC_POLICIES`.
 * No state is held here.
 */
import type { PreviewReference } from '../adjustments/active-changes.ts'
import type {
  AnnualAdjustmentExportResult,
  AnnualAdjustmentPreview,
  AnnualAdjustmentRequest,
  AnnualExportRequest,
  PersonalTaxImportRequest,
  PersonalTaxImportResult,
} from '../adjustments/annual/types.ts'
import type {
  FinalResultAction,
  InsuranceAssessmentPreview,
  InsuranceAssessmentRequest,
} from '../adjustments/assessment/types.ts'
import type {
  CorrectionTool,
  RevertLastBatchResult,
  Ticked,
  WriteOfOtherMonth,
} from '../adjustments/corrections/changes.ts'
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
import type { InsuranceFinalResult } from '../payroll/outputs/report.ts'
import { request } from './request.ts'

/**
 * The three correction tools apply their preview input plus `Ticked`: retiree housing previews `{
 * filePath }` and applies `{ filePath } & Ticked`, while the township check previews without input
 * and so applies `Ticked` alone. Their reverts take no argument, so a caller can't choose which
 * batch is undone. Insurance assessment and social base are applied from a `PreviewReference`
 * instead, so a preview must come first; `exportSocialInsuranceBase` takes its own request. The
 * correction previews need just `core.read` and aren't audited, but `previewInsuranceAssessment`
 * is audited and needs `payroll.view`. Changing a final result needs `payroll.manage`, not
 * `payroll.edit`.
 */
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
  findWriteOfOtherMonth: request<(tool: CorrectionTool) => WriteOfOtherMonth | null>(
    'corrections:find-write-of-other-month',
    {
      module: 'payroll',
      permission: 'core.read',
      sensitiveLevel: 'internal',
    },
  ),
  chooseAnnualAdjustmentFiles: request<(request?: ExcelFileRequest) => ExcelFileChoice[] | null>(
    'annual-adjustment:choose-files',
    {
      module: 'core',
      permission: 'core.read',
      sensitiveLevel: 'internal',
    },
  ),
  generatePersonalTaxImport: request<
    (request: PersonalTaxImportRequest) => PersonalTaxImportResult
  >('personal-tax:generate-import', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  previewInsuranceAssessment: request<
    (request: InsuranceAssessmentRequest) => InsuranceAssessmentPreview
  >('insurance-assessment:preview', {
    module: 'payroll',
    permission: 'payroll.view',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  exportInsuranceAssessment: request<(preview: PreviewReference) => InsuranceAssessmentPreview>(
    'insurance-assessment:export',
    {
      module: 'payroll',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  applyInsuranceAssessment: request<(preview: PreviewReference) => InsuranceAssessmentPreview>(
    'insurance-assessment:apply',
    {
      module: 'payroll',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  listInsuranceFinalResults: request<() => InsuranceFinalResult[]>('insurance-assessment:results', {
    module: 'payroll',
    permission: 'payroll.view',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  changeInsuranceFinalResult: request<(change: FinalResultAction) => InsuranceFinalResult>(
    'insurance-assessment:result-action',
    {
      module: 'payroll',
      permission: 'payroll.manage',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  previewSocialInsuranceBase: request<
    (request: AnnualAdjustmentRequest) => AnnualAdjustmentPreview
  >('social-base:preview', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  applySocialInsuranceBase: request<(preview: PreviewReference) => AnnualAdjustmentExportResult>(
    'social-base:apply',
    {
      module: 'payroll',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  exportSocialInsuranceBase: request<
    (request: AnnualExportRequest) => AnnualAdjustmentExportResult
  >('social-base:export', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
}
