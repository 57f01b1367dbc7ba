/*
 * Runs the portal scripts in a driven view against a test portal and checks what they answer. One
 * portal, one core and one logged-in view serve all tests, which change the portal's data in place
 * and make single paths misbehave. The portal is told to behave again after each test. The cases
 * cover reading budget codes, exporting salaries under failing requests, and installing a page
 * tool twice.
 */
import assert from 'node:assert/strict'
import { after, afterEach, before, test } from 'node:test'
import { startTestCore, type TestCore } from '../../../../tests/support/core.ts'
import { baseData } from '../../../../tests/support/portal/areas/base-data.ts'
import { framework } from '../../../../tests/support/portal/areas/framework.ts'
import { salary } from '../../../../tests/support/portal/areas/salary.ts'
import { type DrivenView, openView } from '../../../../tests/support/portal/driving.ts'
import { startTestPortal, type TestPortal } from '../../../../tests/support/portal/index.ts'
import { SCHOOL_UNIT } from '../../../../tests/support/school.ts'
import { eventually } from '../../../../tests/support/waiting.ts'

let portal: TestPortal
let core: TestCore
let view: DrivenView

// The order is fixed: the core needs the portal's host in its environment, the view needs the
// core, and the login needs the opened view.
before(async () => {
  portal = await startTestPortal()
  core = await startTestCore({ env: { PAYROLL_PORTAL_HOST: portal.host } })
  await core.login()
  view = await openView(core, `${portal.origin}/portal/login`)
  await view.logIn()
})
afterEach(() => portal.behave())
// The optional calls let the clean-up run even if the set-up failed before the core or the portal
// was assigned.
after(async () => {
  await core?.stop()
  await portal?.stop()
})

const readBudgetCodes = () => view.runEntry('budget-codes/main.ts', SCHOOL_UNIT)
const exportSalaries = (onlyFirstBatch: boolean) =>
  view.runEntry('salary-export/main.ts', {
    month: '3',
    saltypes: [{ saltype_id: '2', saltype_name: '002事业', onlyFirstBatch }],
  })

test('the budget codes are read in the unit’s own account set', async () => {
  const login = portal.of(framework)
  // Another unit's account set is put first in the list and also made the current one, with a
  // budget code of its own. Neither taking the first set nor keeping the current one would then
  // give the expected codes.
  login.accountSets.unshift({ id: 'S-0', text: '别的单位' })
  login.accountSetId = 'S-0'
  portal.of(baseData)['S-0'] = [{ code: '0', name: '事业人员工资' }]
  portal.misbehave('ListInside', { answer: { data: [] }, times: 1 })
  assert.partialDeepStrictEqual(await readBudgetCodes(), {
    activeCode: SCHOOL_UNIT.budgetActiveCode,
    retiredCode: SCHOOL_UNIT.budgetRetiredCode,
  })
  portal.misbehave('ListInside', { answer: 'login-page' })
  assert.match((await readBudgetCodes()).message, /请先登录 0101 业务账号/)
})

test('a login that lists no agency exports its own, later batches with the first one’s columns', async () => {
  const { rows, agencies } = portal.of(salary)
  // Setting the length empties the very array the portal holds; a new array in a local variable
  // would not reach it.
  agencies.length = 0
  rows[2][2] = rows[2][1]
  const { files } = await exportSalaries(false)
  assert.deepEqual(
    files.map(({ filename }: { filename: string }) => filename),
    ['001', '002'].map((batch) => `工资-440101澄阜县实验小学-3月-002事业-批次${batch}.xls`),
  )
})

/**
 * Each entry names the path that misbehaves, what it answers, and the result list where the batch
 * must end up. Here 502 and 500 are skipped, while 403, 401, a half answer and the login page are
 * failures. The const assertion keeps the list names literal, so they can index the result.
 */
const mishaps = [
  ['expExcelPost', 502, 'skipped'],
  ['expExcelPost', 403, 'failed'],
  ['expExcelPost', 'half', 'failed'],
  ['expExcelPost', 'login-page', 'failed'],
  ['loadSalaryCollection', 500, 'skipped'],
  ['loadSalaryCollection', 401, 'failed'],
] as const
for (const [path, answer, list] of mishaps)
  test(`an export whose ${path} is answered with ${answer} has ${list}`, async () => {
    portal.misbehave(path, { answer })
    // Only the first batch is exported, so the expected counts are no file and exactly one entry
    // in the named list.
    const result = await exportSalaries(true)
    assert.deepEqual([result.files.length, result[list].length], [0, 1])
  })

test('a tool that is installed again has one button and one timer', async () => {
  const install = (version: string) =>
    view.runEntry('../../../../tests/support/portal/sample-tool.ts', { version })
  // Joining the texts also counts the buttons: two of them would read '示例 1,示例 1' and fail the
  // comparison with a single label.
  const labels = async () =>
    String(
      await view.run(`[...document.querySelectorAll('#sample-tool')].map((b) => b.textContent)`),
    )
  await view.go('/samples/controls')
  await install('1')
  const timer = await view.run('__sampleToolTimer')
  // Installing the same version again must leave the timer's handle as it was; a different value
  // would mean that a new timer had been started.
  await install('1')
  assert.deepEqual([await labels(), await view.run('__sampleToolTimer')], ['示例 1', timer])

  // After version 2 is installed, its button is taken off the page and must come back without
  // another install, with the new label.
  await install('2')
  await view.run(`document.querySelector('#sample-tool').remove()`)
  assert.equal(await eventually(labels), '示例 2')
  assert.equal(await view.run('typeof script'), 'undefined')
})
