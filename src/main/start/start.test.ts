import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { startTestCore } from '../../../tests/support/core.ts'

test('a second start brings the first window forward, the second instance runs beside it', async () => {
  await using core = await startTestCore()
  const { root } = core
  await assert.rejects(startTestCore({ root }))
  assert.deepEqual(core.events, [{ event: 'window:focused', payload: undefined }])
  assert.deepEqual(core.shown, [])

  const executablePath = join(root, 'xinchoujisuan2', 'node')
  await using beside = await startTestCore({ root, executablePath })
  assert.equal(beside.instance.displayName, '青禾工资报账系统2')
  assert.notEqual(beside.instance.dataRoot, core.instance.dataRoot)
})

test('without its business folder the program says so and creates none elsewhere', async () => {
  const root = mkdtempSync(join(tmpdir(), 'payroll-test-'))
  writeFileSync(join(root, 'qinghe'), 'a file where the folder should be')
  await assert.rejects(startTestCore({ root }), (error: Error) => {
    assert.match(error.message, /青禾工资报账系统无法启动\n数据目录不可用：.*xcjs。/)
    assert.match(error.message, /程序不会自动换到别处/)
    return true
  })
})

const damages: [what: string, path: string][] = [
  ['database', 'qinghe/xcjs/xcjsdata/salary-system.sqlite'],
  ['list of worksheets', 'shipped/docs/data/worksheets-retained.json'],
]
for (const [what, path] of damages)
  test(`with a damaged ${what} the user may restore or leave`, async () => {
    await using core = await startTestCore()
    await core.stop()
    rmSync(join(core.root, `${path}-wal`), { force: true })
    writeFileSync(join(core.root, path), 'neither rows nor worksheets '.repeat(100))
    await assert.rejects(core.restart({ dialogs: ['退出'] }))
    const [box] = core.shown
    assert.ok(box.kind === 'message')
    assert.equal(box.title, '需要恢复业务数据')
    assert.match(box.message, /^工资数据库无法打开：/)
  })

test('after an unfinished restore no business starts', async () => {
  await using core = await startTestCore()
  const marker = {
    restoredAt: '2025-03-01T08:00:00.000Z',
    syncRebuildRequired: true,
    maintenance: {
      requiredAt: '2025-03-01T08:00:00.000Z',
      safetyBackupPath: 'D:\\safety.qhxcbackup',
      message: '恢复尚未完成',
    },
  }
  const file = join(core.instance.userDataRoot, 'last-business-restore.json')
  writeFileSync(file, JSON.stringify(marker))
  await assert.rejects(core.restart({ dialogs: ['退出'] }))
  const [box] = core.shown
  assert.ok(box.kind === 'message')
  assert.equal(
    box.message,
    '数据恢复未完成：恢复尚未完成\n\n原安全备份或原件位置：D:\\safety.qhxcbackup',
  )
})

test('a table that no sync rule knows stops the program', async () => {
  await using core = await startTestCore()
  await core.sql('CREATE TABLE forgotten (id INTEGER PRIMARY KEY)')
  await assert.rejects(core.restart(), /^.*数据同步登记不完整\n发现数据库中有.*forgotten/s)
})

test('a full disk is not blamed on the sync rules', async () => {
  await using core = await startTestCore()
  await core.sql(`
    CREATE TRIGGER full_disk BEFORE INSERT ON sync_table_registry
    BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`)
  await assert.rejects(core.restart(), /无法启动\n磁盘已满，请清理磁盘后重试。数据没有损坏/)
})

test('no restore is offered for a database that another program holds', async () => {
  await using core = await startTestCore()
  await core.stop()
  using other = new DatabaseSync(join(core.instance.dataRoot, 'salary-system.sqlite'))
  other.exec('PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE')
  await assert.rejects(core.restart(), /无法启动\n数据正被其他程序占用/)
})

test('the start loads no heavy library', () => {
  const script = `
    import { registerHooks } from 'node:module'
    registerHooks({ resolve: (name, context, next) => (console.log(name), next(name, context)) })
    await import('${import.meta.resolve('./index.ts')}')`
  const loaded = execFileSync(process.execPath, ['--input-type=module', '-e', script]).toString()
  assert.match(loaded, /schema-steps/)
  assert.deepEqual(loaded.match(/^(@e965|@cantoo|@hyzyla|exceljs|pdfjs|koffi|fast-xml).*/gm), null)
})
