import { mkdirSync } from 'node:fs'
import path from 'node:path'
import type { ImportWorkbookSheet } from '../../../shared/payroll/outputs/report.ts'
import { firstFreePath } from '../../app/files.ts'
import { buildWorkbook, saveWorkbook, workbookExtensionOf } from '../../workbooks/index.ts'

/** Writes an import file under the wanted path or the first free one like it, and answers that. */
export async function writeRunOutputFile(
  wantedPath: string,
  sheets: readonly ImportWorkbookSheet[],
): Promise<string> {
  const bytes = await buildImportWorkbook(wantedPath, sheets)
  const { dir, base } = path.parse(wantedPath)
  mkdirSync(dir, { recursive: true })
  // Nothing waits between choosing the name and taking it.
  const file = firstFreePath(dir, base, (number) => `(${number - 1})`)
  saveWorkbook(file, bytes)
  return file
}

/** In the format that the file's name promises. */
export function buildImportWorkbook(
  fileName: string,
  sheets: readonly ImportWorkbookSheet[],
): Promise<Buffer> {
  return buildWorkbook(
    sheets.map(({ name, aoa }) => ({ name, rows: aoa })),
    workbookExtensionOf(fileName),
  )
}

export function isWorkbookPath(file: string): boolean {
  return /\.xlsx?$/i.test(file)
}
