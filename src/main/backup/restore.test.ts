/*
 * Runs full restores against a real core that is restarted, given queued answers to its dialogs
 * and then inspected. One core serves all the tests. The setup makes a backup in the state 月底, a
 * second one with a table the program does not know, and an intact copy of the database; before
 * each test the state is set to 今天. So 月底 afterwards means restored and 今天 means untouched or
 * rolled back. Answers are consumed in the order of the questions, which is why the lists of
 * dialogs also pin down what is asked.
 */
import assert from 'node:assert/strict'
import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  closeSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { after, beforeEach, test } from 'node:test'
import { BACKUP_DATABASE, damageTable, writeForeignBackup } from '../../../tests/support/backups.ts'
import { startTestCore } from '../../../tests/support/core.ts'
import { eventually, PATIENCE_MS } from '../../../tests/support/waiting.ts'

const isWindows = process.platform === 'win32'
/**
 * Prints a line at once, so a test can wait for it and know that the process is running, then
 * idles for as long as a test may wait.
 */
const IDLING = ['-e', `console.log(); setTimeout(() => {}, ${PATIENCE_MS})`]
const UNIT = JSON.stringify({ unitImportCode: '051001', unitFullName: '青禾县第一小学' })

const core = await startTestCore()
after(() => core.stop())
await core.login()
await core.sql(`INSERT INTO app_settings (key, value) VALUES ('unit', ?)`, UNIT)

const report = () => path.join(core.instance.dataOutputRoot, '报表.txt')
const inBackupFolder = (start: string) =>
  readdirSync(path.join(core.instance.dataRoot, 'backups')).filter((name) => name.startsWith(start))
/**
 * Throws if no restore has written the file yet.
 */
const marker = () => {
  const file = path.join(core.instance.userDataRoot, 'last-business-restore.json')
  return JSON.parse(readFileSync(file, 'utf8'))
}
/**
 * Looks through the boxes of the whole run, so without a new error it answers an older one. Tests
 * therefore check the state of the data as well.
 */
const lastError = () => {
  const box = core.shown.findLast(({ kind }) => kind === 'error')
  return box?.kind === 'error' ? `${box.title}：${box.text}` : ''
}

await writeState('月底')
/**
 * Taken before the backup is made, to compare with the file time after the restore.
 */
const savedAt = statSync(report()).mtimeMs
const backup = await createBackup('月底')
// The extra table exists only while the second backup is written. It is dropped again so that the
// running database stays one the program knows.
await core.sql('CREATE TABLE 新版功能 (id INTEGER)')
const newerBackup = await createBackup('新版')
await core.sql('DROP TABLE 新版功能')
const intact = path.join(core.root, '完好.sqlite')
// VACUUM INTO writes one complete file, so the copy needs no WAL beside it.
await core.sql('VACUUM INTO ?', intact)
const database = path.join(core.instance.dataRoot, 'salary-system.sqlite')
beforeEach(() => writeState('今天'))

/** Database and files say the same. */
async function writeState(state: string) {
  await core.sql('DELETE FROM 绩效工资')
  await core.sql('INSERT INTO 绩效工资 (姓名) VALUES (?)', state)
  writeFileSync(report(), state)
}

async function readState(): Promise<string> {
  const [{ 姓名: state }] = await core.sql('SELECT 姓名 FROM 绩效工资')
  // Checks that files and database agree, so a restore that changed only one of them fails here
  // whatever state the test expects.
  assert.equal(readFileSync(report(), 'utf8'), state)
  return state
}

async function createBackup(name: string): Promise<string> {
  // The answer must be waiting before the request, which opens the dialog for the target file.
  await core.queueDialogs(path.join(core.root, 'U盘', `${name}.qhxcbackup`))
  return (await core.request('backup:create-full')).filePath
}

test('a confirmed restore brings the old data back and keeps what it replaced', async () => {
  // Full backups are not packed into one another, so this file is not in the backup. It would be
  // lost if the restore simply emptied the folder.
  const kept = path.join(core.instance.dataOutputRoot, '我的备份.qhxcbackup')
  writeFileSync(kept, '放在业务文件夹里的备份')
  await core.queueDialogs(backup, '保存后重启恢复', '确认恢复并重启')
  assert.equal(await core.request('backup:restore-full'), null)

  assert.equal(await readState(), '月底')
  // File times may be rounded on the way through the archive, hence the tolerance of a
  // millisecond.
  assert.ok(Math.abs(statSync(report()).mtimeMs - savedAt) <= 1)
  assert.equal(marker().syncRebuildRequired, true)
  assert.equal(marker().maintenance, undefined)
  assert.equal(readFileSync(kept, 'utf8'), '放在业务文件夹里的备份')

  await core.login()
  // This backup was made just before the replacement and holds 今天, so restoring it undoes the
  // restore.
  const [safetyBackup] = inBackupFolder('恢复前全量备份-')
  const listed = await core.request('backup:list-full')
  assert.deepEqual(
    listed.map(({ fileName }: { fileName: string }) => fileName),
    [safetyBackup],
  )
  // One answer fewer than above: the request names the file, so none has to be chosen.
  await core.queueDialogs(0, 0)
  await core.request('backup:restore-full', safetyBackup)
  assert.equal(await readState(), '今天')
})

const NEWER_VERSION =
  '这份备份来自更新版本的程序，里面有本机程序还不认识的数据表（新版功能），恢复后程序将不能启动'
const refusals: [what: string, switches: () => string[], message: string][] = [
  ['two backups at once', () => [backup, backup], '恢复启动参数重复'],
  ['no backup', () => [''], '缺少待恢复备份路径'],
  ['a backup that is gone', () => [`${backup}x`], '全量备份文件不存在'],
  ['a file that is no backup', () => [report()], '全量备份包已损坏或不是有效的压缩包'],
  ['a backup of a newer version', () => [newerBackup], NEWER_VERSION],
  ['the user saying no at the end', () => [backup], '用户取消恢复'],
]
for (const [what, switches, message] of refusals)
  test(`${what}: the program says so and starts normally`, async () => {
    const safetyBackups = inBackupFolder('恢复前全量备份-')
    // No answers are queued for any of these. Only the last case gets as far as the final
    // question, and it ends there as cancelled.
    await core.restart({ args: switches().map((file) => `--xinchou-restore-file=${file}`) })
    assert.ok(lastError().startsWith(`恢复未完成：${message}`), lastError())
    assert.equal(await readState(), '今天')
    // An unchanged list shows that the refusal came before the safety backup was made.
    assert.deepEqual(inBackupFolder('恢复前全量备份-'), safetyBackups)
  })

test('a backup whose name the program completes replaces another only when asked to', async () => {
  await core.login()
  // The typed name has no extension, so the file dialog cannot have asked about the existing
  // “同名.qhxcbackup”; the program has to ask itself.
  const typed = path.join(core.root, '同名')
  writeFileSync(`${typed}.qhxcbackup`, '完好的备份')
  await core.queueDialogs(typed, '取消')
  assert.equal(await core.request('backup:create-full'), null)
  assert.equal(readFileSync(`${typed}.qhxcbackup`, 'utf8'), '完好的备份')
  await core.queueDialogs(typed, '替换备份')
  assert.ok((await core.request('backup:create-full')).includedFiles)
})

test('only a file of the backups folder can be named by a page', async () => {
  await core.login()
  // One name climbs out of the folder, one hides a separator in a backslash, and one has the wrong
  // ending.
  for (const name of ['../x.qhxcbackup', 'a\\b.qhxcbackup', '旧.zip'])
    await assert.rejects(core.request('backup:restore-full', name), /全量备份文件名无效/)
})

test('a start removes the working copy of a killed restore, and nothing of anybody else', async () => {
  // The first only shares the beginning of the name; the second has the name of a work folder.
  const folders = ['xinchou-2025', 'xinchou-full-restore-x'].map((name) =>
    path.join(core.root, name),
  )
  for (const folder of folders) {
    mkdirSync(folder)
    // Dated 1970, so both are well over the one day that leftovers are spared.
    utimesSync(folder, 0, 0)
  }
  await core.restart({ args: [] })
  // The removal may still be going on when the restart has returned, so the test waits for it.
  await eventually(() => !existsSync(folders[1]))
  assert.deepEqual(folders.map(existsSync), [true, false])
})

/** Passes every check, but one of its files has to lie where another has its folder. */
const impossibleBackup = (database: string | Buffer = readFileSync(intact)) =>
  writeForeignBackup(path.join(core.root, '坏.qhxcbackup'), {
    [BACKUP_DATABASE]: database,
    ...Object.fromEntries(Array.from({ length: 200 }, (_, n) => [`data-output/${n}.txt`, '新'])),
    'data-output/甲': '',
    'data-output/甲/乙': '',
  })
const restartInto = (file: string) =>
  core.restart({ args: [`--xinchou-restore-file=${file}`], dialogs: ['确认恢复并重启'] })

/** Windows protects a file that is open, Linux only one that is running. */
function holdFile(file: string): ChildProcess {
  if (isWindows) {
    // The child inherits the descriptor and this process closes its own, so the file stays in use
    // exactly as long as the child lives.
    const descriptor = openSync(file, 'w')
    const holder = spawn(process.execPath, IDLING, { stdio: ['ignore', descriptor, 'ignore'] })
    closeSync(descriptor)
    return holder
  }
  // Linux refuses to open the file of a running program for writing, so a copy of `sleep` is run
  // from the very path that must be in use.
  copyFileSync('/bin/sleep', file)
  return spawn(file, [String(PATIENCE_MS / 1000)])
}

async function end(program: ChildProcess) {
  program.kill()
  // The file is free only once the process is gone; a kill merely asks for that.
  await once(program, 'exit')
}

test('a clock that is behind the backup is asked about first', async (context) => {
  // Gives the core its real clock back, also when the test fails; otherwise the later tests would
  // run in 2009.
  context.after(() => core.restart({ args: [], now: undefined }))
  const args = [`--xinchou-restore-file=${backup}`]
  const now = '2009-01-01T08:00:00'
  // Saying no to the date ends it after one question. Below, accepting the date leads on to the
  // usual confirmation.
  await core.restart({ args, now, dialogs: ['取消'] })
  assert.equal(lastError(), '恢复未完成：已取消恢复，当前数据未改动。请改正电脑日期后重新恢复')
  assert.equal(await readState(), '今天')
  await core.restart({ args, now, dialogs: ['日期没有错，继续恢复', '确认恢复并重启'] })
  assert.equal(await readState(), '月底')
  // Not in 2009: back pay that was pushed since would go up again under the right date.
  assert.ok(marker().restoredAt > '2025', marker().restoredAt)
})

test('a file that another program uses is found before anything changes', async (context) => {
  const holder = holdFile(path.join(core.instance.dataOutputRoot, '正在使用.xlsx'))
  context.after(() => end(holder))
  await restartInto(backup)
  assert.match(lastError(), /^恢复未完成：“.*正在使用.xlsx”正被其他程序使用，没有开始恢复/)
  assert.equal(await readState(), '今天')
})

test('a folder in which another program stands does not stop a restore', async (context) => {
  const cwd = path.join(core.instance.dataOutputRoot, '三月', '报表')
  mkdirSync(cwd, { recursive: true })
  writeFileSync(path.join(cwd, '今天.txt'), '')
  const visitor = spawn(process.execPath, IDLING, { cwd })
  context.after(() => end(visitor))
  // Only after this output is the child sure to stand in the folder.
  await once(visitor.stdout, 'data')
  await restartInto(backup)
  assert.equal(await readState(), '月底')
  // The folder itself may have to stay while it is in use, but its old content must be gone.
  assert.ok(!existsSync(path.join(cwd, '今天.txt')))
})

test('a backup with a damaged database is refused before anything changes', async () => {
  const damaged = path.join(core.root, '损坏.sqlite')
  copyFileSync(intact, damaged)
  // Damages a table that the state is not kept in, so only the check of the database can notice
  // it.
  damageTable(damaged, 'record_change_logs')
  const safetyBackups = inBackupFolder('恢复前全量备份-')
  await restartInto(await impossibleBackup(readFileSync(damaged)))
  assert.match(lastError(), /^恢复未完成：“坏.qhxcbackup”里的数据库已损坏，没有开始恢复/)
  assert.equal(await readState(), '今天')
  assert.deepEqual(inBackupFolder('恢复前全量备份-'), safetyBackups)
})

test('damaged data is not backed up, but can be restored over, with a way back', async () => {
  // The file is changed behind SQLite's back, so no connection may be open.
  await core.stop()
  damageTable(database, 'record_change_logs')
  // The safety backup has to accept damaged data, or there would be no way back. The failing
  // restore proves that it can be used.
  await restartInto(await impossibleBackup())
  assert.match(lastError(), /已使用恢复前安全备份自动还原当前数据/)
  assert.equal(await readState(), '今天')

  await core.login()
  // An ordinary backup is stricter and refuses the same database.
  await assert.rejects(createBackup('月底'), /当前数据库已损坏，本次没有备份/)
  await restartInto(backup)
  assert.equal(await readState(), '月底')
})

test('a restore that fails halfway is undone', async () => {
  await restartInto(await impossibleBackup())
  assert.match(
    lastError(),
    /^恢复未完成：恢复失败，已使用恢复前安全备份自动还原当前数据：“.*甲.*”无法写入/,
  )
  assert.equal(await readState(), '今天')
  // The marker is written after a rollback too; the absence of `maintenance` tells that the
  // program may start normally.
  assert.deepEqual(Object.keys(marker()), ['restoredAt', 'syncRebuildRequired', 'hasNeverPushed'])
})

test('when undoing fails too, every start offers the way out until one succeeds', async () => {
  const earlier = inBackupFolder('恢复前全量备份-')
  // Cuts each new safety backup to 100 bytes as soon as it appears. The restore then fails on the
  // impossible files and the rollback on the broken archive, which leaves the program in
  // maintenance.
  const damaging = setInterval(() => {
    const name = inBackupFolder('恢复前全量备份-').find((name) => !earlier.includes(name))
    if (name) truncateSync(path.join(core.instance.dataRoot, 'backups', name), 100)
  }, 1)
  await assert.rejects(restartInto(await impossibleBackup()), /恢复失败且自动回滚失败/)
  clearInterval(damaging)
  assert.match(marker().maintenance.message, /^恢复失败：.*；自动回滚失败：全量备份包已损坏/)

  // Leaving changes nothing, so the next start asks again, until a restore succeeds and clears the
  // entry.
  await assert.rejects(core.restart({ args: [], dialogs: ['退出'] }))
  assert.ok(marker().maintenance)
  await core.restart({ dialogs: ['选择备份恢复', backup, '保留原件并恢复'] })
  assert.equal(await readState(), '月底')
  assert.equal(marker().maintenance, undefined)
})

async function ruinDatabase() {
  await core.stop()
  // A core that was ended the hard way, as on Windows, leaves pages there that would mend it.
  rmSync(`${database}-wal`, { force: true })
  writeFileSync(database, '坏掉的数据库'.repeat(1000))
}

test('a damaged database is kept and replaced', async () => {
  await ruinDatabase()

  // Three attempts that fail at different points: a database that is none, one with an unknown
  // table, and files that cannot be written. Each must leave the ruined original in place for the
  // next.
  const foreign = await impossibleBackup('不是数据库')
  await assert.rejects(core.restart({ dialogs: ['选择备份恢复', foreign, '保留原件并恢复'] }))
  assert.equal(lastError(), '应急恢复未完成：备份数据库完整性检查失败')

  await assert.rejects(core.restart({ dialogs: ['选择备份恢复', newerBackup, '保留原件并恢复'] }))
  assert.ok(lastError().startsWith(`应急恢复未完成：${NEWER_VERSION}`), lastError())

  const failing = await impossibleBackup()
  await assert.rejects(core.restart({ dialogs: ['选择备份恢复', failing, '保留原件并恢复'] }))
  assert.match(lastError(), /^应急恢复未完成：应急恢复失败，已还原原件并保持维护状态/)
  // The very bytes of before are back, although they are of no use to the program: they are still
  // the only original.
  assert.match(readFileSync(database, 'utf8'), /^坏掉的数据库/)
  assert.equal(readFileSync(report(), 'utf8'), '今天')
  assert.match(marker().maintenance.safetyBackupPath, /应急恢复前原件-/)
  // Listed after the failed attempts, which may have left folders of their own, so that the filter
  // below finds the one of the successful restore.
  const earlier = inBackupFolder('应急恢复前原件-')

  await core.restart({ dialogs: ['选择备份恢复', backup, '保留原件并恢复'] })
  assert.equal(await readState(), '月底')
  const [originals] = inBackupFolder('应急恢复前原件-').filter((name) => !earlier.includes(name))
  const kept = path.join(core.instance.dataRoot, 'backups', originals, 'data')
  assert.match(readFileSync(path.join(kept, 'salary-system.sqlite'), 'utf8'), /^坏掉的数据库/)
  // The originals are kept without the program's own user data.
  assert.ok(!readdirSync(kept).includes('userData'))
})

/**
 * False runs the test; on Windows the text is given as the reason for skipping it.
 */
const skip = isWindows && 'no pipe can lie among the files there'
test('an emergency restore does not begin when a file cannot be kept', { skip }, async () => {
  await ruinDatabase()
  // A pipe is neither a file nor a folder, so it cannot be kept as a copy.
  execFileSync('mkfifo', [path.join(core.instance.dataOutputRoot, 'pipe')])
  const earlier = inBackupFolder('应急恢复前原件-')
  await assert.rejects(core.restart({ dialogs: ['选择备份恢复', backup, '保留原件并恢复'] }))
  assert.match(lastError(), /^应急恢复未完成：当前文件无法完整留存，没有开始恢复，数据未改动/)
  // No half-filled folder of originals may remain. The core is down and its database ruined when
  // this test ends, so it has to stay the last one.
  assert.deepEqual(inBackupFolder('应急恢复前原件-'), earlier)
})
