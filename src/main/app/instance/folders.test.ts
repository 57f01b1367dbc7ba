import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import test from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import {
  appInstance,
  assertInsideBusinessRoots,
  dataOutputPath,
  ensureDesktopShortcuts,
  probeBusinessRoot,
  resolveSalaryOutputPeriodFolder,
  uniqueDataOutputPath,
} from './index.ts'

test('a taken file name gets the next free number', async () => {
  await using _business = await openBusiness()
  for (const name of ['报表.xlsx', '报表(2).xlsx']) writeFileSync(dataOutputPath(name), '')
  assert.equal(uniqueDataOutputPath('报表.xlsx'), dataOutputPath('报表(3).xlsx'))
  assert.equal(uniqueDataOutputPath('../../报表.xlsx'), dataOutputPath('报表(3).xlsx'))
})

test('a month is found where an earlier version kept it', async () => {
  await using _business = await openBusiness()
  const { salaryOutputRoot, legacySalaryOutputRoot } = appInstance()
  const legacyFolder = path.join(legacySalaryOutputRoot, '2024-03')
  mkdirSync(legacyFolder, { recursive: true })
  assert.equal(resolveSalaryOutputPeriodFolder(2024, 3), legacyFolder)
  const newFolder = path.join(salaryOutputRoot, '2024-04')
  assert.equal(resolveSalaryOutputPeriodFolder(2024, 4), newFolder)
  assert.equal(existsSync(newFolder), false)
})

test('only files of the business folders may be read', async () => {
  await using business = await openBusiness()
  assertInsideBusinessRoots(dataOutputPath('凭证.xlsx'))
  const outside = `${dataOutputPath()}/../../../凭证.xlsx`
  assert.throws(() => assertInsideBusinessRoots(outside, '凭证文件'), {
    message: `凭证文件路径不在业务目录内，已拒绝读取：${outside}。允许的根目录：数据目录、数据导入、工资数据、数据输出、temp`,
  })
  assert.throws(() => assertInsideBusinessRoots(business.root))
})

test('the desktop keeps one shortcut to each folder', async () => {
  await using business = await openBusiness()
  const { desktop } = business.shell.folders
  mkdirSync(desktop, { recursive: true })
  const stale = ['数据导入 (2).lnk', '数据导入 - 副本.lnk', '工资数据.lnk']
  for (const name of [...stale, '数据导入2.lnk', '数据导入.txt'])
    writeFileSync(path.join(desktop, name), '')
  await business.shell.writeShortcut(path.join(desktop, '数据输出.lnk'), { target: 'D:\\old' })

  await ensureDesktopShortcuts()

  const expected = ['数据导入.lnk', '数据导入.txt', '数据导入2.lnk', '数据输出.lnk']
  assert.deepEqual(readdirSync(desktop).toSorted(), expected.toSorted())
  const shortcut = await business.shell.readShortcut(path.join(desktop, '数据输出.lnk'))
  assert.equal(shortcut.target, appInstance().dataOutputRoot)
  assert.equal(shortcut.description, '打开青禾工资报账系统数据输出文件夹')
})

test('a drive that cannot be written is named before anything else starts', async () => {
  await using business = await openBusiness()
  assert.equal(probeBusinessRoot().reason, 'ok')
  assert.equal(business.shell.folders.userData, appInstance().userDataRoot)

  const { businessRoot } = appInstance()
  await business.close()
  mkdirSync(path.dirname(businessRoot), { recursive: true })
  writeFileSync(businessRoot, 'a file where the folder should be')
  const { reason, message } = probeBusinessRoot()
  assert.equal(reason, 'failed')
  assert.equal(
    message,
    `数据目录不可用：${businessRoot}。请确认 D 盘存在且当前账号有写入权限后重试。`,
  )
})
