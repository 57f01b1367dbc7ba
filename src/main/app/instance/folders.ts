import { existsSync, mkdirSync } from 'node:fs'
import path from 'node:path'
import { payrollPeriodKey } from '../../../shared/periods.ts'
import { now } from '../clock.ts'
import { assertDevIsolatedPath, guardDevIsolatedPath } from '../development/index.ts'
import { firstFreePath } from '../files.ts'
import { appInstance } from './instance.ts'
import { isPathInside, safeFileName } from './paths.ts'

export function ensureBusinessFolders() {
  const instance = appInstance()
  const folders = [
    instance.dataRoot,
    instance.installRoot,
    instance.businessImportRoot,
    instance.importFolder,
    importedFolder(),
    importFailedFolder(),
    downloadPendingFolder(),
    pendingConfirmFolder(),
    instance.salaryOutputRoot,
    instance.dataOutputRoot,
    instance.tempRoot,
    automationDebugFolder(),
  ]
  folders.forEach(ensured)
}

/** Where files go that were imported successfully. */
export const importedFolder = () => importFolderPath('已导入')
export const importFailedFolder = () => importFolderPath('导入失败')
/** Downloads from embedded sites, until someone has recognised what they are. */
export const downloadPendingFolder = () => importFolderPath('下载待识别')
export const pendingConfirmFolder = () => importFolderPath('待确认')
export const automationDebugFolder = () => dataRootPath('debug', 'automation')

export function dataRootPath(...segments: string[]): string {
  return guardDevIsolatedPath(path.join(appInstance().dataRoot, ...segments))
}

export function importFolderPath(...segments: string[]): string {
  return guardDevIsolatedPath(path.join(appInstance().importFolder, ...segments))
}

export function dataOutputPath(...segments: string[]): string {
  return guardDevIsolatedPath(path.join(appInstance().dataOutputRoot, ...segments))
}

export function tempRootPath(...segments: string[]): string {
  return guardDevIsolatedPath(path.join(appInstance().tempRoot, ...segments))
}

/** The first free path for the file in the output folder: 报表.xlsx, 报表(2).xlsx, 报表(3).xlsx … */
export function uniqueDataOutputPath(fileName: string): string {
  const file = firstFreePath(dataOutputPath(), safeFileName(fileName), (number) => `(${number})`)
  return guardDevIsolatedPath(file)
}

export function salaryOutputPeriodPath(
  year?: number,
  month?: number,
  ...segments: string[]
): string {
  const { salaryOutputRoot } = appInstance()
  return guardDevIsolatedPath(path.join(salaryOutputRoot, periodFolder(year, month), ...segments))
}

/** The month's folder, also where earlier versions kept it; the new place when there is neither. */
export function resolveSalaryOutputPeriodFolder(year?: number, month?: number): string {
  const folder = salaryOutputPeriodPath(year, month)
  const { legacySalaryOutputRoot } = appInstance()
  const legacyFolder = guardDevIsolatedPath(
    path.join(legacySalaryOutputRoot, periodFolder(year, month)),
  )
  return !existsSync(folder) && existsSync(legacyFolder) ? legacyFolder : folder
}

export function tempPeriodPath(year?: number, month?: number, ...segments: string[]): string {
  return tempRootPath('工资报账', periodFolder(year, month), ...segments)
}

/** False for the other installation's folders too, to which a restored database may point. */
export function isInsideBusinessRoots(target: string): boolean {
  const instance = appInstance()
  const roots = [
    instance.dataRoot,
    instance.businessImportRoot,
    instance.importFolder,
    instance.salaryOutputRoot,
    instance.dataOutputRoot,
    instance.legacySalaryOutputRoot,
    instance.tempRoot,
  ]
  return roots.some((root) => isPathInside(target, root))
}

export function assertInsideBusinessRoots(target: string, label = '文件') {
  assertDevIsolatedPath(target)
  if (!isInsideBusinessRoots(target))
    throw new Error(
      `${label}路径不在业务目录内，已拒绝读取：${target}。允许的根目录：数据目录、数据导入、工资数据、数据输出、temp`,
    )
}

export const getDataRootDir = () => ensured(resolveCheckedPath(appInstance().dataRoot))
const getBusinessImportRootDir = () => ensured(resolveCheckedPath(appInstance().businessImportRoot))
/** The folder in which new invoices are looked for. */
export const getWatchDir = getBusinessImportRootDir
export const getInvoiceFilesDir = () => ensured(dataRootPath('invoice_files'))
export const ensureDataOutputDir = () => ensured(resolveCheckedPath(appInstance().dataOutputRoot))

export function dataOutputFilePath(fileName: string): string {
  ensureDataOutputDir()
  return uniqueDataOutputPath(fileName)
}

export function resolveCheckedPath(value: unknown): string {
  return guardDevIsolatedPath(path.resolve(String(value ?? '')))
}

export function isInsideOrEqual(target: string, root: string): boolean {
  if (!target || !root) return false
  return isPathInside(resolveCheckedPath(target), resolveCheckedPath(root))
}

function periodFolder(year = now().getFullYear(), month = now().getMonth() + 1): string {
  return payrollPeriodKey({ year, month })
}

function ensured(folder: string): string {
  mkdirSync(guardDevIsolatedPath(folder), { recursive: true })
  return folder
}
