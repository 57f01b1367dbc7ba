/*
 * Brings the many spellings of a salary category down to comparable labels and uses them to choose
 * and merge field configurations. Codes and blanks are stripped first, in one place, so that
 * labels from the portal, from rows and from configurations can meet. A row's label comes from its
 * own values where possible and from the configuration of its salary type last.
 */
import { toTrimmedText, withoutBlanks } from '../../text.ts'
import {
  type HistoryFieldColumn,
  type HistoryFieldConfig,
  type HistorySalaryRecordInput,
  TEMPORARY_SALARY_TYPE_ID,
} from './history.ts'

export type CategorisedRecord = Pick<
  HistorySalaryRecordInput,
  'salaryTypeId' | 'salaryCategory' | 'values' | 'rawValues'
>

const chineseOrder = new Intl.Collator('zh-CN')

/** The label by which rows replace each other: "002事业" gives 事业, "在职工资" gives 在职. */
export function historySalaryTableOfCategory(category: unknown): string {
  const name = withoutCategoryCode(category)
  // A bare code such as “002” names nothing and gives an empty label, which lets
  // `historyRowSalaryTable` go on to its next source.
  return /^\d*$/.test(name) ? '' : name.replace(/^(在职|退休|其他|临时)工资$/, '$1')
}

/** The portal's rows may hold a bare code as their category, and its name beside it. */
export function historySalaryCategoryName(
  category: string,
  rawValues: Record<string, unknown>,
): string {
  const names = [rawValues.saltype_name, rawValues.saltype_codename, category]
  return names.map(toTrimmedText).find(Boolean) ?? ''
}

export function historyRowSalaryTable(
  { salaryTypeId, salaryCategory, values, rawValues }: CategorisedRecord,
  configs: readonly HistoryFieldConfig[],
): string {
  // The temporary type decides alone, whatever category the row's values name.
  if (salaryTypeId === TEMPORARY_SALARY_TYPE_ID) return '临时'
  const categories = [
    values.工资类别名称,
    historySalaryCategoryName(salaryCategory, rawValues),
    findHistoryFieldConfig(configs, salaryTypeId)?.salaryCategory,
  ]
  return categories.map(historySalaryTableOfCategory).find(Boolean) ?? ''
}

/** Two labels that may or may not mean the same people, such as 在职 and 事业. */
export function historyCategoriesConflict(a: string, b: string): boolean {
  if (!a || !b || a === b) return false
  // One label must be a general one and both of the same kind. 在职 and 事业 conflict, as 事业 counts as
  // 在职; 退休 and 事业 do not, nor do two specific labels.
  return [a, b].some((label) => /^(在职|退休|其他)$/.test(label)) && kindOf(a) === kindOf(b)
}

export function findHistoryFieldConfig(
  configs: readonly HistoryFieldConfig[],
  salaryTypeId: string,
): HistoryFieldConfig | undefined {
  return configs.find((config) => config.salaryTypeId === salaryTypeId)
}

export function mergeHistoryColumns(configs: readonly HistoryFieldConfig[]): HistoryFieldColumn[] {
  const merged = new Map<string, HistoryFieldColumn>()
  for (const column of configs.flatMap(({ columns }) => columns)) {
    // Columns are the same only if code and name both agree; the first configuration's column is
    // kept.
    const key = `${column.code}\n${column.name}`
    if (!merged.has(key)) merged.set(key, column)
  }
  return [...merged.values()].sort(compareHistoryColumns)
}

export function compareHistoryColumns(
  a: Pick<HistoryFieldColumn, 'order' | 'name'>,
  b: Pick<HistoryFieldColumn, 'order' | 'name'>,
): number {
  // Equal orders give 0, which hands the choice to the names.
  return a.order - b.order || chineseOrder.compare(a.name, b.name)
}

/** The configurations of a category; where none bears its name, those of the given types. */
export function filterHistoryRowsByCategory(
  configs: readonly HistoryFieldConfig[],
  category: string,
  salaryTypeIds: readonly string[],
): readonly HistoryFieldConfig[] {
  const wanted = withoutCategoryCode(category)
  // No category means no filter, so all configurations come back.
  if (!wanted) return configs
  const named = configs.filter((config) => withoutCategoryCode(config.salaryCategory) === wanted)
  return named.length
    ? named
    : configs.filter((config) => salaryTypeIds.includes(config.salaryTypeId))
}

function withoutCategoryCode(category: unknown): string {
  // “[1]002事业” loses both codes. The lookahead spares a bare “002”, which would otherwise become
  // empty and, in `filterHistoryRowsByCategory`, select everything.
  return withoutBlanks(category)
    .replace(/^\[\d+\]/, '')
    .replace(/^\d{3}(?=\D)/, '')
}

function kindOf(label: string) {
  // The order matters where words meet: 退休遗属 is 其他, not 退休. A label with none of these words
  // counts as 在职.
  if (label.includes('临时')) return '临时'
  if (/其他|遗属|遗补/.test(label)) return '其他'
  return /退休|离休/.test(label) ? '退休' : '在职'
}
