/*
 * Connects the month-end requests of temporary payroll to the functions that carry them out:
 * reconciling, previewing the tax, confirming it with the accounting package, and closing.
 * Arguments go through as they came, except that reconciling first turns the declaration it was
 * sent into a path.
 */
import { isAbsolute } from 'node:path'
import { requests } from '../../../shared/requests/index.ts'
import { assertInsideBusinessRoots } from '../../app/instance/index.ts'
import { handle } from '../../app/requests/index.ts'
import { resolveImportFolderFileName } from '../import/index.ts'
import { closeTemporaryPayrollMonth } from './close.ts'
import { reconcileTemporaryPayrollExclusive } from './reconcile.ts'
import { confirmTemporaryPayrollTaxAndGenerate, previewTemporaryPayrollTax } from './tax-review.ts'

export function registerTemporaryMonthIpc() {
  handle(requests.reconcileTemporaryPayroll, (period, declaration) =>
    reconcileTemporaryPayrollExclusive(period, declarationPathOf(declaration)),
  )
  handle(requests.previewTemporaryPayrollTax, previewTemporaryPayrollTax)
  handle(requests.generateTemporaryPayrollAccounting, confirmTemporaryPayrollTaxAndGenerate)
  handle(requests.closeTemporaryPayrollMonth, closeTemporaryPayrollMonth)
}

function declarationPathOf(declaration: unknown) {
  // A bare file name, like any value that is no string, goes to the import folder's resolver. Only
  // an absolute path is held against the business roots and then used as given.
  if (typeof declaration !== 'string' || !isAbsolute(declaration))
    return resolveImportFolderFileName(declaration)
  assertInsideBusinessRoots(declaration, '社保文件')
  return declaration
}
