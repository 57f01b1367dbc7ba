import { findStatusBox, hideStatusLater, showStatus } from '../common/status.ts'
import { SALARY_EXPORT_BOX } from './box.ts'

/** Says in the export's box, if it is still there, what became of the files. */
export default function finishSalaryExport({ ok, text }: { ok: boolean; text: string }) {
  if (!findStatusBox(SALARY_EXPORT_BOX)) return
  showStatus(SALARY_EXPORT_BOX, text, ok ? 'ok' : 'err')
  hideStatusLater(SALARY_EXPORT_BOX, 15_000)
}
