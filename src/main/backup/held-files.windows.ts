/*
 * Opens a workbook through the Windows API as another program would, and checks that saving and
 * restoring both refuse it until the handle is closed.
 */
import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { test } from 'node:test'
import koffi from 'koffi'
import { openBusiness } from '../../../tests/support/business.ts'
import { replaceFile } from '../app/files.ts'
import { appInstance } from '../app/instance/index.ts'
import { assertBusinessFilesAreFree } from './business-folders.ts'

const kernel = koffi.load('kernel32.dll')
const createFile = kernel.func(
  'void *CreateFileW(str16, uint32, uint32, void *, uint32, uint32, void *)',
)
const closeHandle = kernel.func('int CloseHandle(void *)')
const [READ_AND_WRITE, LETS_OTHERS_READ, EXISTING] = [0xc0000000, 1, 3]

test('a workbook that Excel holds open is neither replaced nor lost', async () => {
  await using _business = await openBusiness()
  const workbook = path.join(appInstance().dataOutputRoot, '工资表.xlsx')
  writeFileSync(workbook, '十一月')

  // While this handle is open, others may read the file but neither write nor delete it.
  const held = createFile(workbook, READ_AND_WRITE, LETS_OTHERS_READ, null, EXISTING, 0, null)
  assert.throws(
    () => replaceFile(workbook, '十二月'),
    /“工资表.xlsx”没有保存。请确认该文件没有打开/,
  )
  await assert.rejects(assertBusinessFilesAreFree(), /工资表.xlsx”正被其他程序使用，没有开始恢复/)
  // Reading is still allowed, and shows that the refused save left the old text.
  assert.equal(readFileSync(workbook, 'utf8'), '十一月')

  closeHandle(held)
  replaceFile(workbook, '十二月')
  // With the handle closed, the same probe finds the file free.
  await assertBusinessFilesAreFree()
  assert.equal(readFileSync(workbook, 'utf8'), '十二月')
})
