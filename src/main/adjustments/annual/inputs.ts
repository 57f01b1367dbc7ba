import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { BuiltinTemplateFiles } from '../../../shared/adjustments/annual/declarations.ts'
import type { AnnualAdjustmentRequest } from '../../../shared/adjustments/annual/types.ts'
import { isDevIsolationMode } from '../../app/development/index.ts'
import { tempRootPath } from '../../app/instance/index.ts'
import { resolveBuiltinTemplatePath } from './templates.ts'

const ANNUAL_SOURCE_KEYS = [
  'salaryWorkbookPath',
  'housingAccountWorkbookPath',
  'socialBaseTemplatePath',
  'housingTemplatePath',
] as const

/** Keeps the files that this adjustment reads, and adds the built-in templates. */
export function normalizeAnnualRequest(request: AnnualAdjustmentRequest): AnnualAdjustmentRequest {
  const { dataSourceMode, salaryWorkbookPath, housingAccountWorkbookPath } = request
  const { socialBase, housingFund } = BuiltinTemplateFiles
  const includeHousing = request.includeHousing !== false
  return {
    dataSourceMode,
    includeHousing,
    socialBaseTemplatePath:
      request.socialBaseTemplatePath || resolveBuiltinTemplatePath(socialBase),
    ...(dataSourceMode === 'salary-workbook' && { salaryWorkbookPath }),
    ...(includeHousing && {
      housingAccountWorkbookPath,
      housingTemplatePath: request.housingTemplatePath || resolveBuiltinTemplatePath(housingFund),
    }),
  }
}

export function sourcePathsOf(input: AnnualAdjustmentRequest): string[] {
  return ANNUAL_SOURCE_KEYS.flatMap((key) => input[key] || [])
}

/** Runs the work on copies of the captured bytes, whatever has become of the files since. */
export async function withMaterializedAnnualSources<Result>(
  input: AnnualAdjustmentRequest,
  fileBytes: ReadonlyMap<string, Buffer>,
  work: (copies: AnnualAdjustmentRequest) => Promise<Result>,
): Promise<Result> {
  // A developer's run may read nothing outside its own folder.
  const parent = isDevIsolationMode() ? tempRootPath() : tmpdir()
  const folder = await mkdtemp(path.join(parent, 'annual-adjustment-snapshot-'))
  try {
    const copies = { ...input }
    for (const key of ANNUAL_SOURCE_KEYS) {
      const original = input[key] ?? ''
      const bytes = fileBytes.get(original)
      if (!bytes) continue
      const copy = path.join(folder, key, path.basename(original))
      await mkdir(path.dirname(copy))
      await writeFile(copy, bytes)
      copies[key] = copy
    }
    return await work(copies)
  } finally {
    // Copies that stay behind must not hide how the work ended.
    await rm(folder, { recursive: true, force: true, maxRetries: 5 }).catch(() => {})
  }
}
