import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import test, { after } from 'node:test'
import { replaceFile } from './files.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'files-'))
after(() => rmSync(folder, { recursive: true }))

test('a replaced file is whole and leaves no draft behind', () => {
  const file = path.join(folder, '设置.json')
  replaceFile(file, '旧')
  replaceFile(file, '新')
  assert.equal(readFileSync(file, 'utf8'), '新')

  const taken = path.join(folder, '工资.xlsx')
  mkdirSync(taken)
  assert.throws(() => replaceFile(taken, '新'), { message: /^“工资.xlsx”没有保存。/ })
  assert.deepEqual(readdirSync(folder).toSorted(), ['工资.xlsx', '设置.json'].toSorted())
})
