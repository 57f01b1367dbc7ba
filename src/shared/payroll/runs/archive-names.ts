/** What the files of a closed month are called in its folder. */

import { fileNameOf } from '../../text.ts'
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

/** Where a print job finds the run's workbook and tax file once the close has moved them. */
export function archivedPrintSources(run?: MonthlyPayrollRun) {
  return {
    salaryWorkbookFallbackPaths: run
      ? findArchiveCopies(run, run.sourceSalaryPath, ['写入个税工资表', '工资表'])
      : [],
    taxWorkbookFallbackPaths: run ? findArchiveCopies(run, run.sourceTaxPath, ['个税']) : [],
  }
}

/** Also knows the names that earlier versions gave. */
export function matchesArchiveFileName(fileName: string, label: string, baseName: string): boolean {
  const isNamed = (prefix: string, name: string) =>
    fileName.startsWith(`${prefix}_`) && fileName.endsWith(`_${name}`)
  return (
    isNamed(label, baseName) ||
    isNamed(label, cleanedName(baseName)) ||
    isNamed(`工资报账月结_${label}`, baseName)
  )
}

function cleanedName(baseName: string) {
  const name = baseName
    .replace(/工资报账(月结)?[_-]?/g, '')
    .replace(/_+/g, '_')
    .replace(/^[_-]+/, '')
  return /^(\.[^.]+)?$/.test(name) ? `文件${name}` : name
}
