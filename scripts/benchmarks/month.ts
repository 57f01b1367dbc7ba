/** What preprocess and generation cost beside the reading and counting that they cannot do without. */

import { startTestCore } from '../../tests/support/core.ts'
import { generateMonth, prepareMonth, SAMPLE_DAY } from '../../tests/support/month.ts'
import { inventSchool } from '../../tests/support/school.ts'
import { ratioOf, report } from '../measure.ts'

for (const size of [400, 2000]) {
  await using core = await startTestCore({ now: SAMPLE_DAY })
  const school = inventSchool(size)
  const input = await prepareMonth(core, { school })
  const { sheets } = (await generateMonth(core, input)).report

  async function readAndCount() {
    await core.request('monthly-payroll:inspect-source-periods', { monthlyPayroll: input })
    await core.request('monthly-payroll:inspect-source-periods', { monthlyPayroll: input })
    await core.request('monthly-payroll:salary-print-page-summary', {
      integratedPeriod: school.period,
      paper: 'small',
      printProfiles: {},
      extraSheets: sheets.filter(({ name }) => name === '退休房补'),
    })
  }
  // Storing the school again takes the tax out, so that each round has differences to confirm.
  const ratio = await ratioOf(
    () => generateMonth(core, input),
    readAndCount,
    3,
    () => core.storeSchool(school),
  )
  report(`preprocess and generation of ${size} people / reading twice and counting pages`, ratio, 2)
}
