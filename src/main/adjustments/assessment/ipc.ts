/*
 * Binds the insurance assessment requests to the functions that serve them. Preview, export, apply
 * and the settling of a final result go through runExclusiveOperation under a label of their own,
 * while listing the final results is registered directly.
 */
import { requests } from '../../../shared/requests/index.ts'
import { handle, runExclusiveOperation } from '../../app/requests/index.ts'
import {
  applyInsuranceAssessmentChanges,
  exportInsuranceAssessmentReview,
  runInsuranceAssessmentPreview,
} from './assessment.ts'
import { listFinalDeductionResults, updateFinalDeductionResultStatus } from './final-results.ts'

export function registerInsuranceAssessmentIpc() {
  handle(requests.previewInsuranceAssessment, (request) =>
    runExclusiveOperation('核定预览', () => runInsuranceAssessmentPreview(request)),
  )
  handle(requests.exportInsuranceAssessment, (preview) =>
    runExclusiveOperation('导出核定', () => exportInsuranceAssessmentReview(preview)),
  )
  handle(requests.applyInsuranceAssessment, (preview) =>
    runExclusiveOperation('确认核定', () => applyInsuranceAssessmentChanges(preview)),
  )
  // Listing only reads, so it does without the exclusive operation.
  handle(requests.listInsuranceFinalResults, listFinalDeductionResults)
  handle(requests.changeInsuranceFinalResult, (change) =>
    runExclusiveOperation('更新补扣执行状态', () => updateFinalDeductionResultStatus(change)),
  )
}
