/*
 * Pins down the rules of the ferry-disk sync with hand-made values alone, so no database, disk or
 * real clock takes part. Each test feeds literals to the functions it imports and compares the
 * whole answer. Two builders, `change` and `month`, fill in just the fields that the rules look
 * at, hence the casts. The tests share no changing state and can run in any order. Where a rule
 * has a rank or an order, the cases break several rules at once to show which one speaks first.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type AutoSyncSituation, decideAutoSync, normalizeAutoSyncSettings } from './auto-sync.ts'
import { parseUniqueConstraintError } from './business-keys.ts'
import { syncCanonicalJson } from './canonical-json.ts'
import { compactChangeLog, orderChangesForApply, type RecordChange } from './changes.ts'
import { buildHistoryMonthDiff } from './history-month-diff.ts'
import { chooseHistoryMonth, type HistoryMonthSnapshot } from './history-months.ts'
import {
  checkPackageAcceptance,
  isSyncPackageFileName,
  legacyPackageLastSequence,
  type SyncPackageManifest,
} from './packages.ts'

test('canonical JSON sorts members as texts, at every depth', () => {
  const nested = { b: 1, a: [2, { d: null, c: true }] }
  assert.equal(syncCanonicalJson(nested), '{"a":[2,{"c":true,"d":null}],"b":1}')
  // JavaScript itself lists the keys 9 and 10 by number, so "10" ahead of "9" proves a sort by
  // text. NaN and an undefined array element become null, while an undefined member vanishes.
  const odd = { 9: Number.NaN, 10: [undefined], absent: undefined }
  assert.equal(syncCanonicalJson(odd), '{"10":[null],"9":null}')
})

/**
 * Without `parent` the record refers to nothing; with it, the single reference points into the
 * same table.
 */
const change = (syncUid: string, sequence: number, baseRevision = 0, parent?: string) =>
  ({
    tableName: 't',
    syncUid,
    sequence,
    baseRevision,
    payload: { values: {}, references: parent && { to: { tableName: 't', syncUid: parent } } },
  }) as RecordChange

test('the changes of a record fold into its last, which reaches back to the first base', () => {
  // Record a has sequences 1, 3 and 4. Only 4 survives, with base 0 taken from 1 in place of its
  // own 2, and 1 and 3 are voided. Record b keeps base 7 and comes first, since 2 is below 4.
  const log = [change('a', 1), change('b', 2, 7), change('a', 3, 1), change('a', 4, 2)]
  assert.deepEqual(compactChangeLog(log), {
    changes: [change('b', 2, 7), change('a', 4, 0)],
    voidedSequences: [1, 3],
  })
})

test('a record follows the one it refers to, unless that is here already', () => {
  // `isHere` is one answer for every record asked about: all are in the database already, or none
  // is.
  const order = (changes: RecordChange[], isHere = false) =>
    orderChangesForApply(changes, () => isHere).map(({ syncUid }) => syncUid)
  assert.deepEqual(order([change('a', 1, 0, 'b'), change('b', 2)]), ['b', 'a'])
  // Each record waits for the other. If both are here the given order stands; if neither is, no
  // order can work and the call must throw.
  const circle = [change('a', 1, 0, 'b'), change('b', 2, 0, 'a')]
  assert.deepEqual(order(circle, true), ['a', 'b'])
  assert.throws(() => order(circle), /循环关联/)
})

test('a unique key is named by its index or by its columns', () => {
  // The second text names table and column together; only the part after the dot is expected back.
  // The third is no unique key failure of a known form and gives undefined.
  const texts = [
    "failed: index 'idx_a'",
    'failed: 在职工资.证件号码, 在职工资.工资批次编码',
    'holds',
  ]
  assert.deepEqual(
    texts.map((text) => parseUniqueConstraintError(`UNIQUE constraint ${text}`)),
    [
      { kind: 'index', indexName: 'idx_a' },
      { kind: 'columns', columns: ['证件号码', '工资批次编码'] },
      undefined,
    ],
  )
})

test('a package is refused for the first rule it breaks', () => {
  // The local node is q and the plain manifest goes from p to q, so the empty change is accepted.
  // Cases with two faults fix the rank of the checks: a package from q to p is both a loopback and
  // a wrong target, and must be reported as a loopback.
  const versions = { protocolVersion: 3, schemaVersion: 4, appVersion: '1.0.0', syncPairId: 'x' }
  const cases: [Partial<SyncPackageManifest>, string | undefined][] = [
    [{}, undefined],
    [{ protocolVersion: 2, appVersion: '0.9' }, 'protocol-mismatch'],
    [{ appVersion: '0.9', schemaVersion: 5 }, 'app-mismatch'],
    [{ schemaVersion: 5 }, 'schema-mismatch'],
    [{ syncPairId: 'y', fromNodeId: 'q' }, 'not-paired'],
    [{ fromNodeId: 'q', toNodeId: 'p' }, 'loopback'],
    [{ toNodeId: 'r' }, 'wrong-target'],
  ]
  for (const [changes, reason] of cases) {
    const manifest = { ...versions, fromNodeId: 'p', toNodeId: 'q', ...changes }
    const decision = checkPackageAcceptance(manifest as SyncPackageManifest, {
      ...versions,
      nodeId: 'q',
    })
    // An acceptance carries no reason, so undefined stands for it in the table of cases.
    assert.equal(decision.accept ? undefined : decision.reason, reason)
  }
})

test('packages are known by their names', () => {
  // The node id p-1 holds a hyphen itself, so the sequences can be read only after the full prefix
  // is cut off: what remains starts with 3-12, and 12 is the last. The third name fails because
  // its date has seven digits.
  const legacy = '工资交换包-inc-p-1-3-12-ab.qhxcpkg'
  const names = ['数据包-20250310-090000-2.ZIP', legacy, '数据包-2025031-090000.zip', '数据包.zip']
  assert.deepEqual(names.map(isSyncPackageFileName), [true, true, false, false])
  assert.deepEqual(
    ['p-1', 'q'].map((node) => legacyPackageLastSequence(legacy, node)),
    [12, undefined],
  )
})

/**
 * No source means no period row at all, and only 'local' is sealed. A person's index serves as the
 * id card number, and the names suffice for two people. The hash leaves out the clock, so equal
 * content under different clocks hashes alike.
 */
function month(source: string | null, clock: object, ...pay: object[]): HistoryMonthSnapshot {
  const period = source ? { snapshot_source: source, sealed: Number(source === 'local') } : null
  const records = pay.map((values, index) => ({
    name: '甲乙'[index],
    id_card: String(index),
    values_json: JSON.stringify(values),
  }))
  const key = { unit: '440101', year: 2025, month: 3 }
  return { key, period, records, clock: { ...clock }, hash: JSON.stringify([source, pay]) }
}

test('a month wins by its clock, then by its seal; two closed ones are left to the user', () => {
  // The clock p:1 and the clock q:1 are concurrent, so the seal decides; p:1 with q:1 covers the
  // closed month and wins even without a seal.
  const closed = month('local', { p: 1 }, { 实发合计: 1 })
  const cases: [incoming: HistoryMonthSnapshot, winner: 'local' | 'incoming' | undefined][] = [
    [month('integrated', { q: 1 }), 'local'],
    // The other PC has cancelled the close, and its school-hired rows have stayed.
    [month('integrated', { p: 1, q: 1 }), 'incoming'],
    [month(null, { p: 1, q: 1 }), 'incoming'],
    [month('local', { q: 1 }, { 实发合计: 2 }), undefined],
  ]
  for (const [incoming, winner] of cases)
    assert.equal(
      chooseHistoryMonth(closed, incoming),
      winner && { local: closed, incoming }[winner],
    )
  // The same pair with the sides swapped: the winner must not depend on which PC asks.
  assert.equal(chooseHistoryMonth(month('integrated', { q: 1 }), closed), closed)
})

test('a seal does not win over a school-hired close that it lacks', () => {
  // The month with this batch id is unsealed, yet taking the sealed one would lose the record.
  // Neither side wins until the sealed month holds it too.
  const records = [{ batch_id: 'schoolhire-close:2025-02:v1' }]
  const hired = { ...month('integrated', { q: 1 }), records }
  const closed = month('local', { p: 1 }, { 实发合计: 1 })
  assert.equal(chooseHistoryMonth(closed, hired), undefined)
  assert.equal(chooseHistoryMonth(hired, closed), undefined)
  const withBoth = { ...closed, records: [...closed.records, ...records] }
  assert.equal(chooseHistoryMonth(hired, withBoth), withBoth)
})

test('two months differ person by person, and a total is never a part of the sum', () => {
  // The second person's blank total falls back to the other pay field: 1200.10 + 0.2 = 1200.30.
  // The peer has no pay figure, which gives null and not zero.
  const { differences, localActualPay, peerActualPay } = buildHistoryMonthDiff(
    month('local', {}, { 实发合计: '1,200.10' }, { 实发合计: ' ', 实发工资: 0.2 }),
    month('integrated', {}, { 备注: '无' }),
  )
  assert.deepEqual([localActualPay, peerActualPay], ['1200.30', null])
  // Joining the values also fixes the order of the fields within a difference.
  assert.deepEqual(differences.map((it) => Object.values(it).join('|')).slice(0, 5), [
    '整月|档案来源|本地月结封存|一体化或文件回补',
    '整月|人员明细行数|2|1',
    '甲 / 0|实发合计|1,200.10|—',
    '甲 / 0|备注|—|无',
    '乙 / 1|人员明细|存在|不存在',
  ])
})

test('the automatic sync keeps its interval within bounds and runs when it is due', () => {
  assert.deepEqual(
    [3, 500, 12.6, 'abc'].map(
      (intervalMinutes) => normalizeAutoSyncSettings({ intervalMinutes }).intervalMinutes,
    ),
    [5, 240, 13, 20],
  )
  // One minute after the last attempt nothing is due. Each case below changes this state just
  // enough to reach its decision.
  const justRan: AutoSyncSituation = {
    settings: normalizeAutoSyncSettings(),
    restoreRebuildRequired: false,
    paired: true,
    baselineStatus: 'exported',
    isMediaAvailable: true,
    wasMediaAvailable: true,
    isBusy: false,
    nowMs: 60_000,
    lastAttemptMs: 0,
    reason: 'tick',
  }
  // A busy tick waits for a later one, but a busy startup is reported as skipped. A disk that has
  // just appeared starts a run without waiting for the interval.
  const cases: [Partial<AutoSyncSituation>, string][] = [
    [{ isBusy: true }, 'wait'],
    [{ nowMs: 20 * 60_000 }, 'run'],
    [{ wasMediaAvailable: false }, 'run'],
    [{ reason: 'startup', isBusy: true }, 'skip-busy'],
    [{ isMediaAvailable: false }, 'skip-media'],
    [{ baselineStatus: 'failed' }, 'skip-not-ready'],
    [{ restoreRebuildRequired: true }, 'skip-restore-rebuild'],
    [{ settings: { enabled: false, intervalMinutes: 5 } }, 'skip-disabled'],
  ]
  for (const [changes, decision] of cases)
    assert.equal(decideAutoSync({ ...justRan, ...changes }), decision)
})
