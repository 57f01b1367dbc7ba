/*
 * Registers the request handlers for corrections, insurance assessment and annual adjustment in
 * one call, and binds the annual file chooser itself, since that is a single plain handler.
 */
import { requests } from '../../shared/requests/index.ts'
import { handle } from '../app/requests/index.ts'
import { registerAnnualAdjustmentIpc } from './annual/ipc.ts'
import { registerInsuranceAssessmentIpc } from './assessment/ipc.ts'
import { chooseExcelFiles } from './choose-files.ts'
import { registerCorrectionsIpc } from './corrections/ipc.ts'

export function registerAdjustmentsIpc() {
  registerCorrectionsIpc()
  handle(requests.chooseAnnualAdjustmentFiles, chooseExcelFiles)
  registerInsuranceAssessmentIpc()
  registerAnnualAdjustmentIpc()
}
