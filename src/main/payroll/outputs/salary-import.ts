import { normalizeIdCardKey } from '../../../shared/identity.ts'
import type { ImportWorkbookSheet } from '../../../shared/payroll/outputs/report.ts'
import { buildSalaryImportSheets } from '../../../shared/payroll/outputs/salary-import.ts'
import type { ParsedSalaryWorkbook } from '../../../shared/payroll/sources/sources.ts'
import { loadSalaryImportTemplateRow } from '../runs/index.ts'

interface SalaryImportOptions {
  /** All fields when absent. */
  includedFields?: Iterable<string>
  /** All people when absent. */
  includedIdCards?: Iterable<string>
  /** The number under which 在职工资 knows a person of the workbook. */
  resolveIdCard?: (idCard: string) => string
}

/** The salary import that carries a salary workbook's amounts to the portal; empty for nobody. */
export function buildIntegratedSalaryImportSheets(
  { activePeople }: Pick<ParsedSalaryWorkbook, 'activePeople'>,
  { includedFields, includedIdCards, resolveIdCard = normalizeIdCardKey }: SalaryImportOptions = {},
): ImportWorkbookSheet[] {
  if (!activePeople.length) return []
  const template = loadSalaryImportTemplateRow()
  const included = includedIdCards && new Set([...includedIdCards].map(normalizeIdCardKey))
  const people = activePeople.flatMap((person) => {
    const idCard = resolveIdCard(person.idCard)
    const isIncluded =
      !included || [person.idCard, idCard].some((id) => included.has(normalizeIdCardKey(id)))
    return isIncluded ? { ...person, idCard } : []
  })
  return people.length ? buildSalaryImportSheets(template, people, includedFields) : []
}
