/*
 * Connects the preview and commit requests to the import. Each resolves its source to a path
 * first, and both must arrive at the same path, or the commit refuses the preview.
 */
import { requests } from '../../../shared/requests/index.ts'
import { handle } from '../../app/requests/index.ts'
import { commitTemporaryPayrollImport, previewTemporaryPayrollImport } from './import.ts'
import { resolveTemporaryPayrollSourcePath } from './source-path.ts'

export function registerTemporaryImportIpc() {
  handle(requests.previewTemporaryPayrollImport, async (source, period) =>
    previewTemporaryPayrollImport(await resolveTemporaryPayrollSourcePath(source), period),
  )
  handle(requests.commitTemporaryPayrollImport, async (source, period, confirmation) =>
    commitTemporaryPayrollImport(
      await resolveTemporaryPayrollSourcePath(source),
      period,
      confirmation,
    ),
  )
}
