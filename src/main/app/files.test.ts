import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import test, { after } from 'node:test'
import { moveWithoutOverwriting, replaceFile, writeNewFile } from './files.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'files-'))
after(() => rmSync(folder, { recursive: true }))

test('a new file never takes the place of another', async () => {
  const file = path.join(folder, '子目录', '工资.txt')
  await writeNewFile(file, '三月')
  await assert.rejects(writeNewFile(file, '四月'), { code: 'EEXIST' })
  assert.equal(readFileSync(file, 'utf8'), '三月')

  const other = path.join(folder, '子目录', '四月.txt')
  await writeNewFile(other, '四月')
  await assert.rejects(moveWithoutOverwriting(other, file), { code: 'EEXIST' })
  assert.deepEqual(readdirSync(path.dirname(file)).toSorted(), ['四月.txt', '工资.txt'].toSorted())
})

test('a replaced file is whole and leaves no draft behind', () => {
  const file = path.join(folder, '设置.json')
  replaceFile(file, '旧')
  replaceFile(file, '新')
  assert.equal(readFileSync(file, 'utf8'), '新')
  assert.throws(() => replaceFile(path.join(folder, '没有', '设置.json'), '新'))
  assert.deepEqual(
    readdirSync(folder).filter((name) => name.endsWith('.tmp')),
    [],
  )
})
