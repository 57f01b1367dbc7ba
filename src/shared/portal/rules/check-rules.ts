/** The rules by which 账务检查 judges vouchers and balance tables. */

import { isRecord } from '../../json.ts'
import { distinct } from '../../lists.ts'
import { codeForm, withSingleBlanks } from '../../text.ts'
import { builtInCheckRules } from './built-in-check-rules.ts'
import { itemsOf, readEntries, textList } from './lists.ts'

/**
 * Only for a library that brings no version text of its own; migration does not look at it.
 */
const VOUCHER_CHECK_RULES_VERSION = '1.0.0'
/**
 * Stamped on each normalized library, whatever it carried before, so that rules added by migration
 * are not added again after the user deletes them. Raise it together with the thresholds in
 * `migrate`.
 */
const SCHEMA_VERSION = 3

export type CheckLevel = 'warn' | 'error'
export type BalanceField = 'debit' | 'credit' | 'sumDebit' | 'sumCredit'

export interface RequiredSubject {
  code: string
  name: string
  direction: 'debit' | 'credit' | 'any'
}

export interface TargetSubject {
  code: string
  name: string
  field: BalanceField
}

/**
 * The one place where a kind of rule is declared: the type names, the rule union and the readers
 * all derive from it, so a new kind does not compile until it has a reader.
 */
interface OwnFields {
  'keyword-eco': { keywords: string[]; expectedEcoCode: string; expectedEcoName: string }
  'keyword-subject-set': {
    keywords: string[]
    requiredSubjects: RequiredSubject[]
    expectedBudgetExpenseSubjectCode: string
    expectedBudgetRevenueSubjectCode: string
  }
  'fixed-asset-capital': {
    fixedAssetPrefixes: string[]
    budgetExpensePrefixes: string[]
    allowedEcoCodes: string[]
  }
  'balance-equation': {
    sourceCode: string
    sourceName: string
    sourceFields: BalanceField[]
    targetSubjects: TargetSubject[]
  }
}

export type CheckRuleType = keyof OwnFields

/**
 * Mapping over the kinds and then indexing gives a union with one member for each, so a test of
 * `type` also narrows the fields that go with it.
 */
export type VoucherCheckRule<Type extends CheckRuleType = CheckRuleType> = {
  [Own in Type]: {
    id: string
    type: Own
    name: string
    enabled: boolean
    level: CheckLevel
    /** Empty leaves the advice to the checker. */
    suggestion: string
  } & OwnFields[Own]
}[Type]

export interface VoucherCheckRuleLibrary {
  schemaVersion: number
  libraryVersion: string
  rules: VoucherCheckRule[]
  updatedAt: string
}

/**
 * Each reader builds its fields anew from untyped input, so unknown fields of a stored rule are
 * not carried along. Codes and names are brought to one form here, which later comparisons can
 * count on.
 */
const READERS: { [Type in CheckRuleType]: (rule: Record<string, unknown>) => OwnFields[Type] } = {
  'keyword-eco': (rule) => ({
    keywords: textList(rule.keywords),
    expectedEcoCode: codeForm(rule.expectedEcoCode),
    expectedEcoName: withSingleBlanks(rule.expectedEcoName),
  }),
  'keyword-subject-set': (rule) => ({
    keywords: textList(rule.keywords),
    requiredSubjects: readSubjects(rule.requiredSubjects, ({ direction }) => ({
      direction: direction === 'debit' || direction === 'credit' ? direction : ('any' as const),
    })),
    expectedBudgetExpenseSubjectCode: codeForm(rule.expectedBudgetExpenseSubjectCode),
    expectedBudgetRevenueSubjectCode: codeForm(rule.expectedBudgetRevenueSubjectCode),
  }),
  'fixed-asset-capital': (rule) => ({
    fixedAssetPrefixes: codeList(rule.fixedAssetPrefixes),
    budgetExpensePrefixes: codeList(rule.budgetExpensePrefixes),
    allowedEcoCodes: codeList(rule.allowedEcoCodes),
  }),
  'balance-equation': (rule) => ({
    sourceCode: codeForm(rule.sourceCode),
    sourceName: withSingleBlanks(rule.sourceName),
    sourceFields: distinct(itemsOf(rule.sourceFields).map(balanceField)),
    targetSubjects: readSubjects(rule.targetSubjects, ({ field }) => ({
      field: balanceField(field),
    })),
  }),
}

export function defaultVoucherCheckRules(now: Date): VoucherCheckRuleLibrary {
  return normalizeVoucherCheckRules(undefined, now)
}

/** Makes a library of anything. One without a usable rule gets the built-in ones. */
export function normalizeVoucherCheckRules(value: unknown, now: Date): VoucherCheckRuleLibrary {
  // Anything but a record is read as an empty library, which is how the defaults are made as well.
  const stored = isRecord(value) ? value : {}
  const read = (list: unknown) =>
    readEntries(list, (rule, position) => normalizeVoucherCheckRule(rule, position, now))
  // The built-in rules pass through the same reader as stored ones, so both have the same form
  // when they are merged.
  const [own, builtIn] = [read(stored.rules), read(builtInCheckRules())]
  // A library without a schema version counts as version 1. One whose rules were all deleted or
  // unreadable ends up with the full built-in set.
  return {
    schemaVersion: SCHEMA_VERSION,
    libraryVersion: withSingleBlanks(stored.libraryVersion) || VOUCHER_CHECK_RULES_VERSION,
    rules: own.length ? migrate(own, Number(stored.schemaVersion || 1), builtIn) : builtIn,
    updatedAt: typeof stored.updatedAt === 'string' ? stored.updatedAt : now.toISOString(),
  }
}

function normalizeVoucherCheckRule(rule: unknown, position: number, now: Date) {
  // Only own keys count, or a type such as "toString" would find an inherited function and pass
  // for a reader.
  if (!isRecord(rule) || typeof rule.type !== 'string' || !Object.hasOwn(READERS, rule.type))
    return undefined
  // The position is part of a made-up id because the time is the same for the whole list. Only a
  // literal `false` disables a rule, and any level but "error" becomes "warn". The cast is needed
  // as the compiler cannot tie the looked-up reader to `type`.
  return {
    id: withSingleBlanks(rule.id) || `R-${now.getTime()}-${position}`,
    type: rule.type,
    name: withSingleBlanks(rule.name) || '未命名规则',
    enabled: rule.enabled !== false,
    level: rule.level === 'error' ? 'error' : 'warn',
    ...READERS[rule.type as CheckRuleType](rule),
    suggestion: withSingleBlanks(rule.suggestion),
  } as VoucherCheckRule
}

/** An older library gets the rules that came after it; in a current one deletions stay. */
function migrate(own: VoucherCheckRule[], version: number, builtIn: VoucherCheckRule[]) {
  // Version 1 is offered all built-in rules, version 2 only the balance equations, and version 3
  // none.
  const isNewer = ({ type }: VoucherCheckRule) => version < (type === 'balance-equation' ? 3 : 2)
  // A rule whose id is already there is left out, so the user's edited copy wins. Additions go to
  // the end and keep the user's order.
  return [...own, ...builtIn.filter((rule) => isNewer(rule) && !own.some((o) => o.id === rule.id))]
}

function readSubjects<Rest>(list: unknown, readRest: (subject: Record<string, unknown>) => Rest) {
  // A subject is nothing without its code, so one whose code comes out empty yields no entry; a
  // missing name is tolerated.
  return readEntries(list, (subject) =>
    isRecord(subject) && codeForm(subject.code)
      ? { code: codeForm(subject.code), name: withSingleBlanks(subject.name), ...readRest(subject) }
      : undefined,
  )
}

function codeList(value: unknown): string[] {
  // Filtered after the conversion, as a text may have no code left in it.
  return textList(value).map(codeForm).filter(Boolean)
}

function balanceField(value: unknown): BalanceField {
  // Unknown values fall back to "debit" instead of being dropped. Two of them in `sourceFields`
  // therefore become a single "debit" once duplicates are removed.
  return value === 'credit' || value === 'sumDebit' || value === 'sumCredit' ? value : 'debit'
}
