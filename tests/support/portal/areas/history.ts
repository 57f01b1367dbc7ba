/*
 * Answers salary history requests from a separate portal invented at setup: one school with as
 * many people as the main one, dated one payroll period earlier.
 */
import { previousPayrollPeriod } from '../../../../src/shared/periods.ts'
import { answerHistoryRequest, HISTORY_MENU, inventHistoryPortal } from '../../history-portal.ts'
import { inventSchool } from '../../school.ts'
import { defineArea } from '../area.ts'

/** The salary history, with last month audited. */
export const history = defineArea({
  invent: ({ people, period }) =>
    inventHistoryPortal([inventSchool(people.length, previousPayrollPeriod(period))]),
  routes: [],
  server: {
    // The menu id or the path ending is enough, so a years request is taken even without the menu
    // id.
    takes: ({ pathname, searchParams }) =>
      searchParams.get('menuid') === HISTORY_MENU || pathname.endsWith('/year/years'),
    answer: answerHistoryRequest,
  },
})
