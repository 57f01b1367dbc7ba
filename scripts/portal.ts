import { once } from 'node:events'
import { periodOfDate } from '../src/shared/periods.ts'
import { startTestPortal } from '../tests/support/portal/index.ts'
import { inventSchool } from '../tests/support/school.ts'

/** The test portal with the demo's school, until it is ended with Ctrl+C. */
export async function run() {
  const school = inventSchool(120, periodOfDate(new Date()))
  const { host, stop } = await startTestPortal(school, (complaint) =>
    console.warn(`已拒绝 ${complaint}`),
  )
  console.log('测试门户已启动，单位和人员都是虚构的。启动程序或演示时请带上：')
  console.log(`PAYROLL_PORTAL_HOST=${host}`)
  await once(process, 'SIGINT')
  // Its complaints are printed already.
  await stop().catch(() => {})
  return 0
}
