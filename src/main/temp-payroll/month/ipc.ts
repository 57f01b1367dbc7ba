import { requests } from '../../../shared/requests/index.ts'
import { handle } from '../../app/requests/index.ts'
import { resolveImportFolderFileName } from '../import/index.ts'
import { closeTemporaryPayrollMonth } from './close.ts'
import { reconcileTemporaryPayrollExclusive } from './reconcile.ts'
import { confirmTemporaryPayrollTaxAndGenerate, previewTemporaryPayrollTax } from './tax-review.ts'

export function registerTemporaryMonthIpc() {
  handle(requests.reconcileTemporaryPayroll, (period, fileName) =>
    reconcileTemporaryPayrollExclusive(period, resolveImportFolderFileName(fileName)),
  )
  handle(requests.previewTemporaryPayrollTax, previewTemporaryPayrollTax)
  handle(requests.generateTemporaryPayrollAccounting, confirmTemporaryPayrollTaxAndGenerate)
  handle(requests.closeTemporaryPayrollMonth, closeTemporaryPayrollMonth)
}
