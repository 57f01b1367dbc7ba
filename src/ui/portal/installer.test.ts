import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { createConsoleRelay, pushLogLineOf } from './console-relay.ts'
import { type InstallTarget, ScriptInstaller } from './installer.ts'

const CLEAN = { ok: true, count: 2, totalCount: 2, failedCount: 0, mainFrameOk: true }
const refuse = () => Promise.reject(new Error('refused'))

/** Lets 20 seconds pass with loads at these times, and tells when the frames were asked. */
async function simulate(t: TestContext, loadTimes: number[], target: Partial<InstallTarget> = {}) {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] })
  t.mock.method(console, 'warn', () => {})
  const passes: number[] = []
  let builds = 0
  const installer = new ScriptInstaller({
    canInstall: () => true,
    buildScripts: async () => [{ name: '工具', code: String(++builds) }],
    runInTopFrame: async () => {},
    ...target,
    async runInAllFrames(code) {
      passes.push(Date.now())
      return target.runInAllFrames?.(code) ?? CLEAN
    },
  })
  while (Date.now() < 20_000) {
    if (loadTimes.includes(Date.now())) installer.request(900)
    t.mock.timers.tick(100)
    await new Promise(setImmediate)
  }
  return { passes, builds }
}

const every100 = (count: number) => Array.from({ length: count }, (_, index) => index * 100)
const slow = () => new Promise<typeof CLEAN>((done) => setTimeout(done, 1500, CLEAN))

const cases: [what: string, number[], Partial<InstallTarget>, passes: number[], builds: number][] =
  [
    ['a burst gives one pass and a safety pass', every100(10), {}, [1800, 3600], 1],
    ['a long burst waits two seconds at most', every100(15), {}, [2000, 3800], 1],
    [
      'three retries',
      [0],
      { runInAllFrames: refuse, runInTopFrame: refuse },
      [900, 1400, 2600, 4600],
      1,
    ],
    ['the top frame alone is enough', [0], { runInAllFrames: refuse }, [900, 2700], 1],
    [
      'a load during a pass gives a rerun',
      [0, 1000],
      { runInAllFrames: slow },
      [900, 2900, 6200],
      2,
    ],
    ['another site gets nothing', [0], { canInstall: () => false }, [], 0],
  ]
for (const [what, loadTimes, target, passes, builds] of cases)
  test(what, async (t) =>
    assert.deepEqual(await simulate(t, loadTimes, target), { passes, builds }),
  )

test('the logs get marked lines and warnings, but only 200 a minute', (t) => {
  t.mock.timers.enable({ apis: ['Date'] })
  const lines: string[] = []
  const relay = createConsoleRelay((line) => lines.push(line))
  relay('[voucher-check] 开始', 1)
  for (let count = 0; count < 250; count++) relay('警告', 2)
  t.mock.timers.tick(60_000)
  relay('[salary-export] 开始', 1)
  assert.deepEqual([lines.length, lines[0], lines[200]], [201, '警告', '[salary-export] 开始'])
  assert.partialDeepStrictEqual(pushLogLineOf('[voucher-push]  失败数 2'), {
    level: 'warn',
    message: '凭证｜失败数 2',
  })
  assert.equal(pushLogLineOf('[voucher-push] 总数：7，成功数：7，失败数：0')?.level, 'info')
})
