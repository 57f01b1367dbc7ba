/*
 * Joins the request tables of the neighbouring modules into two objects, a flat one for
 * `salaryApi` and a grouped one for `api`. The method types of both APIs and the map from channel
 * to policy are derived from these objects, so a request added to a joined table reaches all of
 * them without a second list to maintain. Names must stay distinct across the tables: on a clash
 * the later spread wins, and for groups it replaces the whole earlier group instead of merging the
 * methods.
 */
import { adjustmentsRequests } from './adjustments.ts'
import { appRequests } from './app.ts'
import { backupRequests } from './backup.ts'
import { invoicesGroups } from './invoices.ts'
import { payrollRunsRequests } from './payroll-runs.ts'
import { payrollSourcesRequests } from './payroll-sources.ts'
import { portalRequests } from './portal.ts'
import { printRequests } from './print.ts'
import { reimbursementGroups } from './reimbursement.ts'
import { reportsRequests } from './reports.ts'
import type { IpcPolicy, MethodOf, RequestDefinition } from './request.ts'
import { syncRequests } from './sync.ts'
import { tempPayrollRequests } from './temp-payroll.ts'
import { travelMobileGroups, travelMobileRequests } from './travel-mobile.ts'
import { viewRequests } from './views.ts'
import { worksheetsRequests } from './worksheets.ts'

export type { HandlerOf, IpcPolicy, RequestDefinition } from './request.ts'

/** Every request behind a method of `salaryApi`, under the method's name. */
export const requests = {
  ...appRequests,
  ...worksheetsRequests,
  ...payrollSourcesRequests,
  ...payrollRunsRequests,
  ...printRequests,
  ...reportsRequests,
  ...portalRequests,
  ...viewRequests,
  ...tempPayrollRequests,
  ...adjustmentsRequests,
  ...travelMobileRequests,
  ...backupRequests,
  ...syncRequests,
}

/** Every request behind `api`, the reimbursement side, by group and method. */
export const groupedRequests = {
  ...reimbursementGroups,
  ...travelMobileGroups,
  ...invoicesGroups,
  pushLog: { append: appRequests.appendPushLog, openFolder: appRequests.openPushLogFolder },
}

/**
 * Derived from `requests`, so adding, renaming or retyping an entry there changes this type with
 * it, and code that implements or calls the API is checked against the new shape.
 */
export type SalaryApiMethods = {
  /**
   * `MethodOf` is applied to the type of the single entry, which keeps that method's own
   * parameters and result. Annotating `requests` with a general type such as a record of
   * `RequestDefinition` would lose both the names and these signatures.
   */
  [Name in keyof typeof requests]: MethodOf<(typeof requests)[Name]>
}

/**
 * The same derivation as `SalaryApiMethods`, one level deeper, because the requests here sit
 * inside groups: `pushLog.append` gets its type from `appRequests.appendPushLog`.
 */
export type GroupedApiMethods = {
  /**
   * The outer mapping keeps the group names, so a table spread into `groupedRequests` must be an
   * object of groups and not a flat object of requests.
   */
  [Group in keyof typeof groupedRequests]: {
    /**
     * The inner mapping looks a method up in its own group, so two groups may use the same method
     * name with different signatures.
     */
    [Name in keyof (typeof groupedRequests)[Group]]: MethodOf<(typeof groupedRequests)[Group][Name]>
  }
}

/**
 * Puts `requests` in the list as if it were one more group, so a single `flatMap` can flatten both
 * shapes into definitions. The flat requests come first and the grouped ones after them. The two
 * push log definitions turn up twice, once from `appRequests` and once from the `pushLog` group.
 */
const definitions: RequestDefinition[] = [requests, ...Object.values(groupedRequests)].flatMap(
  (group) => Object.values<RequestDefinition>(group),
)

/**
 * Keyed by channel, and a `Map` built from pairs keeps the last value for a repeated key. For
 * `push-log:append` that does no harm, as both pairs hold the same policy object. Two different
 * requests on one channel would be another matter: the later policy would silently replace the
 * earlier one, so channel names must be unique across all tables. A channel that isn't listed
 * gives undefined.
 */
export const IPC_POLICIES: ReadonlyMap<string, IpcPolicy> = new Map(
  definitions.map(({ channel, policy }) => [channel, policy]),
)
