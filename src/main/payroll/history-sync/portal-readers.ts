/*
 * Asks the portal for what a history sync needs: agencies, audited months, salary types, item
 * columns and the salary rows themselves. Each reader sends its request through the session it is
 * given and leaves the reading of the reply to the shared parsers. Requests that only help (the
 * warm-up, the years, the salary types) are logged and passed over when they fail; the others
 * throw, which ends the caller's run.
 */
import type { SalaryExportType } from '../../../shared/app/settings.ts'
import { isRecord, recordsIn } from '../../../shared/json.ts'
import type { HistoryFieldColumn } from '../../../shared/payroll/history/history.ts'
import {
  firstWholeNumber,
  mergeSalaryTypes,
  type PortalAgency,
  type PortalRow,
  readAgencies,
  readAuditedMonths,
  readItemColumns,
  readSalaryTypes,
  readSalaryYears,
} from '../../../shared/payroll/history/portal-history.ts'
import {
  comparePeriods,
  formatPeriodZh,
  type Period,
  payrollPeriodKey,
} from '../../../shared/periods.ts'
import { now } from '../../app/clock.ts'
import { writeLog } from '../../app/log/index.ts'
import { type PortalSession, requestPortalApi, sendToPortal } from './portal-api.ts'

/** The portal's menu of its salary history pages; every request names it. */
const PORTAL_SALARY_MENU_ID = 'ede8c46b689746e48544943b30fb6772'
const MENU = `menuid=${PORTAL_SALARY_MENU_ID}`
const QUERY = '/sal-query-pro-server/salaryQueryController'
/**
 * Asked in this order, page first and session second.
 */
const WARM_UP_PATHS = [
  `/salary-pro-web/grp/salaryNanJ/html/historySelect/salAuditHistory.html?${MENU}&moduleid=${PORTAL_SALARY_MENU_ID}&myMenuid=2020120628512`,
  `/sal-salary-pro-server/grpSalaryController/getCurrenetSession?${MENU}`,
]
const PAGE_SIZE = 500
const PAGE_LIMIT = 10_000
const TOTAL_FIELDS = ['total', 'totalCount', 'total_count', 'records', 'recordCount', 'rowCount']

/** Opens the history page as a user would: its interfaces expect that. */
export async function warmUpPortalHistorySession(session: PortalSession) {
  // Each path has its own catch, so the second is asked even if the first fails. `sendToPortal`
  // checks neither status nor content, so an HTML page is a fine answer here.
  for (const path of WARM_UP_PATHS) await sendToPortal(session, path).catch(goOnWithout)
}

export async function fetchPortalAgencies(session: PortalSession): Promise<PortalAgency[]> {
  const path = `${QUERY}/getAllAgencyHN?ele_code=Agency&${MENU}&judge=1&_=${now().getTime()}`
  return readAgencies((await requestPortalApi(session, path)).data)
}

/** Oldest first. */
export async function listPortalAuditedSalaryMonths(
  session: PortalSession,
  agency: PortalAgency,
): Promise<Period[]> {
  // Keyed by period, so a month that turns up under two years is kept once.
  const months = new Map<string, Period>()
  for (const year of await fetchPortalSalaryYears(session)) {
    const { data } = await requestPortalApi(session, `${QUERY}/loadAuditDataAll?${MENU}`, {
      agency_id: [agency.agencyId],
      month: '0',
      year: String(year),
      salbatch_id: ['1'],
      sal_bz_type: 1,
    })
    for (const period of readAuditedMonths(data, year, now().getFullYear()))
      months.set(payrollPeriodKey(period), period)
  }
  // An empty list would look like a portal with nothing to sync, so it is a failure instead.
  if (!months.size)
    throw new Error('历史工资查询没有解析出可同步月份，请先在一体化历史查询页确认存在审核工资')
  return [...months.values()].sort(comparePeriods)
}

export async function listPortalSalaryTypes(
  session: PortalSession,
  configured: readonly SalaryExportType[],
): Promise<SalaryExportType[]> {
  const path = `${QUERY}/getSAL_TYPE?${MENU}`
  // The empty object makes this a POST. After a failure `reply` is undefined, and the configured
  // types still go into the merge.
  const reply = await requestPortalApi(session, path, {}).catch(goOnWithout)
  return mergeSalaryTypes(readSalaryTypes(reply?.data), configured)
}

export async function loadPortalSalaryItemColumns(
  session: PortalSession,
  agency: PortalAgency,
  { saltype_id }: SalaryExportType,
  year: number,
): Promise<HistoryFieldColumn[]> {
  const { data } = await requestPortalApi(
    session,
    `/sal-config-pro-server/salSalaryItem/loadSalaryCollection?${MENU}`,
    { agency_id: agency.agencyId, saltype_id, salbatch_id: '1', year: String(year) },
  )
  return readItemColumns(data)
}

/** All rows of a salary type in a month, or a failure: never a part of them. */
export async function loadPortalSalaryRowsPaged(
  session: PortalSession,
  agency: PortalAgency,
  salaryType: SalaryExportType,
  period: Period,
): Promise<PortalRow[]> {
  const what = `${formatPeriodZh(period)} ${salaryType.saltype_name}`
  const rows: PortalRow[] = []
  let expected: number | undefined
  // Ends in one of three ways: the reported total is reached, a short page comes without any total
  // known, or it throws. With a total of 1000, two pages of 500 suffice. Without one, 500, 500 and
  // 0 rows need three requests.
  for (let pageIndex = 0; pageIndex < PAGE_LIMIT; pageIndex++) {
    const page = await loadPage(session, agency, salaryType, period, pageIndex)
    // Must come before the push: `rows.at(-PAGE_SIZE)` is then the first row of the page before.
    // On the first page it is undefined, which equals no row. Without this check, a portal that
    // ignores `pageIndex` and reports no total would fill the list with copies.
    if (page.rows.length === PAGE_SIZE && isSameRow(page.rows[0], rows.at(-PAGE_SIZE)))
      throw new Error(`${what} 分页接口重复返回同一页，已停止同步以防保存不完整数据`)
    rows.push(...page.rows)
    // A later page that leaves out the total does not erase the one already known.
    expected = page.total ?? expected
    if (expected !== undefined && rows.length >= expected) return rows
    if (page.rows.length >= PAGE_SIZE) continue
    if (expected === undefined) return rows
    // A short page below the total, such as 500 and then 100 rows of 1200, means that rows are
    // missing.
    throw new Error(`${what} 明细未读取完整：接口报告 ${expected} 行，实际读取 ${rows.length} 行`)
  }
  throw new Error(`${what} 超过分页安全上限，未覆盖本地数据`)
}

async function loadPage(
  session: PortalSession,
  agency: PortalAgency,
  { saltype_id }: SalaryExportType,
  { year, month }: Period,
  pageIndex: number,
) {
  const { data } = await requestPortalApi(session, `${QUERY}/loadSalaryAll?${MENU}`, {
    agency_id: agency.agencyId,
    bdep_id: '0',
    saltype_id,
    month: String(month),
    year: String(year),
    salbatch_id: '1',
    ic_id: '',
    name: '',
    pageIndex,
    pageSize: PAGE_SIZE,
  })
  // Data that is not a record counts as a page without rows or total.
  const page = isRecord(data) ? data : {}
  return { rows: recordsIn(page.pageData), total: firstWholeNumber(page, TOTAL_FIELDS, 0) }
}

async function fetchPortalSalaryYears(session: PortalSession): Promise<number[]> {
  const path = `/framework-engin2/v1/year/years?time=${now().getTime()}`
  // Without a reply, `readSalaryYears` has only the current year to go by.
  const reply = await requestPortalApi(session, path).catch(goOnWithout)
  return readSalaryYears(reply?.data, now().getFullYear())
}

/**
 * Compares the JSON text, so the order of the keys counts too.
 */
function isSameRow(a: PortalRow, b: PortalRow | undefined): boolean {
  return JSON.stringify(a) === JSON.stringify(b)
}

/**
 * Used as a catch handler: the awaited reply becomes undefined, which is why callers read
 * `reply?.data`.
 */
function goOnWithout(error: unknown): undefined {
  writeLog('warn', 'history-sync', error)
}
