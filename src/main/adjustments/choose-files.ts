/*
 * Lets the user pick xls or xlsx files and answers their paths with the bare file names. The
 * dialog opens in the import folder if that can be determined.
 */
import { basename } from 'node:path'
import type { ExcelFileChoice, ExcelFileRequest } from '../../shared/adjustments/files.ts'
import { shell } from '../app/environment.ts'
import { importFolderPath } from '../app/instance/index.ts'

/** The Excel chooser of all pages; null when nothing was chosen. */
export async function chooseExcelFiles(
  request?: ExcelFileRequest,
): Promise<ExcelFileChoice[] | null> {
  // An empty title also gets the default, and one file is chosen unless `multi` is set.
  const paths = await shell().showOpenDialog({
    title: request?.title || '选择 Excel 文件',
    defaultPath: startFolder(),
    filters: [{ name: 'Excel 文件', extensions: ['xls', 'xlsx'] }],
    chooses: request?.multi ? 'files' : 'file',
  })
  return paths.length ? paths.map((filePath) => ({ filePath, fileName: basename(filePath) })) : null
}

function startFolder() {
  try {
    return importFolderPath()
  } catch {
    // The dialog does without one.
    return undefined
  }
}
