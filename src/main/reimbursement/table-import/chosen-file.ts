import path from 'node:path'
import { shell } from '../../app/environment.ts'
import {
  ensureDataOutputDir,
  getDataRootDir,
  resolveCheckedPath,
} from '../../app/instance/index.ts'
import { assertPathInAllowedRoots, invoiceFileRoots } from '../files.ts'

/** The one file outside the business folders that a page may name: the user has just chosen it. */
let chosenFile: string | undefined

/** Nothing when the user cancelled. */
export async function chooseImportFile(): Promise<string | undefined> {
  const [filePath] = await shell().showOpenDialog({
    title: '选择要导入的 Excel 文件',
    filters: [{ name: 'Excel 工作簿', extensions: ['xlsx'] }],
  })
  if (!filePath) return undefined
  chosenFile = resolveCheckedPath(filePath)
  return chosenFile
}

export function forgetChosenImportFile(filePath: string) {
  if (isChosen(filePath)) chosenFile = undefined
}

/** Answers the path resolved. */
export function assertImportWorkbookPath(filePath: string): string {
  const file = resolveCheckedPath(filePath)
  if (path.extname(file).toLowerCase() !== '.xlsx') throw new Error('仅支持导入 .xlsx 文件')
  if (isChosen(file)) return file
  const roots = [getDataRootDir(), ...invoiceFileRoots(), ensureDataOutputDir()]
  return assertPathInAllowedRoots(file, roots, '导入文件')
}

function isChosen(filePath: string): boolean {
  return resolveCheckedPath(filePath).toLowerCase() === chosenFile?.toLowerCase()
}
