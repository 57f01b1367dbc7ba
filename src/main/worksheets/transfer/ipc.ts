/*
 * Ties four requests to their handlers: moving a person's rows from 在职工资 to 退休工资, undoing such a
 * move, and a preview for each of the two.
 */
import { requests } from '../../../shared/requests/index.ts'
import { handle } from '../../app/requests/index.ts'
import { previewRetirementRevert, revertRetirementTransfer } from './revert.ts'
import { previewRetirementTransfer, transferActiveEmployeeToRetired } from './transfer.ts'

export function registerRetirementIpc() {
  handle(requests.previewActiveRetirementTransfer, previewRetirementTransfer)
  handle(requests.retireActiveEmployee, transferActiveEmployeeToRetired)
  handle(requests.previewActiveRetirementRevert, previewRetirementRevert)
  handle(requests.revertActiveRetirement, revertRetirementTransfer)
}
