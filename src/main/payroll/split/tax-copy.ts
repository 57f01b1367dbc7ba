import { validateMonthlyPayrollSourcePeriods } from '../../../shared/payroll/sources/source-periods.ts'
import type { ParsedTaxFile } from '../../../shared/payroll/sources/sources.ts'
import type { Period } from '../../../shared/periods.ts'
import { getDatabaseSync } from '../../app/database/index.ts'
import {
  hashSourceFile,
  listMonthlyPayrollSourceVersions,
  parseTaxWorkbook,
} from '../sources/index.ts'

/** `none`: the month has no tax file. `unclear`: it has several, or no copy was kept. */
export type TaxCopyTrouble = 'none' | 'unclear' | 'changed' | 'changed-while-read'

/** Reads our own copy of the month's current tax file, or says why it can't be relied on. */
export async function readCurrentTaxCopy(period: Period): Promise<ParsedTaxFile | TaxCopyTrouble> {
  const [version, second] = listMonthlyPayrollSourceVersions(getDatabaseSync(), period).filter(
    ({ kind, status }) => kind === 'tax' && status === 'current',
  )
  if (!version) return 'none'
  const { archivePath, sha256 } = version
  if (second || !archivePath) return 'unclear'

  const isIntact = async () => (await hashSourceFile(archivePath)).sha256 === sha256
  if (!(await isIntact())) return 'changed'
  const tax = await parseTaxWorkbook(archivePath)
  validateMonthlyPayrollSourcePeriods(period, undefined, tax)
  return (await isIntact()) ? tax : 'changed-while-read'
}
