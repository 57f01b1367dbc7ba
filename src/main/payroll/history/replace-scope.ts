/*
 * Works out which stored records a new delivery for a month replaces and which field
 * configurations remain afterwards. It only plans: the caller does the deleting, so an error
 * thrown here comes before any row is touched. The types to replace are first translated into
 * salary table labels, each stored record is then judged by its label, and finally the
 * configurations of the types that keep rows are joined with the incoming ones.
 */
import { distinct } from '../../../shared/lists.ts'
import {
  type HistoryFieldConfig,
  TEMPORARY_SALARY_TYPE_ID,
} from '../../../shared/payroll/history/history.ts'
import {
  type CategorisedRecord,
  findHistoryFieldConfig,
  historyCategoriesConflict,
  historyRowSalaryTable,
  historySalaryTableOfCategory,
  mergeHistoryColumns,
} from '../../../shared/payroll/history/history-categories.ts'
import { hasSchoolHireCloses } from '../../../shared/payroll/history/school-hire-closes.ts'
import { formatPeriodZh, type Period } from '../../../shared/periods.ts'

interface MonthContent<Entry = CategorisedRecord> {
  records: readonly Entry[]
  configs: readonly HistoryFieldConfig[]
}

/**
 * Which stored records give way to the incoming ones, and the configurations of what the month
 * then holds. Without `replaceIds` all give way, except those of a school-hired close.
 */
export function planReplacement(
  period: Period,
  stored: MonthContent<CategorisedRecord & { id: number }>,
  incoming: MonthContent,
  replaceIds: readonly string[],
): { replacedIds: number[]; configs: HistoryFieldConfig[] } {
  const isSchoolHireClosed = hasSchoolHireCloses(stored.configs)
  if (isSchoolHireClosed) assertNoSchoolHiredRows(incoming)
  const labels = replaceIds.flatMap((id) => labelsOfType(id, incoming, stored.configs))

  const replacedIds: number[] = []
  // The records of this type are skipped in the loop and could not add it themselves, so it is
  // entered beforehand; otherwise its configuration would be lost.
  const keptTypes = new Set(isSchoolHireClosed ? [TEMPORARY_SALARY_TYPE_ID] : [])
  for (const record of stored.records) {
    // Has to come before the scope check, so that a protected record is neither replaced nor able
    // to raise a conflict.
    if (isSchoolHireClosed && record.salaryTypeId === TEMPORARY_SALARY_TYPE_ID) continue
    const label = historyRowSalaryTable(record, stored.configs)
    // Without replaceIds there are no labels to conflict with, so a full replacement passes this
    // check.
    assertScopeIsClear(period, label, labels)
    // The label outranks the type id. If type A is to be replaced and its incoming rows carry
    // label X, a stored row of type B with label X goes as well, while a type A row with another
    // label stays. The id decides only for rows without a label.
    const isInScope = label ? labels.includes(label) : replaceIds.includes(record.salaryTypeId)
    if (isInScope || !replaceIds.length) replacedIds.push(record.id)
    else keptTypes.add(record.salaryTypeId)
  }
  // One remaining row is enough for a type to keep its stored configuration.
  const kept = stored.configs.filter(({ salaryTypeId }) => keptTypes.has(salaryTypeId))
  return { replacedIds, configs: joinConfigs(kept, incoming.configs) }
}

function assertNoSchoolHiredRows({ records, configs }: MonthContent) {
  const labels = [
    ...records.map((record) => historyRowSalaryTable(record, configs)),
    ...configs.map(({ salaryCategory }) => salaryCategory),
  ]
  // Looks at the labels of rows and configurations alike, so a delivery that brings only a
  // configuration and no rows is refused too.
  if (
    labels.some((label) => /校聘|临时/.test(label)) ||
    findHistoryFieldConfig(configs, TEMPORARY_SALARY_TYPE_ID)
  )
    throw new Error('独立校聘月结档案不能由普通历史导入或正式月结覆盖')
}

/** Those of the type's incoming rows; a type without rows goes by its configuration. */
function labelsOfType(
  salaryTypeId: string,
  incoming: MonthContent,
  storedConfigs: readonly HistoryFieldConfig[],
): string[] {
  const labels = incoming.records
    .filter((record) => record.salaryTypeId === salaryTypeId)
    .map((record) => historyRowSalaryTable(record, incoming.configs))
    .filter(Boolean)
  if (labels.length) return distinct(labels)
  // Incoming configurations are put ahead of the stored ones. If no label results, the type can
  // still replace unlabelled rows through its id.
  const config = findHistoryFieldConfig([...incoming.configs, ...storedConfigs], salaryTypeId)
  return [historySalaryTableOfCategory(config?.salaryCategory)].filter(Boolean)
}

function assertScopeIsClear(period: Period, label: string, replacedLabels: readonly string[]) {
  const doubtful = replacedLabels.find((replaced) => historyCategoriesConflict(label, replaced))
  if (doubtful)
    throw new Error(
      `${formatPeriodZh(period)}历史工资类别“${label}”与本次“${doubtful}”无法确定替换范围，请补齐工资类别后重新导入。`,
    )
}

/** A type of which some rows stay keeps the columns of those rows too. */
function joinConfigs(
  kept: readonly HistoryFieldConfig[],
  incoming: readonly HistoryFieldConfig[],
): HistoryFieldConfig[] {
  // If A and B keep rows and A also comes in, B passes through unchanged, while A appears once,
  // with the columns of both its configurations merged.
  const untouched = kept.filter(
    ({ salaryTypeId }) => !findHistoryFieldConfig(incoming, salaryTypeId),
  )
  const widened = incoming.map((config) => {
    const earlier = kept.filter(({ salaryTypeId }) => salaryTypeId === config.salaryTypeId)
    return earlier.length
      ? { ...config, columns: mergeHistoryColumns([config, ...earlier]) }
      : config
  })
  return [...untouched, ...widened]
}
