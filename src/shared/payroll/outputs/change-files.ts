/** What the change files of the active and the retired staff have in common. */

import type { UnitSettings } from '../../app/settings.ts'
import { formatPeriodZh, type Period, previousPayrollPeriod } from '../../periods.ts'
import type { ImportWorkbookSheet, ReportSheet } from './report.ts'

export interface ChangeImportFiles {
  /** The data sheets, then the lookup sheets; none when there is nothing to import. */
  workbookSheets: ImportWorkbookSheet[]
  reportSheet: ReportSheet | null
  warnings: string[]
  /** Told for the retirees only: the previous month is not in the archive. */
  baselineMissing?: boolean
}

export interface ChangeFileContext {
  period: Period
  unit: Pick<UnitSettings, 'unitImportCode' | 'unitFullName'>
}

export function withoutChangeFiles(warnings: string[] = []): ChangeImportFiles {
  return { workbookSheets: [], reportSheet: null, warnings }
}

export function previousMonthLabel(period: Period): string {
  return formatPeriodZh(previousPayrollPeriod(period))
}

/** One warning that names all the people, as the clerk must see to each; none when there are none. */
export function warnAbout(
  subject: string,
  people: readonly { name: string; idCard: string }[],
  finding: string,
): string[] {
  const names = people.map(({ name, idCard }) => name || idCard)
  return names.length ? [`${subject}：${names.join('、')} ${finding}`] : []
}
