/*
 * Compares pairs of names by their keys: blanks, an invisible mark and the various middle dots
 * must not tell them apart, a different sign must.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { normalizeNameKey } from './identity.ts'

const names: [written: string, same: string, isSame: boolean][] = [
  ['王　芳', '王芳', true],
  [' 王 芳\u200b', '王芳', true],
  ['买买提•艾力', '买买提·艾力', true],
  ['买买提．艾力', '买买提・艾力', true],
  ['王芬', '王芳', false],
]
for (const [written, same, isSame] of names)
  test(`“${written}” is ${isSame ? '' : 'not '}the name “${same}”`, () =>
    assert.equal(normalizeNameKey(written) === normalizeNameKey(same), isSame))
