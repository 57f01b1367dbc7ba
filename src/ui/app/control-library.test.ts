import assert from 'node:assert/strict'
import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'

const controlsIn = (file: string, pattern: RegExp) =>
  readFileSync(file, 'utf8').match(pattern) ?? []

// Vue would draw an unknown control as an empty element, without a word.
test('the library holds every control that a template uses, and no other', () => {
  const templates = globSync(join(import.meta.dirname, '../**/*.vue'))
  const used = templates.flatMap((file) => controlsIn(file, /(?<=<)(El[A-Z]|el-)[\w-]+/g))
  const listed = controlsIn(join(import.meta.dirname, 'control-library.ts'), /\bEl[A-Z]\w+/g)
  assert.deepEqual(new Set(listed), new Set([...used, 'ElLoadingDirective']))
})
