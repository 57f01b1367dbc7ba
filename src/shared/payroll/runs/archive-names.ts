/** What the files of a closed month are called in its folder. */

import { fileNameOf } from '../../text.ts'
import { receivedFileName } from '../sources/sources.ts'
import type { MonthlyPayrollRun } from './runs.ts'

/** Such as 社保_20250331_社保未申报汇总.xlsx. */
export function archiveFileName(label: string, compactDate: string, baseName: string): string {
  return `${label}_${compactDate}_${cleanedName(baseName)}`
}

/** The copies that the close made of one of the run's source files, in the order of the labels. */
export function findArchiveCopies(
  { archiveManifest }: MonthlyPayrollRun,
  sourcePath: string | null,
  labels: readonly string[],
): string[] {
  if (!sourcePath) return []
  const baseName = fileNameOf(sourcePath)
  return labels.flatMap((label) =>
    archiveManifest.filter((copy) => matchesArchiveFileName(fileNameOf(copy), label, baseName)),
  )
}

/** Where a print job finds the run's workbook and tax file, before and after the close. */
export function runPrintSources(run?: MonthlyPayrollRun, salaryPath?: string, taxPath?: string) {
  const placesOf = (file: string | undefined, source: string | null, labels: string[]) => {
    const copies = run ? findArchiveCopies(run, source, labels) : []
    // By then the next month's file may lie at the old place, under the same name.
    return run?.archivedAt && copies.length ? copies : [file ?? [], copies].flat()
  }
  const [salaryWorkbookPath, ...salaryWorkbookFallbackPaths] = placesOf(
    salaryPath,
    run?.sourceSalaryPath ?? null,
    ['写入个税工资表', '工资表'],
  )
  const [taxWorkbookPath, ...taxWorkbookFallbackPaths] = placesOf(
    taxPath,
    run?.sourceTaxPath ?? null,
    ['个税'],
  )
  return {
    salaryWorkbookPath,
    salaryWorkbookFallbackPaths,
    taxWorkbookPath,
    taxWorkbookFallbackPaths,
  }
}

/**
 * Also knows the names that earlier versions gave, and the number that a copy gets where another one
 * has its name.
 */
export function matchesArchiveFileName(fileName: string, label: string, baseName: string): boolean {
  const spellings = [fileName, fileName.replace(/_\d+(?=\.[^.]+$)/, '')]
  const isNamed = (prefix: string, name: string) =>
    spellings.some((one) => one.startsWith(`${prefix}_`) && one.endsWith(`_${name}`))
  return (
    isNamed(label, baseName) ||
    isNamed(label, cleanedName(baseName)) ||
    isNamed(`工资报账月结_${label}`, baseName)
  )
}

function cleanedName(baseName: string) {
  const name = receivedFileName(baseName)
    .replace(/工资报账(月结)?[_-]?/g, '')
    .replace(/_+/g, '_')
    .replace(/^[_-]+/, '')
  return /^(\.[^.]+)?$/.test(name) ? `文件${name}` : name
}
