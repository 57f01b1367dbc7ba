/*
 * Drives the merge tool in a simulated portal and checks what it leaves behind: the saved PDF's
 * name, the order of its pages, the notices registered and the messages shown. Faults are put in
 * place before the merge button is pressed. `merge` then presses it, waits for the run to end,
 * reads the PDF from the output folder and deletes it. The last test calls `matchAgency` directly
 * and needs no page.
 */
import assert from 'node:assert/strict'
import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import {
  NOTICE_PAGE,
  noticeRegistration,
} from '../../../../../tests/support/portal/areas/notice-registration.ts'
import { useToolBench, WORK } from '../../../../../tests/support/portal/tool-bench.ts'
import { readPdfPages } from '../../../../../tests/support/printers.ts'
import { SCHOOL_UNIT } from '../../../../../tests/support/school.ts'
import { eventually } from '../../../../../tests/support/waiting.ts'
import { matchAgency } from './agency-match.ts'

const bench = useToolBench('voucher-merge/main.ts', noticeRegistration)
const open = () => bench.open(NOTICE_PAGE, { autoStart: false, unit: SCHOOL_UNIT })
/**
 * The numbers come in the order of the portal's own list, so the deepEqual checks depend on that
 * order too.
 */
const registered = () =>
  bench.state().notices.flatMap((each) => (each.isRegistered ? each.number : []))
const shown = () =>
  bench.view.run(`document.getElementById('salary-voucher-merge-status').textContent`)
/**
 * Answers the request for voucher 2 with a login page, `times` times. After one such answer a
 * later attempt still gets the voucher, which then comes last (1,3,2); after two it is given up
 * (1,3).
 */
const failSecond = (times: number) =>
  bench.portal.misbehave('voucher.pdf', {
    answer: 'login-page',
    times,
    when: ({ query }) => query.number === '2',
  })
/**
 * Uses the fault hook only as a signal. `when` returns false, so the 500 is not meant to be
 * served, but the request for voucher 2 runs `change` in the middle of the merge. A second request
 * for that voucher would run it again.
 */
const whileMerging = (change: () => void) =>
  bench.portal.misbehave('voucher.pdf', {
    answer: 500,
    when({ query }) {
      if (query.number === '2') change()
      return false
    },
  })

/**
 * Returns the file name and the page order as text: pages reading voucher1, voucher3 and voucher2
 * give "1,3,2".
 */
async function merge(button: string) {
  await bench.press(button)
  await bench.ended('__voucherMergeRunning')
  const folder = bench.core.instance.dataOutputRoot
  // Polls, because the file need not be in the folder at the moment the running flag drops.
  const name = await eventually(() => readdirSync(folder).find((each) => /^财政.*pdf$/.test(each)))
  const pages = await readPdfPages(readFileSync(join(folder, name)))
  // The search above takes the first matching name, so a file left here could be taken for the
  // result of a later merge.
  rmSync(join(folder, name))
  return { name, order: pages.map(({ text }) => text.replace('voucher', '')).join() }
}

test('the unit’s vouchers are merged, a late one last, and then registered', async () => {
  failSecond(1)
  await open()
  const { name, order } = await merge('#my-merge-btn')
  assert.match(name, /^财政凭证合并版_\d{8}_\(总3张\)/)
  assert.equal(order, '1,3,2')
  assert.deepEqual(registered(), [1, 2, 3])
})

test('with a voucher missing, the file is saved and nothing is registered', async () => {
  failSecond(2)
  await open()
  assert.equal((await merge('#my-merge-btn')).order, '1,3')
  // The joined alerts span several lines, hence the `s` flag. The ending `<!doctype` checks that
  // the message quotes the start of the page that came instead of a PDF.
  assert.match((await bench.alerts()).join(), /仍有 1 条失败.*请确认登录未失效：<!doctype/s)
  assert.deepEqual(registered(), [])
})

test('a voucher that comes late does not pass for the next one', async () => {
  await open()
  // Makes the viewer lag by one address. The first non-empty address is held back and `url` reads
  // as empty; setting the second one shows the first instead; from the third on, each address
  // shows as set. Empty addresses pass straight through and do not move this count. The tool must
  // notice that the second document is one it has already merged.
  await bench.view.run(`(() => {
    let [shown, late] = ['', '']
    const viewer = ${WORK}.querySelector('iframe').contentWindow.frames[0].PDFViewerApplication
    Object.defineProperty(viewer, 'url', {
      get: () => shown,
      set(address) {
        const isFirst = address && !late
        const isSecond = late && late !== 'shown' && address
        shown = isFirst ? '' : isSecond ? late : address
        if (isFirst || isSecond) late = isFirst ? address : 'shown'
      },
    })
  })()`)
  const { name, order } = await merge('#my-merge-btn')
  assert.match(name, /总2张/)
  assert.equal(order, '1,3')
  assert.match((await bench.alerts()).join(), /仍有 1 条失败.*已合并过的凭证/s)
  assert.deepEqual(registered(), [])
})

/**
 * Each row holds the end of the test's name, what changes on notice 1 during the merge, the
 * numbers registered afterwards and the text shown. In the second row the agency differs by a
 * trailing blank only, and that is enough to keep everything unregistered.
 */
const arrivals: [name: string, changed: object, registered: number[], said: RegExp][] = [
  ['is named and left', {}, [1, 2, 3], /登记完成。\n列表里另有 1 条.*\n5 .*\n请再点一次/],
  [
    'stops the registration unless all others are known',
    { agency: `${SCHOOL_UNIT.unitImportCode} ` },
    [],
    /未合并的通知书.*已合并的 3 条.*\n.*只勾选已合并/,
  ],
]
for (const [name, changed, expected, said] of arrivals)
  test(`a notice that arrives while others are merged ${name}`, async () => {
    const { notices } = bench.state()
    whileMerging(() => {
      // The newcomer goes to the front, so every position shifts by one and the former first
      // notice is now `notices[1]`, the one that gets `changed`. A tool that went by row position
      // would register the wrong notices.
      notices.unshift({ ...notices[0], number: 5 })
      Object.assign(notices[1], changed)
    })
    await open()
    await merge('#my-merge-btn')
    assert.deepEqual(registered(), expected)
    assert.match(await shown(), said)
  })

test('a new notice in the place of one that a colleague has registered is not registered', async () => {
  const { notices } = bench.state()
  for (const notice of notices) Object.assign(notice, { bill_id: `N-${notice.number}` })
  // The number of open notices stays at three: before the change they are 1, 2 and 3, afterwards
  // 2, 3 and 5. A count alone would therefore not reveal the swap; the bill ids differ.
  whileMerging(() => {
    // The copy must be taken before notice 1 is marked as registered, or number 5 would inherit
    // the mark.
    notices.push(Object.assign({ ...notices[0], number: 5 }, { bill_id: 'N-5' }))
    notices[0].isRegistered = true
  })
  await open()
  await merge('#my-merge-btn')
  // The 1 is the colleague's registration set above; the tool itself has added none.
  assert.deepEqual(registered(), [1])
  assert.match(await shown(), /未合并的通知书.*\n.*只勾选已合并/)
})

test('a registration that the portal refuses is not called complete', async () => {
  bench.portal.misbehave('notices/register', { answer: { message: '登记失败' } })
  await open()
  await merge('#my-merge-btn')
  assert.match(await shown(), /自动登记未完成：一体化提示“登记失败”\n.*全选/)
})

test('已登记合并 works only in its own tab, on what was ticked, and never registers', async () => {
  // With 1 and 2 registered, the second checkbox ticked further down belongs to voucher 2, so the
  // merged file must hold that page alone.
  for (const notice of bench.state().notices.slice(0, 2)) notice.isRegistered = true
  await open()
  await bench.press('#my-merge-registered-btn')
  assert.match(
    await eventually(async () => (await bench.alerts())[0]),
    /^自动合并失败：当前不是“已登记”页签/,
  )

  // The load handler is set before the tab is clicked, so the load cannot be missed. The promise
  // resolves only after the checkbox in the newly loaded list has been clicked.
  await bench.view.run(`new Promise((resolve) => {
    ${WORK}.querySelector('iframe').onload = ({ target }) =>
      resolve(target.contentDocument.querySelectorAll('.datagrid-body input')[1].click())
    ${WORK}.querySelector('#registered').click()
  })`)
  // Counted right before the merge, so the comparison at the end covers this run only.
  const requestsBefore = bench.portal.received('notices/register').length
  const { name, order } = await merge('#my-merge-registered-btn')
  assert.match(name, /^财政凭证合并版_已登记_/)
  assert.equal(order, '2')
  assert.equal(bench.portal.received('notices/register').length, requestsBefore)
})

test('a unit is found by its code, else by its name, and never guessed', () => {
  const agencies = [
    { id: 'a', code: '101001', text: '青禾小学' },
    { id: 'b', code: '', text: '101002 青禾小学分校' },
  ]
  const match = (unitImportCode: string, unitFullName: string) =>
    matchAgency(agencies, { unitImportCode, unitFullName })?.id
  // In turn: the code is found behind the prefix `32-`; 101002 is found in the text of b although
  // the name alone would fit both; an unknown code falls back to the name; with neither there is
  // no match.
  assert.deepEqual(
    [match('32-101001', ''), match('101002', '青禾小学'), match('9', '分校'), match('', '')],
    ['a', 'b', 'b', undefined],
  )
  // Both texts contain this name, so without a code the match has to fail and list the candidates.
  assert.throws(() => match('', '青禾小学'), /单位名称匹配到多个一体化单位：青禾小学、101002/)
})
