/*
 * Checks the shape of an assessment request and brings an accepted one into a uniform form.
 * Validation throws at the first fault, going from the scope to the files to the batch selections,
 * and changes nothing. Normalizing returns a copy and calls string and array methods without
 * testing, so it needs a request that has passed validation. Both tidy excluded identity numbers
 * in the same way, so a number accepted in lower case is also stored in upper case.
 */
import { isRecord } from '../../json.ts'
import { distinct } from '../../lists.ts'
import { isAssessmentIdCard, parseBelongingMonth } from './texts.ts'
import {
  ASSESSMENT_INSURANCE_KINDS,
  type InsuranceAssessmentRequest,
  MEDICAL_INCLUSION_MODES,
} from './types.ts'

export function validateInsuranceAssessmentRequest(request: InsuranceAssessmentRequest) {
  // Must come first, because the steps below call array methods on files.
  if (!isValidScope(request)) throw new Error('核定范围格式无效')
  const { files, mode, batchSelections = {} } = request
  if (!files.every((file) => isValidFile(file, mode === 'auto')))
    throw new Error('核定文件格式无效')
  // Paths are compared exactly as given, without trimming or folding case.
  if (distinct(files.map(({ path }) => path)).length < files.length)
    throw new Error('核定文件重复选择')
  // An absent selection counts as an empty one. The identity numbers used as keys are tested as
  // they stand, not tidied first.
  const hasValidBatches =
    isRecord(batchSelections) &&
    Object.entries(batchSelections).every(([id, code]) => isAssessmentIdCard(id) && isText(code))
  if (!hasValidBatches) throw new Error('人员扣款批次格式无效')
}

export function normalizeAssessmentRequest(
  request: InsuranceAssessmentRequest,
): InsuranceAssessmentRequest {
  // A history of the current year turns any action into both. Months are parsed before duplicates
  // are dropped, so two spellings of one month become one.
  return {
    ...request,
    action: request.currentYearHistory ? 'both' : request.action,
    excludedIds: request.excludedIds.map(tidyIdCard),
    historyMonths: distinct(request.historyMonths.map(parseBelongingMonth)).sort(),
  }
}

/**
 * Takes unknown, because the declared type proves nothing about data at run time. Employment may
 * be left out only in automatic mode, where the rosters tell it.
 */
function isValidScope(request: unknown) {
  if (!isRecord(request)) return false
  const { files, historyMonths, excludedIds, mode, employment } = request
  return (
    Array.isArray(files) &&
    Array.isArray(historyMonths) &&
    historyMonths.every(isText) &&
    Array.isArray(excludedIds) &&
    excludedIds.every((id) => isText(id) && isAssessmentIdCard(tidyIdCard(id))) &&
    isOneOf(request.action, ['normal', 'arrears', 'both']) &&
    isOneOf(mode, [undefined, 'auto', 'manual']) &&
    (employment === undefined
      ? mode === 'auto'
      : isOneOf(employment, ['established', 'employee', 'temporary'])) &&
    isOneOf(request.currentYearHistory, [undefined, true, false]) &&
    isText(request.batchCode) &&
    typeof request.priorHandlingVerified === 'boolean'
  )
}

/**
 * Only automatic mode can do without a kind. An absent mode counts as manual here, so each file
 * then has to name its kind.
 */
function isValidFile(file: unknown, isAutomatic: boolean) {
  return (
    isRecord(file) &&
    isText(file.path) &&
    file.path.trim() !== '' &&
    (file.kind === undefined ? isAutomatic : isOneOf(file.kind, ASSESSMENT_INSURANCE_KINDS)) &&
    isOneOf(file.medicalMode, [undefined, ...MEDICAL_INCLUSION_MODES])
  )
}

function tidyIdCard(text: string) {
  return text.trim().toUpperCase()
}

function isText(value: unknown): value is string {
  return typeof value === 'string'
}

function isOneOf(value: unknown, allowed: readonly unknown[]) {
  return allowed.includes(value)
}
