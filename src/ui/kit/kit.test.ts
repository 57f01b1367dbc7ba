import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { refusalDuring, SYNC_LABEL } from '../../shared/app/busy.ts'
import { errorMessage } from '../../shared/app/error-message.ts'
import { latestOnly, useLatestRead } from './latest.ts'
import { localTime } from './local-time.ts'
import { callExclusively, callInBackground, countRequest } from './requests.ts'

const failures: [failure: unknown, shown: string][] = [
  [new Error('用户名或密码错误'), '用户名或密码错误'],
  [
    new Error("Error invoking remote method 'auth:login': Error: 用户名或密码错误"),
    '用户名或密码错误',
  ],
  [new Error('error: 文件已打开'), '文件已打开'],
  [new Error('Error: '), '保存失败'],
  ['磁盘已满', '磁盘已满'],
  [undefined, '保存失败'],
  [
    new Error('UNIQUE constraint failed: 在职工资.证件号码, 在职工资.工资批次编码'),
    '已有“证件号码”和“工资批次编码”相同的记录，没有保存',
  ],
  [new Error('database or disk is full'), '操作没有完成：磁盘已满，请清理磁盘后重试'],
]
for (const [failure, shown] of failures)
  test(`failure shown as ${shown}: ${failure}`, () =>
    assert.equal(errorMessage(failure, '保存失败'), shown))

test('only the latest read counts', () => {
  const reads = latestOnly()
  const isFirstLatest = reads.begin()
  const isSecondLatest = reads.begin()
  assert.deepEqual([isFirstLatest(), isSecondLatest()], [false, true])
})

test('an overtaken read neither answers, fails nor ends the waiting', async () => {
  const reads = useLatestRead()
  const heard: unknown[] = []
  const hear = (outcome: unknown) => void heard.push(outcome)
  const last = Promise.withResolvers<string>()
  const [answered, failed, latest] = [
    async () => 'stale',
    () => Promise.reject(new Error('stale')),
    () => last.promise,
  ].map((read) => reads.run({ read, take: hear, fail: hear }))
  await Promise.all([answered, failed])
  assert.deepEqual([heard, reads.isRunning.value], [[], true])
  last.resolve('fresh')
  await latest
  assert.deepEqual([heard, reads.isRunning.value], [['fresh'], false])
})

test('stored times are UTC and shown in local time', () => {
  const zone = process.env.TZ
  process.env.TZ = 'Asia/Shanghai'
  assert.equal(localTime('2025-03-01 08:00:00'), '2025/03/01 16:00:00')
  assert.equal(localTime('2025-03-01T16:30:00.000Z'), '2025/03/02 00:30:00')
  assert.equal(localTime('三月'), '三月')
  if (zone) process.env.TZ = zone
  else delete process.env.TZ
})

test('an exclusive call waits for running requests, background reads wait for it', async () => {
  const events: string[] = []
  const core = (name: string, ms: number) => () =>
    countRequest(
      (async () => {
        events.push(`${name} begins`)
        await pause(ms)
        events.push(`${name} ends`)
      })(),
    )
  // One request leads to the next, as when a page loads.
  const loading = core('list', 30)().then(core('details', 30))
  const closing = callExclusively(core('close', 30))
  const polling = callInBackground(core('poll', 0))
  await Promise.all([loading, closing, polling])
  assert.deepEqual(events, [
    'list begins',
    'list ends',
    'details begins',
    'details ends',
    'close begins',
    'close ends',
    'poll begins',
    'poll ends',
  ])
})

test('a background read waits for the longest automatic sync, and for no other refusal', async (t) => {
  t.mock.timers.enable({ apis: ['Date', 'setTimeout'] })
  const refusals = [
    ...Array(100).fill(refusalDuring(SYNC_LABEL)),
    '',
    '当前用户缺少权限：payroll.edit',
  ]
  async function read() {
    const refusal = refusals.shift()
    if (refusal) throw new Error(refusal)
    return '在职工资'
  }
  const reading = callInBackground(read)
  while (refusals.length > 1) {
    await new Promise(setImmediate)
    t.mock.timers.tick(1000)
  }
  assert.equal(await reading, '在职工资')
  await assert.rejects(callInBackground(read), /缺少权限/)
})

test('an exclusive call waits for the slowest background read, and 15 seconds for other work', async (t) => {
  t.mock.timers.enable({ apis: ['Date', 'setTimeout'] })
  const events: string[] = []
  const request = (name: string, ms: number) => () =>
    countRequest(
      new Promise<void>((answer) => setTimeout(answer, ms)).then(() => void events.push(name)),
    )
  async function passSeconds(count: number) {
    for (let second = 0; second < count; second++) {
      t.mock.timers.tick(1000)
      await new Promise(setImmediate)
    }
  }
  void callInBackground(request('read', 60_000))
  void callExclusively(request('push', 0))
  await passSeconds(70)
  void request('backup', 60_000)()
  void callExclusively(request('close', 0))
  await passSeconds(70)
  assert.deepEqual(events, ['read', 'push', 'close', 'backup'])
})

test('an exclusive call sends what was confirmed, whatever is edited during the wait', async () => {
  const people = ['张三', '李四']
  const loading = countRequest(pause(30))
  const removed = callExclusively(
    async (names: string[], note?: string) => [names, note],
    people,
    undefined,
  )
  people.pop()
  await loading
  assert.deepEqual(await removed, [['张三', '李四'], undefined])
})
