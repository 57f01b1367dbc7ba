/** What the core keeps between preview, export and write, so that it writes what was reviewed. */

import type {
  ActiveSalaryFieldChange,
  PreviewReference,
} from '../../../shared/adjustments/active-changes.ts'
import type { AnnualAdjustmentPlan } from '../../../shared/adjustments/annual/plan.ts'
import type {
  AnnualAdjustmentExportResult,
  AnnualAdjustmentPreview,
  AnnualAdjustmentRequest,
  AnnualAdjustmentSource,
} from '../../../shared/adjustments/annual/types.ts'
import type { Connection } from '../../app/database/index.ts'
import {
  type PayrollWriteBackState,
  snapshotPayrollWriteBackState,
} from '../../payroll/write-back/index.ts'
import { assertFilesUnchanged, type FileDigests } from '../reviewed-files.ts'

/**
 * The fixed ground of one adjustment. Export and write take `input`, `plan` and `target` from here
 * and not from the request; only `changes`, `exported`, `invalid` and the preview's version move
 * on later.
 */
export interface AnnualAdjustmentSession {
  input: AnnualAdjustmentRequest
  preview: AnnualAdjustmentPreview
  source: AnnualAdjustmentSource
  plan: AnnualAdjustmentPlan
  target: PayrollWriteBackState
  fileBytes: ReadonlyMap<string, Buffer>
  sourceDigests: FileDigests
  /** As the last export fixed them. */
  changes: ActiveSalaryFieldChange[]
  /** For good, once a check has failed. */
  invalid: boolean
  exported?: { result: AnnualAdjustmentExportResult; digests: FileDigests }
}

/**
 * Held in memory alone, so no preview outlives a restart.
 */
export const annualSessions = new Map<string, AnnualAdjustmentSession>()

export function getAnnualSession(reference: PreviewReference): AnnualAdjustmentSession {
  const session = annualSessions.get(reference?.previewId)
  // The version must match exactly: once an export has raised it from 1 to 2, a reference that
  // says 1 is refused.
  if (!session || session.invalid || session.preview.version !== reference.version)
    throw new Error('预览已失效或不属于当前会话，请重新预览并生成核对表')
  return session
}

export function assertAnnualTargetUnchanged(
  db: Connection,
  session: AnnualAdjustmentSession,
  refusal = '来源、单位、工资期、封存状态或工资原值已变化，请重新预览并生成核对表',
) {
  invalidateOnFailure(session, () => {
    if (snapshotPayrollWriteBackState(db).fingerprint !== session.target.fingerprint)
      throw new Error(refusal)
    assertFilesUnchanged(session.sourceDigests, refusal)
  })
}

/**
 * Leaves the database out, so that it can also run after the rows have been written.
 */
export function assertAnnualFilesUnchanged(session: AnnualAdjustmentSession, outputs: FileDigests) {
  invalidateOnFailure(session, () => {
    assertFilesUnchanged(session.sourceDigests, '来源文件已变化，请重新预览并生成')
    assertFilesUnchanged(outputs, '核对文件已变化，请重新预览并生成')
  })
}

/**
 * One failure settles it: the flag stays even if the file or row is put back, and the error goes
 * on to undo a transaction in progress.
 */
function invalidateOnFailure(session: AnnualAdjustmentSession, check: () => void) {
  try {
    check()
  } catch (error) {
    session.invalid = true
    throw error
  }
}
