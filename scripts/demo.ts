/*
 * Makes a temporary folder, hands its path and the password to the demo program through
 * environment variables, and removes it when the program has ended, even by an error.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { runProgram } from './start.ts'

const PASSWORD = '246810'

/** The real window on a throw-away drive that holds the invented school. */
export async function run(startArguments: readonly string[]) {
  const drive = await mkdtemp(join(tmpdir(), 'payroll-demo-'))
  console.log(`演示数据都是虚构的，放在 ${drive}，退出后删除。`)
  console.log('工资简表、人员明细导出和五险核定的样例在其中的 desktop 文件夹里。')
  console.log(`用户名 admin，密码 ${PASSWORD}`)
  try {
    // Without this await the folder would be removed while the program still runs.
    return await runProgram(join(import.meta.dirname, 'demo/program.ts'), startArguments, {
      PAYROLL_DEMO_DRIVE: drive,
      PAYROLL_LOGIN_PASSWORD: PASSWORD,
    })
  } finally {
    await rm(drive, { recursive: true, force: true, maxRetries: 5 })
  }
}
