/*
 * Pins the digests of report sheets and of reconcile rows to fixed texts, so that a change in what
 * is hashed, or in its order, shows up as a failure.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { computeLocalReconcileFingerprint } from '../../../shared/payroll/history/fingerprint.ts'
import { fingerprintReportSheets, fingerprintSalaryScopeSheets } from './fingerprints.ts'

test('the fingerprint of sheets keeps its form and passes over what does not count', () => {
  // The sheets differ in name only, so a changed digest can only come from which names are
  // counted.
  const sheets = (...names: string[]) =>
    names.map((name) => ({ name, columns: ['x'], rows: [[1]] }))
  const ofA = 'ed47742c1518281bcb99a48614d7807df5051877b73a5191f8e877a308ff3b3d'
  assert.equal(fingerprintReportSheets(sheets('A', '退休房补')), ofA)
  assert.notEqual(fingerprintReportSheets(sheets('A', '五险一金')), ofA)
  // Here 五险一金 is passed over too, which leaves the same single sheet A.
  assert.equal(fingerprintSalaryScopeSheets(sheets('A', '五险一金')), ofA)
})

test('the fingerprint of rows keeps its form, whatever their order and spelling', () => {
  assert.equal(computeLocalReconcileFingerprint([]), '0:cbf29ce484222325')
  // The fingerprint starts with 0 for the empty list above and with 2 for these two entries.
  const entries = [
    { identity: '乙', values: { b: '12.50', a: null } },
    { identity: ' x', values: { id: '999999199001010011' } },
  ]
  assert.equal(computeLocalReconcileFingerprint(entries), '2:b9fe742eb1f379aa')
})
