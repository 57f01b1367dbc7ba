/**
 * A unit with ten years of 400 people and 20,000 invoices: the start, the first opening of each
 * module, and the window while the long operations run.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { transact } from '../../src/main/app/database/index.ts'
import { getBackupFolder } from '../../src/main/backup/folder.ts'
import { repos } from '../../src/main/reimbursement/index.ts'
import { openBrowserWindow } from '../../src/shell/browser.ts'
import { startTestApp } from '../../tests/support/app.ts'
import { storeSealedMonths } from '../../tests/support/history.ts'
import { sampleInvoice } from '../../tests/support/invoices.ts'
import { generateMonth, prepareMonth, SAMPLE_DAY } from '../../tests/support/month.ts'
import { defaultPassword } from '../../tests/support/running-core.ts'
import { inventSchool } from '../../tests/support/school.ts'
import {
  copyRunIntoTenYears,
  INVOICE_COUNT,
  storeTenYearsOfInvoices,
  TEN_YEARS,
  withDatabaseOf,
} from '../../tests/support/ten-years.ts'
import { longestStandstill, median, report, timeOf } from '../measure.ts'
import { CORE_ENVIRONMENT } from '../start.ts'

const OPEN_INVOICES = 200
const ROUNDS = 5
const LONGEST_STANDSTILL_MS = 500

const school = inventSchool(400)
/** By these texts a module shows that its data has come. */
const MODULES = {
  工资数据: ['行，1-100'],
  工资业务: ['已检测', '可发起月结'],
  报账业务: [String(sampleInvoice(0).seller_name)],
  统计分析: ['五级'],
  人事管理: ['行，1-100'],
}

await using app = await startTestApp({ now: SAMPLE_DAY })
/**
 * The order matters: this leaves the app stopped, so the timed starts have its folder to
 * themselves. They yield the launch time by which measureModules divides, and measureModules
 * restarts the app and leaves it logged in for the long operations.
 */
const backupFolder = await storeTenYears()
const launchMs = await measureStart()
await measureModules()
await measureLongOperations()

/**
 * Works in two stages: the sealed months and invoices go straight into the database while the app
 * is stopped, then the running app generates a real month, which copyRunIntoTenYears spreads over
 * the history.
 */
async function storeTenYears() {
  await app.stop()
  const folder = await withDatabaseOf(app, async () => {
    await transact((db) => {
      storeSealedMonths(db, school.people.length, TEN_YEARS)
      storeTenYearsOfInvoices(db)
      // These 200 invoices come on top of the ten years, with numbers that go on from
      // INVOICE_COUNT.
      for (let number = 0; number < OPEN_INVOICES; number++)
        repos.invoice.insert(db, sampleInvoice(INVOICE_COUNT + number))
    })
    // Asked for while the database is open. The path lies under the app's root, which measureStart
    // relies on when it derives the same folder for the empty drive.
    return getBackupFolder()
  })
  await app.restart()
  await generateMonth(app, await prepareMonth(app, { school }))
  await copyRunIntoTenYears(app)
  await app.stop()
  return folder
}

/** Every start is the first of its day, as in an office: the daily backup runs beside it. */
async function measureStart() {
  const emptyDrive = join(app.root, 'empty')
  mkdirSync(emptyDrive)
  const profileFolder = join(app.root, 'bare-browser')
  const rounds: { launch: number; bare: number; empty: number; full: number }[] = []
  // Six rounds run and five count, as the first is dropped below.
  for (let round = 0; round <= ROUNDS; round++) {
    // Swapping the root in the path gives the matching backup folder on each drive. Without this
    // removal a later round would find the backup of an earlier one. A folder that does not exist
    // yet is no error.
    for (const drive of [app.root, emptyDrive])
      rmSync(backupFolder.replace(app.root, drive), { recursive: true, force: true })
    // The four are awaited one by one, so no two starts compete. The first two share a browser
    // profile.
    rounds.push({
      launch: await timeLaunch(profileFolder),
      bare: await timeUntilShown('timed-window.ts', profileFolder),
      empty: await timeUntilShown('timed-start.ts', emptyDrive),
      full: await timeUntilShown('timed-start.ts', app.root),
    })
  }
  // The first round only warms up.
  rounds.shift()
  console.table(rounds)
  // Divides within each round before taking the median, so that a slow spell of the machine weighs
  // on both sides. A full start of 3,000 ms beside a bare one of 1,500 ms gives 2.
  const ratioTo = (floor: 'launch' | 'bare' | 'empty') =>
    median(rounds.map((ms) => ms.full / ms[floor]))
  report('start to the login page / bare browser', ratioTo('bare'), 2.5)
  report('start to the login page / empty installation', ratioTo('empty'), 1.3)
  console.log(
    `start to the login page / the browser's launch alone: ${ratioTo('launch').toFixed(2)}`,
  )
  return median(rounds.map(({ launch }) => launch))
}

/** The browser alone: neither Node's own start nor the loading of the driver counts. */
async function timeLaunch(profileFolder: string) {
  const look = { title: '', width: 1280, height: 820, isVisible: false }
  const startedAt = performance.now()
  const page = await openBrowserWindow({ ...look, profileFolder })
  // The promise hands its own resolve function to requestAnimationFrame, so this returns at the
  // page's next frame, when the browser is running and not merely connected.
  await page.evaluate(() => new Promise(requestAnimationFrame))
  const ms = performance.now() - startedAt
  // Closed after the clock is read but before returning, as the next timing opens the same profile
  // folder.
  await page.context().close()
  return Math.round(ms)
}

/**
 * Starts the script as its own process and waits for the message 'shown'. Unlike timeLaunch, this
 * includes Node's start and the loading of modules.
 */
async function timeUntilShown(script: string, folder: string) {
  const child = fork(join(import.meta.dirname, '..', script), [folder], {
    env: { ...CORE_ENVIRONMENT, DISPLAY: '', WAYLAND_DISPLAY: '' },
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  })
  // Listening begins before the wait, so an early exit is not missed. The same promise serves
  // twice: to end the race, and to wait for the child at the end.
  const ended = once(child, 'exit')
  const ms = await timeOf(async () => {
    // Both events resolve to a list of their arguments. An exit puts its code first, which is
    // never 'shown', so a script that dies early throws instead of hanging or giving a time.
    const [word] = await Promise.race([once(child, 'message'), ended])
    if (word !== 'shown') throw new Error(`${script} ended before it showed anything`)
  })
  // Closes the channel to the child and then waits for its exit, so that it does not run on beside
  // the next timing.
  child.disconnect()
  await ended
  return Math.round(ms)
}

/**
 * Restarts the app in each of three rounds and reloads the page before each module, so that none
 * finds a page in which it was opened before. The login has its own entry, because it opens a
 * module too.
 */
async function measureModules() {
  const times: [module: string, ms: number][] = []
  for (let round = 0; round < 3; round++) {
    await app.restart()
    // The first module opens with the login.
    await app.page.locator('#password').fill(defaultPassword)
    await app.page.getByText('记住登录').click()
    times.push(['一体化系统', await timeOpening('立即登录', ['初始化工资数据'])])
    for (const [module, texts] of Object.entries(MODULES)) {
      await reload()
      times.push([module, await timeOpening(module, texts)])
    }
  }
  // Groups the three times of each module and keeps the middle one: 300, 120 and 130 ms give 130.
  // With a launch of 400 ms that is 0.325.
  for (const [module, rounds] of Map.groupBy(times, ([module]) => module)) {
    const ms = median(rounds.map(([, ms]) => ms))
    report(`first opening of ${module} / the browser's launch`, ms / launchMs, 0.5)
  }
}

/** Timed inside the page: the driver's own looking would take longer than an opening. */
function timeOpening(button: string, texts: readonly string[]) {
  return app.page.getByRole('button', { name: button, exact: true }).evaluate(async (it, texts) => {
    const nextFrame = () => new Promise(requestAnimationFrame)
    ;(it as HTMLElement).click()
    // The clock starts once the module bar is there. After the login button this leaves out the
    // login itself; for the other modules the bar is already there, so timing starts straight
    // after the click.
    while (!document.querySelector('nav[aria-label="模块"]')) await nextFrame()
    const startedAt = performance.now()
    // All the texts must be present at the same moment. The check runs once a frame, which makes a
    // frame the finest difference it can tell.
    while (!texts.every((text) => document.body.textContent.includes(text))) {
      if (performance.now() - startedAt > 60_000) throw new Error(`Never shown: ${texts}`)
      await nextFrame()
    }
    return performance.now() - startedAt
  }, texts)
}

/**
 * The steps build on each other: the close needs the month just generated, and the sync needs the
 * first package and the chosen drive before it.
 */
async function measureLongOperations() {
  // Ten minutes also apply to the wait in watch, since an operation on ten years of data can
  // outlast Playwright's usual 30 seconds.
  app.page.setDefaultTimeout(600_000)
  await reload()
  await press('工资业务')
  await app.page.getByText('可发起月结').waitFor()
  await app.page.locator('.el-button--primary', { hasText: /^\s*工资报账\s*$/ }).click()
  await watch('generation', '确认并开始', '正在生成报表')
  await press('月结')
  await watch('close', '确认月结', '正在月结')

  await press('设置 / 备份')
  await app.page.getByRole('tab', { name: '备份与恢复' }).click()
  // The answers to file dialogs are queued before the click that asks for them; the first sync
  // below does the same with two paths.
  await app.queueDialogs(join(app.root, 'backup.zip'))
  await watch('backup', '全量备份所有数据', '正在备份')

  await reload()
  await press('同步数据')
  await app.queueDialogs(join(app.root, 'first.zip'), join(app.root, 'ferry'))
  await press('本机作为基准端：创建首次同步包')
  await watch('first sync', '创建首次同步包', '正在创建首次同步包')
  await press('选择摆渡盘')
  await watch('sync', '同步数据', '正在同步')
}

/** Fails unless the window says what it is doing, and then that it has succeeded. */
async function watch(what: string, button: string, words: string) {
  const { page } = app
  const standstillMs = await longestStandstill(page, async () => {
    // The observer is in place before the button is pressed, so even a short message is noticed. A
    // handle refers to the object inside the page, so the later wait sees its changes; a plain
    // evaluate would return a copy that stays false.
    const said = await page.evaluateHandle((words) => {
      const said = { isShown: false, isOver: false }
      new MutationObserver(() => {
        const lines = [...document.querySelectorAll('[role="status"]')]
        const isThere = lines.some((line) => line.textContent.includes(words))
        // Once the words have been shown, this stays true. Their absence then means the end, while
        // before they appear the same absence means nothing yet.
        said.isShown ||= isThere
        said.isOver = said.isShown && !isThere
      }).observe(document.body, { subtree: true, childList: true, characterData: true })
      return said
    }, words)
    await press(button)
    await page.waitForFunction((said) => said.isOver, said)
  })
  // The end of the message does not tell success from failure, so error messages are looked for
  // before the time is reported.
  const failures = await page.locator('.el-message--error').allInnerTexts()
  if (failures.length) throw new Error(`The ${what} failed: ${failures}`)
  report(`${what}: longest standstill in ms`, standstillMs, LONGEST_STANDSTILL_MS)
}

/**
 * Waits for a text of the freshly loaded page, so that callers do not press a button of the old
 * one.
 */
async function reload() {
  await app.page.reload()
  await app.page.getByText('暂时打不开一体化系统').waitFor()
}

/**
 * A button on the page and one in a dialog can share a name, as 同步数据 both opens and starts the
 * sync. Taking the last match avoids Playwright's error on several matches and picks the one later
 * in the document.
 */
function press(name: string) {
  return app.page.getByRole('button', { name, exact: true }).last().click()
}
