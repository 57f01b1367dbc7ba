import type { UnitSettings } from '../../shared/app/settings.ts'
import type { PersonnelExpensePlanPrefill } from '../../shared/import-folder/personnel-funding.ts'
import { rowsOfUnit } from '../../shared/portal/units.ts'
import { withoutBlanks } from '../../shared/text.ts'

/** Narrows a funding table of many units to the own one; when none matches, all of them stay. */
export function filterPersonnelExpensePlanRows(
  prefill: PersonnelExpensePlanPrefill,
  { unitImportCode, unitFullName }: UnitSettings,
): PersonnelExpensePlanPrefill {
  if (!prefill.ok || prefill.rows.length <= 1) return prefill
  const ownCode = withoutBlanks(unitImportCode)
  const rows = rowsOfUnit(
    prefill.rows,
    ({ budgetCode }) => ownCode !== '' && withoutBlanks(budgetCode) === ownCode,
    ({ unitName }) => unitName,
    unitFullName,
  )
  if (!rows.length) return prefill
  const note = `已按单位设置过滤为 ${rows.length} 个单位`
  return { ...prefill, rows, message: [prefill.message, note].filter(Boolean).join('；') }
}
