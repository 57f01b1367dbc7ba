/*
 * Runs two tables of cases: one of event lists through the completeness check, one of request
 * bodies through the masking of secrets. Each row becomes a test of its own, so a failure names
 * its case.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { hideSecrets } from '../masking.ts'
import { assessRecordingCompleteness, type RecordedEvent } from './recording.ts'

const press = (t: number) => ({ t, kind: 'native-input', type: 'mouseDown' })
const click = { t: 0, kind: 'click' }
const FIVE_PRESSES = [0, 0, 0, 0, 0].map(press)

/**
 * Five presses against two clicks leave 3 missed, which is a warning without requests. In the last
 * case the press comes 10,400 ms after both the click and the request, beyond the 4,000 ms
 * allowed, so the network cannot excuse the gap.
 */
const recordings: [what: string, events: RecordedEvent[], verdict: RegExp][] = [
  ['nothing at all', [], /^true:$/],
  ['clicks that the pages missed', [...FIVE_PRESSES, click, click], /^false:约 3 次点击没有捕获/],
  [
    'missed clicks with their requests',
    [...FIVE_PRESSES, { t: 0, kind: 'net-request' }],
    /^true:约 5 次点击没落到/,
  ],
  [
    'an end that the pages missed',
    [click, { t: 0, kind: 'net-request' }, press(10_400)],
    /^false:.*约 10 秒就停止了/,
  ],
]
for (const [what, events, verdict] of recordings)
  test(`a recording with ${what}`, () => {
    const { ok, warnings, notes } = assessRecordingCompleteness(events)
    // Joins the result and its remarks into one text, so that one pattern checks both; ^true:$
    // also demands that there are no remarks.
    assert.match(`${ok}:${[...warnings, ...notes]}`, verdict)
  })

const bodies: [sent: string, kept: string][] = [
  ['user=a%20b&password=x%26y&z=1', 'user=a%20b&password=<password>&z=1'],
  ['{"newPwd": "a\\"b","n":1}', '{"newPwd": "<password>","n":1}'],
  [
    JSON.stringify({ data: JSON.stringify({ pwd: 'a"b\\', n: 'c' }) }),
    '{"data":"{\\"pwd\\":"<password>",\\"n\\":\\"c\\"}"}',
  ],
  ['name="passwd"\r\n\r\nabc\r\n--', 'name="passwd"\r\n\r\n<password>\r\n--'],
  [
    'data=%7B%22id%22%3A%2211010119900307851X%22%2C%22pwd%22%3A%22a%22%7D',
    'data={"id":"110101********1X","pwd":"<password>"}',
  ],
]
for (const [sent, kept] of bodies)
  test(`${JSON.stringify(sent)} is recorded without its secrets`, () =>
    assert.equal(hideSecrets(sent), kept))
