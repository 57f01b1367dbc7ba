/*
 * Connects the requests about monthly payroll runs to the functions that carry them out. The
 * handlers convert ids, years and months to numbers and pass the rest on, so rules about what is
 * allowed belong in the functions called, not here.
 */
import { requests } from '../../../shared/requests/index.ts'
import { getDatabaseSync } from '../../app/database/index.ts'
import { handle } from '../../app/requests/index.ts'
import { findMonthLeftOpen } from './left-open.ts'
import { listMonthlyPayrollRunListItems } from './list.ts'
import { describePortalRecords } from './portal-records.ts'
import { recordMonthlyPayrollPushFileResult } from './push-results.ts'
import {
  assertMonthlyPayrollRunPushable,
  updateMonthlyPayrollPushStatus,
  updateMonthlyPayrollReviewStatus,
} from './push-status.ts'
import { adviseOnReviewLeftOut } from './reviewed-pay.ts'
import { deleteMonthlyPayrollRun } from './store.ts'

/**
 * Importing the module registers nothing; the requests get their handlers only when this is
 * called.
 */
export function registerPayrollRunsIpc() {
  // A missing period is passed on as it is, not turned into a year and month of NaN.
  handle(requests.listMonthlyPayrollRuns, (period) =>
    listMonthlyPayrollRunListItems(
      period && { year: Number(period.year), month: Number(period.month) },
    ),
  )
  // Having no such month is answered with null instead of undefined.
  handle(requests.findMonthLeftOpen, () => findMonthLeftOpen(getDatabaseSync()) ?? null)
  handle(requests.deleteMonthlyPayrollRun, (id) => deleteMonthlyPayrollRun(Number(id)))
  handle(requests.assertMonthlyPayrollRunPushable, (id) =>
    assertMonthlyPayrollRunPushable(Number(id)),
  )
  handle(requests.describeMonthlyPayrollPortalRecords, (id) => describePortalRecords(Number(id)))
  handle(requests.adviseOnMonthlyPayrollReview, (id) => adviseOnReviewLeftOut(Number(id)))
  handle(requests.updateMonthlyPayrollPushStatus, (id, target, status) =>
    updateMonthlyPayrollPushStatus(Number(id), target, status),
  )
  handle(requests.updateMonthlyPayrollReviewStatus, (id, status) =>
    updateMonthlyPayrollReviewStatus(Number(id), status),
  )
  handle(requests.recordMonthlyPayrollPushFileResult, (id, result) =>
    recordMonthlyPayrollPushFileResult(Number(id), result),
  )
}
