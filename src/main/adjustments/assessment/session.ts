/** What the core keeps between preview, export and write, so that it writes what was reviewed. */

import type {
  ActiveSalaryFieldChange,
  PreviewReference,
} from '../../../shared/adjustments/active-changes.ts'
import type {
  InsuranceAssessmentPreview,
  InsuranceAssessmentRequest,
} from '../../../shared/adjustments/assessment/types.ts'
import type { Connection } from '../../app/database/index.ts'
import {
  type PayrollWriteBackState,
  snapshotPayrollWriteBackState,
} from '../../payroll/write-back/index.ts'
import { assertFilesUnchanged, type FileDigests } from '../reviewed-files.ts'
import { type AssessmentBasis, loadAssessmentBasis } from './basis.ts'

/**
 * `target` and `hashes` hold the state that the preview was built on, and `reviewDigests` is
 * absent as long as there is no review file to compare.
 */
export interface InsuranceAssessmentSession {
  input: InsuranceAssessmentRequest
  preview: InsuranceAssessmentPreview
  target: PayrollWriteBackState
  changes: ActiveSalaryFieldChange[]
  hashes: AssessmentBasis['hashes']
  sourceDigests: FileDigests
  reviewDigests?: FileDigests
}

/**
 * Held in memory under the preview id, so a restart of the program ends every preview.
 */
export const insuranceAssessmentSessions = new Map<string, InsuranceAssessmentSession>()

/**
 * Both id and version must match; an older version of a known preview is refused like an unknown
 * one.
 */
export function getInsuranceAssessmentSession(reference: PreviewReference) {
  const session = insuranceAssessmentSessions.get(reference?.previewId)
  if (!session || session.preview.version !== reference.version)
    throw new Error('预览已失效，请重新预览并生成核对表')
  return session
}

export function assertAssessmentFilesUnchanged(session: InsuranceAssessmentSession) {
  const { sourceDigests, reviewDigests } = session
  assertFilesUnchanged(sourceDigests, '核定源文件已变化，请重新预览')
  if (reviewDigests) assertFilesUnchanged(reviewDigests, '核对表已变化，请重新生成预览')
}

/**
 * Throws at the first difference. The fingerprint is compared before the basis is loaded, because
 * the basis is built from `session.target`, whose rows count as current only once the fingerprints
 * agree.
 */
export function revalidateInsuranceAssessmentSession(
  db: Connection,
  session: InsuranceAssessmentSession,
) {
  assertAssessmentFilesUnchanged(session)
  if (snapshotPayrollWriteBackState(db).fingerprint !== session.target.fingerprint)
    throw new Error('工资、批次、单位或封存状态已变化')
  const { context, history, final } = loadAssessmentBasis(db, session.input, session.target).hashes
  if (context !== session.hashes.context)
    throw new Error('单位保险配置或临时人员名册已变化，请重新预览')
  if (history !== session.hashes.history) throw new Error('历史依据已变化')
  if (final !== session.hashes.final) throw new Error('最终补扣或报账结果已变化，请重新核对')
}
