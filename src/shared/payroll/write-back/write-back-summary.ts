/** What the month page is told of a plan, and what the salary import file is limited to. */

import { distinct } from '../../lists.ts'
import { formatMoneyZh } from '../../money.ts'
import { SALARY_IMPORT_FIELD_COLUMNS } from '../outputs/salary-import.ts'
import { formatIdentityReviewItem } from '../tables/identity-review.ts'
import { batchCodeOfRow, idCardBatchKey } from '../tables/salary-people.ts'
import type {
  SalaryImportScope,
  SalaryWriteBackChange,
  SalaryWriteBackManualItem,
  SalaryWriteBackPlan,
  WriteBackSummary,
} from './write-back.ts'
import type { SalaryRowUpdate } from './write-back-updates.ts'

/**
 * The order of these keys also sets the order of the fields in an import scope.
 */
export const ACTIVE_SALARY_ITEM_FIELDS = Object.keys(SALARY_IMPORT_FIELD_COLUMNS)

/**
 * Also limits the examples in the table comparison, so a change here shows in both places.
 */
export const EXAMPLE_COUNT = 5

/**
 * Counts cover the whole plan, while the example lists are cut to EXAMPLE_COUNT. A person with
 * several changes counts once in personCount but several times in syncableCount.
 */
export function summarizeWriteBackPlan(
  plan: SalaryWriteBackPlan,
  flags: {
    requiresConfirmation: boolean
    /**
     * Counts as false when left out.
     */
    requiresIdentityConfirmation?: boolean
    applied: boolean
  },
): WriteBackSummary {
  const { changes, manual, identityReviews } = plan
  // Blocked reviews are separated so that they can head the examples; otherwise confirmable ones
  // could fill the few places and hide them.
  const blocked = identityReviews.filter(({ confirmable }) => !confirmable)
  const confirmable = identityReviews.filter(({ confirmable }) => confirmable)
  const scope = salaryImportScopeFromChanges(plan)
  return {
    requiresConfirmation: flags.requiresConfirmation,
    requiresIdentityConfirmation: flags.requiresIdentityConfirmation ?? false,
    applied: flags.applied,
    syncableCount: changes.length,
    manualCount: manual.length,
    identityReviewCount: identityReviews.length,
    identityConfirmableCount: confirmable.length,
    identityBlockedCount: blocked.length,
    personCount: new Set(changes.map(({ idCard }) => idCard)).size,
    examples: changes.slice(0, EXAMPLE_COUNT).map(formatWriteBackChange),
    manualExamples: manual.slice(0, EXAMPLE_COUNT).map(formatManualWriteBackItem),
    identityReviewExamples: [...blocked, ...confirmable]
      .slice(0, EXAMPLE_COUNT)
      .map(formatIdentityReviewItem),
    salaryImportFields: scope.fields,
    salaryImportIdCards: scope.idCards,
  }
}

/** What was written, and what a second plan still leaves to be done by hand. */
export function appliedWriteBackSummary(
  applied: SalaryWriteBackPlan,
  { manual }: SalaryWriteBackPlan,
): WriteBackSummary {
  // Changes and reviews are those of the applied plan; only its manual items give way to those of
  // the second plan.
  return summarizeWriteBackPlan(
    { ...applied, manual },
    { requiresConfirmation: false, applied: true },
  )
}

/** Tax and back pay have files of their own, so whoever has no other change stays out. */
export function salaryImportScopeFromChanges(plan: SalaryWriteBackPlan): SalaryImportScope {
  // The worksheet is checked as well as the field, because plans for other salary tables may be
  // merged into the same list.
  const changes = plan.changes.filter(
    ({ worksheetName, fieldName }) =>
      worksheetName === '在职工资' && ACTIVE_SALARY_ITEM_FIELDS.includes(fieldName),
  )
  const changedFields = new Set(changes.map(({ fieldName }) => fieldName))
  // Filtering the constant list, not the changes, keeps the column order whatever order the
  // changes came in.
  return {
    fields: ACTIVE_SALARY_ITEM_FIELDS.filter((field) => changedFields.has(field)),
    idCards: distinct(changes.map(({ idCard }) => idCard)),
  }
}

/** Also tells the batch that an amount has left, which the tables no longer do. */
export function changedItemFieldsByRow(
  updates: readonly SalaryRowUpdate[],
): Record<string, string[]> {
  const changed = updates.flatMap(({ worksheetName, before, values }) => {
    // Tests for presence, not for a nonzero value: an update of 岗位工资 to 0 must be listed as well,
    // since that is how an amount leaves a batch.
    const fields = ACTIVE_SALARY_ITEM_FIELDS.filter((field) => field in values)
    const key = idCardBatchKey(before.证件号码, batchCodeOfRow(before))
    // Rows of other worksheets, and rows where only tax, back pay or totals change, get no entry.
    return worksheetName === '在职工资' && fields.length ? [[key, fields]] : []
  })
  return Object.fromEntries(changed)
}

/**
 * Rows that occur in several scopes get the union of their fields. A scope without rows adds none,
 * and the result has a rows object even if it is empty.
 */
export function mergeSalaryImportScopes(...scopes: SalaryImportScope[]): SalaryImportScope {
  const rows: Record<string, string[]> = {}
  for (const [key, fields] of scopes.flatMap((scope) => Object.entries(scope.rows ?? {})))
    rows[key] = distinct([...(rows[key] ?? []), ...fields])
  return {
    fields: distinct(scopes.flatMap(({ fields }) => fields)),
    idCards: distinct(scopes.flatMap(({ idCards }) => idCards)),
    rows,
  }
}

function formatWriteBackChange(change: SalaryWriteBackChange) {
  // The target value is what the table holds now and the source value is what the workbook wants,
  // so the arrow runs from target to source.
  const [from, to] = [change.targetValue, change.sourceValue].map(formatMoneyZh)
  // The batch code is empty when a field is cleared in all of a person's rows, and then no batch
  // can be named.
  const batch = change.batchCode ? `批次 ${change.batchCode}` : '当前行'
  return `${subjectOf(change)} ${from} -> ${to}（${batch}，${change.reason}）`
}

function formatManualWriteBackItem(item: SalaryWriteBackManualItem) {
  // Shown side by side without an arrow, because nothing is going to be written for a manual item.
  const [source, target] = [item.sourceValue, item.targetValue].map(formatMoneyZh)
  return `${subjectOf(item)} 工资表=${source} / 一体化=${target}（${item.reason}）`
}

/**
 * Falls back to the ID number when the name is empty, so that the line still points to somebody.
 */
function subjectOf({ worksheetName, name, idCard, fieldName }: SalaryWriteBackManualItem) {
  return `${worksheetName} ${name || idCard} ${fieldName}`
}
