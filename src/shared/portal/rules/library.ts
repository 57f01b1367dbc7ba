/** The one document in which both rule libraries are edited, exported and imported. */

import { isRecord } from '../../json.ts'
import { normalizeVoucherCheckRules, type VoucherCheckRuleLibrary } from './check-rules.ts'
import {
  type AutoVoucherGenerateRuleLibrary,
  normalizeAutoVoucherGenerateRules,
} from './generation-rules.ts'

const UNIFIED_RULE_LIBRARY_KIND = 'xinchou-unified-rule-library'
const BUILT_IN_VERSION = '1.0.0'

export interface UnifiedRuleLibrary {
  kind: typeof UNIFIED_RULE_LIBRARY_KIND
  schemaVersion: number
  libraryVersion: string
  name: string
  voucherCheckRules: VoucherCheckRuleLibrary
  autoVoucherGenerateRules: AutoVoucherGenerateRuleLibrary
  updatedAt: string
}

export type RuleLibraryFileResult =
  | { ok: true; filePath: string; library: UnifiedRuleLibrary }
  | { ok: false; canceled?: true; reason: string }

export function defaultUnifiedRuleLibrary(now: Date): UnifiedRuleLibrary {
  // Undefined is read as an empty object, so each part falls back to its own defaults.
  return normalizeUnifiedRuleLibrary(undefined, now)
}

/**
 * Each rule library is repaired by its own module, and both get the same `now`, so times filled in
 * during one call agree. Kind and schema version are set afresh whatever was given; for the other
 * head fields any falsy value, such as an empty text or 0, yields the default.
 */
export function normalizeUnifiedRuleLibrary(value: unknown, now: Date): UnifiedRuleLibrary {
  const given = isRecord(value) ? value : {}
  return {
    kind: UNIFIED_RULE_LIBRARY_KIND,
    schemaVersion: 1,
    libraryVersion: String(given.libraryVersion || BUILT_IN_VERSION),
    name: String(given.name || '规则库'),
    voucherCheckRules: normalizeVoucherCheckRules(given.voucherCheckRules, now),
    autoVoucherGenerateRules: normalizeAutoVoucherGenerateRules(
      given.autoVoucherGenerateRules,
      now,
    ),
    updatedAt: String(given.updatedAt || now.toISOString()),
  }
}

/** Kind and versions are not looked at. */
export function isUnifiedRuleLibrary(value: unknown): boolean {
  // Any truthy value in both places passes, even a number, so the contents still have to go
  // through `normalizeUnifiedRuleLibrary`.
  return isRecord(value) && Boolean(value.voucherCheckRules && value.autoVoucherGenerateRules)
}

/** The head is never stored, so an export always carries the built-in version. */
export function ruleLibraryFileName(now: Date): string {
  // The time is UTC, cut to whole seconds, with hyphens because Windows forbids colons in file
  // names: 规则库-v1.0.0-2025-03-10T01-02-03.json.
  return `规则库-v${BUILT_IN_VERSION}-${now.toISOString().slice(0, 19).replaceAll(':', '-')}.json`
}
