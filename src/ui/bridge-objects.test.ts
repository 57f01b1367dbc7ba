import assert from 'node:assert/strict'
import { test } from 'node:test'
import { IPC_POLICIES } from '../shared/requests/index.ts'
import { type CoreLink, createBridge } from './bridge-objects.ts'

const startArguments = [
  '--window',
  `--payroll-instance-summary=${encodeURIComponent('{"displayName":"青禾工资报账系统"}')}`,
]

function recordingLink() {
  const sent: [channel: string, ...values: unknown[]][] = []
  const subscribers = new Map<object, (payload: unknown) => void>()
  const link: CoreLink = {
    async request(channel, values) {
      sent.push([channel, ...values])
    },
    subscribe(event, callback) {
      const subscription = { event }
      subscribers.set(subscription, callback)
      return () => subscribers.delete(subscription)
    },
  }
  return { link, sent, subscribers, ...createBridge(link, startArguments) }
}

test('each method sends its arguments as its handler wants them', async () => {
  const { salaryApi, api, sent } = recordingLink()
  const calls: [call: () => Promise<unknown>, ...expected: unknown[]][] = [
    [
      () => salaryApi.authLogin('admin', '246810'),
      'auth:login',
      { username: 'admin', password: '246810', remember: true },
    ],
    [() => salaryApi.listLookupFailures(), 'archive:list-lookup-failures', {}],
    [
      () => salaryApi.execInAllPortalFrames(3, 'x'),
      'integration:exec-in-all-frames',
      { webContentsId: 3, code: 'x' },
    ],
    [
      () => salaryApi.capturePortalRecordingScreenshot(3, { sequence: 3 }),
      'integration:capture-recording-screenshot',
      { webContentsId: 3, sequence: 3 },
    ],
    [() => salaryApi.listSystemPrintFonts(), 'print:list-system-fonts', false],
    [() => salaryApi.clearWorksheet('w1'), 'worksheet:clear', 'w1'],
    [() => api.import.chooseFile(), 'reimbursement:import:choose-file'],
    [() => api.crud.update('invoices', 1, {}), 'reimbursement:crud:update', 'invoices', 1, {}],
    [() => api.print.currentView(), 'reimbursement:print:currentView', {}],
    [() => api.pushLog.append('完成'), 'push-log:append', '完成'],
  ]
  for (const [call] of calls) await call()
  assert.deepEqual(
    sent,
    calls.map(([, ...expected]) => expected),
  )
})

test('the methods reach every channel', async () => {
  const { salaryApi, api, sent } = recordingLink()
  const groups = Object.values(api).flatMap((group) => Object.entries(group))
  for (const [name, method] of [...Object.entries(salaryApi), ...groups])
    if (typeof method === 'function' && !/^(on|off)[A-Z]/.test(name)) await method()
  assert.deepEqual(new Set(sent.map(([channel]) => channel)), new Set(IPC_POLICIES.keys()))
})

test('one subscription of salaryApi leaves alone, those of an invoice event together', () => {
  const { salaryApi, api, subscribers } = recordingLink()
  const leave = salaryApi.onAutoSyncResult(() => {})
  salaryApi.onAutoSyncResult(() => {})
  leave()
  assert.equal(subscribers.size, 1)

  api.invoice.onProcessProgress(() => {})
  api.invoice.onProcessProgress(() => {})
  api.invoice.onFileDetected(() => {})
  api.invoice.offProcessProgress()
  assert.deepEqual(
    [...subscribers.keys()],
    [{ event: 'unified-sync:auto-result' }, { event: 'invoice:fileDetected' }],
  )
})

test('the pages know their installation, or get no bridge', () => {
  assert.equal(recordingLink().salaryApi.appInstance.displayName, '青禾工资报账系统')
  assert.throws(() => createBridge(recordingLink().link, []), { message: '缺少安装实例信息' })
})
