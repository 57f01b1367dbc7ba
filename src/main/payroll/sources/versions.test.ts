/*
 * Tests how source file versions are registered, listed and switched back, and which payroll runs
 * become outdated by it. The files hold a single letter and the parsed figures are fixed, since
 * registration tells contents apart by digest alone. Each test gets a fresh business with its own
 * database and folder.
 */
import assert from 'node:assert/strict'
import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { openBusiness, type TestBusiness } from '../../../../tests/support/business.ts'
import { insertRow, type Row } from '../../app/database/index.ts'
import {
  listMonthlyPayrollSourceVersions,
  registerMonthlyPayrollSources,
  setMonthlyPayrollSourceVersionCurrent,
} from './versions.ts'

const MARCH = { year: 2025, month: 3 }
const PARSED = {
  socialSecurity: { byItem: { 甲: 0.1, 乙: 0.2 }, rowCount: 3, periods: [] },
  tax: {
    totalTax: 15,
    rows: [],
    incomeItems: [],
    furtherLists: [],
    missingIdCards: [],
    invalidPeriodRows: [],
    periods: [],
  },
}

let business: TestBusiness
beforeEach(async () => {
  business = await openBusiness()
})
afterEach(() => business.close())

/**
 * The content doubles as the file name unless a name is given, so the same content can come back
 * under another one.
 */
function register(member: string, content: string, name = `${content}.xlsx`) {
  const file = path.join(business.root, name)
  writeFileSync(file, content)
  return registerMonthlyPayrollSources({ ...MARCH, [member]: file }, PARSED)
}
const registerTax = (content: string, name?: string) => register('taxWorkbookPath', content, name)
const versions = () => listMonthlyPayrollSourceVersions(business.db, MARCH)
const states = () => versions().map(({ fileName, status }) => `${fileName} ${status}`)
/**
 * A pushed voucher and a failed salary push: when a run becomes outdated, only the successful one
 * turns into needs-repush.
 */
const addRun = (row: Row = {}) =>
  insertRow(business.db, 'monthly_payroll_runs', {
    ...MARCH,
    voucher_push_status: 'success',
    salary_push_status: 'failed',
    ...row,
  })
const runs = () =>
  business.table(
    'SELECT outdated_reason, voucher_push_status, salary_push_status FROM monthly_payroll_runs ORDER BY id',
  )

test('a content that comes back is revived, and every change outdates the open runs', async () => {
  await registerTax('X')
  await registerTax('Y')
  // Four runs in turn: an open one, one already outdated, an archived one and one of another
  // month. Only the first two may change, and the second keeps its earlier reason.
  addRun()
  addRun({ is_outdated: 1, outdated_reason: '先前' })
  addRun({ archived_at: '2025-03-09' })
  addRun({ month: 2 })
  await registerTax('X', '改名.xlsx')
  // X takes up its old row under the new name, while its copy, still intact, keeps the name it was
  // archived under.
  assert.deepEqual(states(), ['改名.xlsx current', 'Y.xlsx replaced'])
  assert.deepEqual(runs(), [
    ['本月个税源文件已更新', 'needs-repush', 'failed'],
    ['先前', 'needs-repush', 'failed'],
    [null, 'success', 'failed'],
    [null, 'success', 'failed'],
  ])
  assert.match(
    String(versions()[0].archivePath),
    /source-versions.2025-03.tax.\d{8}_\d{6}_\d\d_4b68ab3847fe_X\.xlsx$/,
  )
})

test('the same content again changes nothing but a lost or altered copy', async () => {
  await registerTax('X')
  addRun()
  const before = versions()
  await registerTax('X', '改名.xlsx')
  // The content is already current, so even the new file name is not taken over.
  assert.deepEqual(versions(), before)
  const [copy, file] = [String(before[0].archivePath), path.join(business.root, '改名.xlsx')]
  // The copy is given the time of the file that came last.
  assert.deepEqual(statSync(copy).mtime, statSync(file).mtime)
  // Once the copy is deleted, once it is overwritten; each time registering the file again must
  // bring back an intact one.
  for (const spoil of [rmSync, (copy: string) => writeFileSync(copy, '?')]) {
    spoil(String(versions()[0].archivePath))
    await registerTax('X')
    assert.equal(readFileSync(String(versions()[0].archivePath), 'utf8'), 'X')
  }
  assert.deepEqual(runs(), [[null, 'success', 'failed']])
})

test('what is written into our own copy keeps the place in the folder', async () => {
  await registerTax('X')
  const [{ filePath, archivePath }] = versions()
  const taxWorkbookPath = String(archivePath)
  // Changes our copy as a tax write-back would, which makes it a new content with a path outside
  // the user's folder.
  writeFileSync(taxWorkbookPath, 'Y')
  await registerMonthlyPayrollSources({ ...MARCH, taxWorkbookPath }, PARSED)
  assert.deepEqual(
    versions().map((version) => version.filePath),
    [filePath, filePath],
  )
})

test('only the first declaration of a month leaves its run current', async () => {
  addRun()
  await register('socialSecurityWorkbookPath', 'X')
  // The first declaration replaces nothing, so the run stays as it was.
  assert.equal(runs()[0][0], null)
  assert.deepEqual(versions()[0].summary, { rowCount: 3, itemCount: 2, total: 0.3 })
  await register('socialSecurityWorkbookPath', 'Y')
  assert.equal(runs()[0][0], '本月社保源文件已更新')
})

test('switching back needs an intact copy', async () => {
  await registerTax('X')
  await registerTax('Y')
  addRun()
  // The current version is listed first, so Y comes before X.
  const [y, x] = versions()
  // Switching to the version that is already current leaves the run alone.
  assert.deepEqual(await setMonthlyPayrollSourceVersionCurrent(y.id), y)
  assert.equal(runs()[0][0], null)

  assert.partialDeepStrictEqual(await setMonthlyPayrollSourceVersionCurrent(x.id), {
    status: 'current',
    replacedAt: null,
  })
  assert.equal(runs()[0][0], '个税源文件已切回历史版本')

  // Y has been replaced by now, so switching to it depends on its copy: first altered, then gone.
  writeFileSync(String(y.archivePath), '?')
  await assert.rejects(setMonthlyPayrollSourceVersionCurrent(y.id), /副本已被修改或损坏，不能切回/)
  rmSync(String(y.archivePath))
  await assert.rejects(setMonthlyPayrollSourceVersionCurrent(y.id), /读不到该版本的副本.*ENOENT/)
  await assert.rejects(setMonthlyPayrollSourceVersionCurrent(99), /未找到源文件版本/)
  // The failed switches have left X in use.
  assert.deepEqual(states(), ['X.xlsx current', 'Y.xlsx replaced'])
})
