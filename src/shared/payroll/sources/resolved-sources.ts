import type { MonthlySourceDetection } from '../../import-folder/import-watcher.ts'
import type { SourceFileVersion, SourceVersionKind } from './sources.ts'

/** The files that a month is made from. */
export type ResolvedSources = Record<SourceVersionKind, { path?: string; name?: string }> & {
  furtherTaxPaths: string[]
}

/**
 * The file in the import folder, else the month's current version. That one also counts when the
 * user has switched back to it from that very file.
 */
export function resolveSources(
  monthKey: string,
  versions: readonly SourceFileVersion[],
  detected: Partial<MonthlySourceDetection> = {},
): ResolvedSources {
  function resolve(kind: SourceVersionKind, path?: string, name?: string) {
    if (path && !detected.setAside?.[kind].includes(monthKey)) return { path, name }
    const version = versions.find((one) => one.kind === kind && one.status === 'current')
    return version
      ? { path: version.archivePath || version.filePath || undefined, name: version.fileName }
      : {}
  }
  return {
    salary: resolve('salary', detected.salaryWorkbookPath, detected.salaryWorkbookName),
    social: resolve(
      'social',
      detected.socialSecurityWorkbookPath,
      detected.socialSecurityWorkbookName,
    ),
    tax: resolve('tax', detected.taxWorkbookPath, detected.taxWorkbookName),
    furtherTaxPaths: (detected.furtherTaxWorkbooks ?? [])
      .filter(({ setAside }) => !setAside.includes(monthKey))
      .map(({ path }) => path),
  }
}
