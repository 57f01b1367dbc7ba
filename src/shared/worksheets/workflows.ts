/*
 * Defines how business procedures and failed lookups are reported, and builds the two standard
 * results of a procedure. Both builders put the procedure's name into the first text, so that it
 * can be shown without further context.
 */
import { messageOf } from '../text.ts'

/** What a business procedure reports; a procedure may add members of its own. */
export interface WorkflowResult {
  ok: boolean
  affectedRows: number
  messages: string[]
  warnings: string[]
}

export interface WorkflowRunResult extends WorkflowResult {
  workflowKey: string
  workflowName: string
}

export interface WorkflowSummary {
  key: string
  name: string
  module: string
  /** Only a ready workflow runs. */
  status: 'ready' | 'blocked'
  blockedReason?: string
}

export interface LookupFailureQuery {
  workflow?: string
  worksheet?: string
  search?: string
  limit?: number
  offset?: number
}

export interface LookupFailure {
  id: number
  workflow: string
  worksheet: string
  idCard: string
  name: string
  lookupTable: string
  lookupKey: string
  lookupValue: string
  reason: string
  createdAt: string
}

export interface LookupFailurePage {
  total: number
  rows: LookupFailure[]
}

export function workflowSuccessResult(
  name: string,
  affectedRows: number,
  messages: readonly string[] = [],
  warnings: readonly string[] = [],
): WorkflowResult {
  // The headline comes first and the caller's messages follow. Both lists are copied, so later
  // changes to the result leave the caller's arrays alone.
  return {
    ok: true,
    affectedRows,
    messages: [`${name} 执行完成，影响 ${affectedRows} 行`, ...messages],
    warnings: [...warnings],
  }
}

export function workflowFailureResult(name: string, error: unknown): WorkflowResult {
  // The error's text goes into warnings, while messages stays empty; a page that shows only
  // messages would show nothing of the failure.
  return {
    ok: false,
    affectedRows: 0,
    messages: [],
    warnings: [`${name} 执行失败：${messageOf(error)}`],
  }
}
