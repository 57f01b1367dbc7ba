import assert from 'node:assert/strict'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import path from 'node:path'
import { after, test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import { appInstance } from '../instance/index.ts'
import { readLastPush } from './last-push.ts'
import {
  adoptRestore,
  arePushesKnown,
  clearRestoreMaintenanceRequired,
  clearSyncRebuildRequired,
  findOwnRestoreSince,
  isSyncRebuildRequiredByRestore,
  markBusinessDataRestored,
  markRestoreBegun,
  markRestoreMaintenanceRequired,
  nameRestoredPc,
  notePush,
  noteRestoreOfOtherPc,
  readRestoredAt,
  readRestoredAtForPushGuard,
  readRestoreMaintenanceRequirement,
  readRestoreSafetyMarker,
  readRestoreToTell,
  settleRestoreInFuture,
} from './marker.ts'

const RESTORED_AT = '2025-03-01T08:30:05.123Z'
const MAINTENANCE = { requiredAt: RESTORED_AT, safetyBackupPath: 'D:\\备份', message: '' }

const business = await openBusiness()
mkdirSync(appInstance().userDataRoot, { recursive: true })
after(() => business.close())

const file = path.join(appInstance().userDataRoot, 'last-business-restore.json')
const write = (text: string) => writeFileSync(file, text)

test('a restore leaves its traces until the sync is rebuilt', () => {
  assert.equal(readRestoreSafetyMarker(), undefined)
  assert.equal(isSyncRebuildRequiredByRestore(), false)
  assert.equal(readRestoredAtForPushGuard(), undefined)

  markRestoreBegun('D:\\安全.qhxcbackup', '恢复尚未完成', new Date(RESTORED_AT))
  markRestoreMaintenanceRequired('D:\\安全.qhxcbackup', '恢复失败；自动回滚失败')
  assert.equal(readRestoreMaintenanceRequirement()?.safetyBackupPath, 'D:\\安全.qhxcbackup')
  assert.throws(readRestoredAtForPushGuard, { message: '恢复安全标记处于维护状态，不能继续推送' })

  clearRestoreMaintenanceRequired()
  assert.equal(readRestoreMaintenanceRequirement(), undefined)
  assert.equal(readRestoredAtForPushGuard(), RESTORED_AT)
  assert.equal(isSyncRebuildRequiredByRestore(), true)

  clearSyncRebuildRequired()
  assert.equal(isSyncRebuildRequiredByRestore(), false)
  assert.equal(readRestoredAtForPushGuard(), RESTORED_AT)
})

test('a restore under a clock years ahead counts as made when the right clock first pushes', () => {
  const future = '2035-03-01T08:00:00.000Z'
  markBusinessDataRestored(new Date(future))
  settleRestoreInFuture({ year: 2025, month: 3 }, new Date(2009, 0, 5)) // fallen back
  settleRestoreInFuture({ year: 2025, month: 2 }, new Date(2025, 2, 10))
  assert.equal(readRestoredAtForPushGuard(), future)
  const today = new Date(2025, 2, 10)
  settleRestoreInFuture({ year: 2025, month: 3 }, today)
  settleRestoreInFuture({ year: 2025, month: 4 }, new Date(2025, 3, 10))
  assert.equal(readRestoredAtForPushGuard(), today.toISOString())
  assert.equal(isSyncRebuildRequiredByRestore(), true)
})

test('a restore under the right clock counts again once a clock that fell back is put right', () => {
  const [restored, fallenBack] = [new Date(2025, 3, 10), new Date(2025, 2, 10)]
  markBusinessDataRestored(restored)
  const push = (month: number) => settleRestoreInFuture({ year: 2025, month }, fallenBack)
  push(3)
  assert.equal(readRestoredAt(fallenBack), fallenBack.toISOString())
  assert.equal(readRestoredAt(new Date(2025, 3, 11)), restored.toISOString())
  push(4)
  assert.equal(readRestoredAt(fallenBack), restored.toISOString())
})

test('a restore leaves open what was pushed in its month and earlier ones', () => {
  const [march, april] = [3, 4].map((month) => ({ year: 2025, month }))
  markBusinessDataRestored(new Date(2025, 2, 31, 23, 59))
  assert.deepEqual([march, april].map(arePushesKnown), [false, true])
  markBusinessDataRestored(new Date(2025, 3, 1))
  assert.deepEqual([march, april].map(arePushesKnown), [false, false])
})

const firstSyncs: [what: string, isNewPc: boolean, pushesSince: boolean, doubt?: string][] = [
  ['a new PC', true, false],
  ['a new PC that has pushed since its restore', true, true, RESTORED_AT],
  ['a PC at work', false, false, RESTORED_AT],
]
for (const [what, isNewPc, pushesSince, doubt] of firstSyncs)
  test(`after the first sync, ${what} doubts ${doubt ? 'as before' : 'nothing'}`, () => {
    rmSync(file, { force: true })
    markRestoreBegun('D:\\安全.qhxcbackup', '', new Date(RESTORED_AT))
    clearRestoreMaintenanceRequired(isNewPc)
    if (pushesSince) notePush()
    adoptRestore(undefined)
    assert.equal(readRestoredAt(), doubt)
  })

test('the other PC’s restore raises doubts, and only this one’s own holds back pay back', () => {
  const months = [2, 3, 4].map((month) => ({ year: 2025, month }))
  markBusinessDataRestored(new Date(2025, 1, 10))
  noteRestoreOfOtherPc(new Date(2025, 2, 10).toISOString())
  assert.deepEqual(months.map(arePushesKnown), [false, false, true])
  assert.deepEqual(months.map(findOwnRestoreSince).map(Boolean), [true, false, false])
})

test('the other PC hears of a restore here, but not of its own or of one under an earlier version', () => {
  markRestoreBegun('D:\\安全.qhxcbackup', '', new Date(RESTORED_AT))
  clearRestoreMaintenanceRequired()
  assert.equal(readRestoreToTell().restoredAt, RESTORED_AT)
  noteRestoreOfOtherPc('2035-03-01T08:00:00.000Z')
  assert.equal(readRestoreToTell().restoredAt, undefined)
  write(JSON.stringify({ restoredAt: RESTORED_AT, syncRebuildRequired: false }))
  assert.equal(readRestoreToTell().restoredAt, undefined)
})

test('a restore that the other PC tells of counts here too, and being told again it stays settled', () => {
  rmSync(file, { force: true })
  noteRestoreOfOtherPc('2035-03-01T08:00:00.000Z')
  assert.equal(nameRestoredPc(), '另一台电脑')
  assert.equal(isSyncRebuildRequiredByRestore(), false)
  const today = new Date(2025, 2, 10)
  settleRestoreInFuture({ year: 2025, month: 3 }, today)
  noteRestoreOfOtherPc('2035-03-01T08:00:00.000Z')
  noteRestoreOfOtherPc(RESTORED_AT)
  assert.equal(readRestoredAt(today), today.toISOString())
  markBusinessDataRestored(today)
  assert.equal(nameRestoredPc(), '本机')
})

test('a damaged note of the last push hinders none, and one that came with a copied folder says nothing', () => {
  const noteOf = (pc: string) => path.join(appInstance().userDataRoot, `last-push-${pc}.txt`)
  for (const pc of ['OTHER-PC', hostname()]) writeFileSync(noteOf(pc), '\0')
  notePush()
  const last = readLastPush()
  assert.notEqual(last, '\0')
  rmSync(noteOf(hostname()))
  assert.ok(!['\0', last].includes(readLastPush()))
})

const damaged: [content: unknown, reason: string][] = [
  [[], '格式无效'],
  [{}, '缺少恢复日期和维护状态'],
  [{ restoredAt: '昨天' }, '恢复日期无效'],
  [{ restoredAt: RESTORED_AT, syncRebuildRequired: 'true' }, '同步状态无效'],
  [{ maintenance: { ...MAINTENANCE, safetyBackupPath: '' } }, '维护状态无效'],
]
for (const [content, reason] of damaged)
  test(`a marker ${JSON.stringify(content)} counts as the worst case`, () => {
    write(JSON.stringify(content))
    const message = `恢复安全标记无法确认，已停止操作：${reason}`
    assert.throws(readRestoredAtForPushGuard, { message })
    assert.equal(arePushesKnown({ year: 2035, month: 1 }), false)
    assert.equal(isSyncRebuildRequiredByRestore(), true)
    const maintenance = readRestoreMaintenanceRequirement()
    assert.equal(maintenance?.safetyBackupPath, '请从备份目录人工选择最近的“恢复前全量备份”')
    assert.equal(maintenance?.message, message)
  })

test('maintenance alone is a valid marker, and a new restore overwrites any other', () => {
  write(JSON.stringify({ maintenance: MAINTENANCE }))
  assert.deepEqual(readRestoreMaintenanceRequirement(), MAINTENANCE)
  write('{')
  markRestoreBegun('D:\\原件', '应急恢复尚未完成')
  assert.equal(readRestoreMaintenanceRequirement()?.safetyBackupPath, 'D:\\原件')
  markBusinessDataRestored(new Date(RESTORED_AT))
  assert.equal(readRestoredAtForPushGuard(), RESTORED_AT)
})
