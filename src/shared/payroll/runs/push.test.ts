/*
 * Joins two versions of one run, each holding its uploads as JSON, and checks which results
 * survive. A definite answer replaces an unknown one for the same upload, and different uploads
 * are kept in order of time.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { joinRunPushes, type PushFileResult } from './push.ts'

type Upload = `${PushFileResult['outcome']} at ${number}`

/**
 * Nothing is expected where the kept version already knows everything the other does.
 */
const cases: [what: string, kept: Upload[], other: Upload[], joined: Upload[] | undefined][] = [
  ['the answer that only the other has', ['unknown at 1'], ['failed at 1'], ['failed at 1']],
  ['the answer that only the kept has', ['success at 1'], ['unknown at 1'], undefined],
  ['two uploads', ['success at 2'], ['unknown at 1'], ['unknown at 1', 'success at 2']],
]
for (const [what, kept, other, joined] of cases)
  test(`two versions of a run that tell of ${what}`, () => {
    const runWith = (uploads: Upload[]) => {
      const results = uploads.map((upload) => {
        const [outcome, at] = upload.split(' at ')
        return { kind: 'backpay', fileName: '补发.xls', outcome, at }
      })
      return { push_file_results: JSON.stringify(results) }
    }
    const expected = joined && runWith(joined)
    // Spreading undefined gives an empty object, meaning no change.
    assert.deepEqual(joinRunPushes(runWith(kept), runWith(other)), { ...expected })
  })
