import type { CheckLevel, VoucherCheckRule } from '../rules/check-rules.ts'

export interface AccountingCheckIssue {
  level: CheckLevel
  /** The finding's title. */
  rule: string
  message: string
  suggestion: string
}

export function issue(
  level: CheckLevel,
  rule: string,
  message: string,
  suggestion: string,
): AccountingCheckIssue {
  return { level, rule, message, suggestion }
}

/** A rule of the library gives its findings their level and title. */
export function ruleIssue({ level, name }: VoucherCheckRule, message: string, suggestion: string) {
  return issue(level, name, message, suggestion)
}

export function joinPresent(parts: string[], separator = ' '): string {
  return parts.filter(Boolean).join(separator)
}

/** Nothing without a value. */
export function labelled(label: string, value: string): string {
  return value && `${label} ${value}`
}
