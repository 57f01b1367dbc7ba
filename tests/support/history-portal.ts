/** Stands in for the portal's salary history, and refuses whatever the portal would not take. */

import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import type { Period } from '../../src/shared/periods.ts'
import { SCHOOL_UNIT, type School } from './school.ts'

type Fields = Record<string, unknown>

/**
 * The routes read this object afresh on each request, so a test can change it while the server
 * runs.
 */
export interface HistoryPortal {
  agencies: Fields[]
  /** The audited months, each with its rows by the id of their salary type. */
  months: (Period & { rows: Record<string, Fields[]> })[]
  columns: Fields[]
  /** Answers a page of rows in place of the honest one. */
  page?: (rows: Fields[], pageIndex: number) => Fields
  /** The last part of the path of every request. */
  asked: string[]
}

export const HISTORY_MENU = 'ede8c46b689746e48544943b30fb6772'
const AGENCY_ID = 'A-7'
const QUERY = '/sal-query-pro-server/salaryQueryController'
const YEAR = /^\d{4}$/
const DIGITS = /^\d+$/

/**
 * What a request must look like and how it is answered. An expected field is a pattern for text,
 * `Number` for any number, or the exact value.
 */
interface Route {
  query: Fields
  /** A route with a body takes POST, any other GET. */
  body?: Fields
  /**
   * Runs after the query and the body have passed their checks; the result is sent as `data`.
   */
  answer(portal: HistoryPortal, body: Fields): unknown
}

/**
 * Keys are whole paths, compared exactly and without the query.
 */
const ROUTES: Record<string, Route> = {
  '/salary-pro-web/grp/salaryNanJ/html/historySelect/salAuditHistory.html': {
    query: { menuid: HISTORY_MENU, moduleid: HISTORY_MENU, myMenuid: '2020120628512' },
    answer: () => ({}),
  },
  '/sal-salary-pro-server/grpSalaryController/getCurrenetSession': {
    query: { menuid: HISTORY_MENU },
    answer: () => ({}),
  },
  [`${QUERY}/getAllAgencyHN`]: {
    query: { ele_code: 'Agency', menuid: HISTORY_MENU, judge: '1', _: DIGITS },
    answer: ({ agencies }) => agencies,
  },
  '/framework-engin2/v1/year/years': {
    query: { time: DIGITS },
    // One entry for each audited month, so a year with two months is listed twice.
    answer: ({ months }) => months.map(({ year }) => ({ year })),
  },
  [`${QUERY}/loadAuditDataAll`]: {
    query: { menuid: HISTORY_MENU },
    body: { agency_id: [AGENCY_ID], month: '0', year: YEAR, salbatch_id: ['1'], sal_bz_type: 1 },
    // The year arrives as text and is held as a number, hence the template string.
    answer: ({ months }, body) => ({
      list: months.filter(({ year }) => `${year}` === body.year).map(({ month }) => ({ month })),
    }),
  },
  [`${QUERY}/getSAL_TYPE`]: {
    query: { menuid: HISTORY_MENU },
    body: {},
    // 全部 can be listed but not loaded: `loadSalaryAll` refuses the id 0.
    answer: () => [
      { id: '0', name: '全部' },
      { id: '2', name: '事业' },
    ],
  },
  '/sal-config-pro-server/salSalaryItem/loadSalaryCollection': {
    query: { menuid: HISTORY_MENU },
    body: { agency_id: AGENCY_ID, saltype_id: DIGITS, salbatch_id: '1', year: YEAR },
    answer: ({ columns }) => ({ itemColList: columns }),
  },
  [`${QUERY}/loadSalaryAll`]: {
    query: { menuid: HISTORY_MENU },
    body: {
      agency_id: AGENCY_ID,
      bdep_id: '0',
      saltype_id: /^[1-9]\d*$/,
      month: /^[1-9]\d?$/,
      year: YEAR,
      salbatch_id: '1',
      ic_id: '',
      name: '',
      pageIndex: Number,
      pageSize: 500,
    },
    // A `page` set by the test replaces the honest one only where rows were found. An unknown
    // month or salary type gives an empty page without calling it.
    answer({ months, page = honestPage }, body) {
      const found = months.find(
        ({ year, month }) => `${year}-${month}` === `${body.year}-${body.month}`,
      )
      const rows = found?.rows[String(body.saltype_id)]
      return rows ? page(rows, Number(body.pageIndex)) : honestPage([], 0)
    },
  },
}

/** A portal that holds one audited month of each of the schools. */
export function inventHistoryPortal(schools: readonly School[]): HistoryPortal {
  // The names of all pay items across the schools, in the order first met. An item's index makes
  // its field code, so the rows and `columns` must both use this one list.
  const items = [
    ...new Set(schools.flatMap(({ people }) => people.flatMap(({ pay }) => Object.keys(pay)))),
  ]
  // Everybody outside 在职工资 falls to the other side of the split. An item that a person lacks is
  // undefined and so vanishes from the JSON.
  const rowsOf = ({ people }: School, isActive: boolean) =>
    people
      .filter(({ table }) => (table === '在职工资') === isActive)
      .map(({ name, idCard, pay }) => ({
        agency_id: AGENCY_ID,
        agency_id_codename: `${SCHOOL_UNIT.unitImportCode} ${SCHOOL_UNIT.unitFullName}`,
        salbatch_id: '001',
        name,
        ic_id: idCard,
        ...Object.fromEntries(items.map((item, index) => [`item${index}`, pay[item]])),
      }))
  // The first agency is a decoy whose name begins with the school's own. A client that matches
  // loosely picks `A-6`, and the routes that name an agency then refuse it.
  return {
    agencies: [
      { id: 'A-6', CODE: '440100', NAME: `${SCHOOL_UNIT.unitFullName}分校` },
      { id: AGENCY_ID, CODE: SCHOOL_UNIT.unitImportCode, NAME: SCHOOL_UNIT.unitFullName },
    ],
    months: schools.map((school) => ({
      ...school.period,
      rows: { 2: rowsOf(school, true), 5: rowsOf(school, false) },
    })),
    columns: [
      { field_code: 'agency_id', field_name: '单位', field_disptype: '005' },
      { field_code: 'name', field_name: '姓名' },
      { field_code: 'ic_id', field_name: '证件号码' },
      ...items.map((field_name, index) => ({
        field_code: `item${index}`,
        field_name,
        field_disptype: '002',
      })),
    ],
    asked: [],
  }
}

/** False when the path is none of the salary history's; the request is then left unanswered. */
export async function answerHistoryRequest(
  portal: HistoryPortal,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<boolean> {
  // The base merely makes the relative URL parseable.
  const { pathname, searchParams } = new URL(request.url ?? '', 'http://127.0.0.1')
  const route = ROUTES[pathname]
  // Nothing has been read or written yet, so the caller can still answer the request itself.
  if (!route) return false
  // Noted before the checks, so refused requests are listed too.
  portal.asked.push(pathname.slice(pathname.lastIndexOf('/') + 1))
  try {
    // An empty expected body still counts as one, so `getSAL_TYPE` takes POST.
    assert.equal(request.method, route.body ? 'POST' : 'GET')
    if (route.body) assert.equal(request.headers['content-type'], 'application/json;charset=UTF-8')
    // A GET has no text and is treated as an empty object, which then has to match the route's
    // missing body.
    const body = JSON.parse((await text(request)) || '{}')
    assertFields(Object.fromEntries(searchParams), route.query)
    assertFields(body, route.body ?? {})
    // Built before the head is written, so that an error in `answer` can still become a 400.
    const reply = JSON.stringify({ status_code: '1001', data: route.answer(portal, body) })
    response.writeHead(200, { 'content-type': 'application/json;charset=UTF-8' }).end(reply)
  } catch (error) {
    // A failed check reaches the client as text, which shows in the test what was wrong with its
    // request.
    response.writeHead(400).end(String(error))
  }
  return true
}

/** Its `host` is the value for `PAYROLL_PORTAL_HOST`. */
export async function startHistoryPortal(portal: HistoryPortal) {
  const server = createServer(async (request, response) => {
    // `running` is declared further down. That works because the port is not known to anyone
    // before this function has returned it. Requests taken by `answerAll` are not noted in
    // `asked`.
    if (running.answerAll) running.answerAll(response)
    else if (!(await answerHistoryRequest(portal, request, response))) response.writeHead(404).end()
  })
  // Port 0 lets the system choose a free one, which can be read once the server is listening.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const running = {
    host: `127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** Takes every request while it is set: a login page, an error, silence. */
    answerAll: undefined as ((response: ServerResponse) => void) | undefined,
    stop() {
      // Closing alone would wait for connections that are kept alive or were left without an
      // answer, so they are cut as well.
      server.close().closeAllConnections()
    },
  }
  return running
}

/**
 * Pages count from 0 and `total` covers all of them. Of 620 rows, page 0 has 500, page 1 has 120
 * and page 2 none. The size must equal the `pageSize` that `loadSalaryAll` demands.
 */
function honestPage(rows: Fields[], pageIndex: number): Fields {
  return { total: rows.length, pageData: rows.slice(pageIndex * 500, (pageIndex + 1) * 500) }
}

/**
 * A surplus field fails just as a missing one does. A pattern also demands text, so a year sent as
 * the number 2025 is refused.
 */
function assertFields(given: Fields, expected: Fields) {
  assert.deepEqual(Object.keys(given).sort(), Object.keys(expected).sort())
  for (const [field, wanted] of Object.entries(expected)) {
    if (wanted instanceof RegExp) assert.match(given[field] as string, wanted)
    else if (wanted === Number) assert.equal(typeof given[field], 'number')
    else assert.deepEqual(given[field], wanted)
  }
}
