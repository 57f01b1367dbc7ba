/*
 * Starts one core and restores old zip backups into it through the start switch. The tests share
 * that core and its one archive path, and they depend on their order: the refusals and the failed
 * restore must leave the row 今天 in place, and only the last test replaces it with 去年. Each case
 * writes the archive anew, restarts the core with it, and then looks at the error box, the
 * database and the folders.
 */
import assert from 'node:assert/strict'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { after, test } from 'node:test'
import { BACKUP_DATABASE, writeZip } from '../../../tests/support/backups.ts'
import { startTestCore } from '../../../tests/support/core.ts'

const core = await startTestCore()
after(() => core.stop())
await core.login()
await core.request('unit-settings:set', { unitFullName: '澄阜县第一小学', unitImportCode: 'AB12' })
await core.sql(`INSERT INTO 绩效工资 (姓名) VALUES ('今天')`)

const { dataRoot, businessImportRoot, dataOutputRoot } = core.instance
const archive = path.join(core.root, '旧备份.ZIP')
/**
 * A safety backup is made just before data is replaced, so an empty list shows that a restore
 * never got that far.
 */
const safetyBackups = () =>
  readdirSync(path.join(dataRoot, 'backups')).filter((name) => name.startsWith('恢复旧备份前-'))
const names = async () => (await core.sql('SELECT 姓名 FROM 绩效工资')).map(({ 姓名 }) => 姓名)
/**
 * Differs from the current code AB12 by a blank and by case, which the comparison of units
 * ignores, so this still counts as the same unit.
 */
const OWN = { unit_code: 'ab 12' }

/** As an earlier version left it: with few tables. */
function oldDatabase(settings: Record<string, string>): Buffer {
  const file = path.join(core.root, '旧.sqlite')
  // A file left by the previous call would make CREATE TABLE fail.
  rmSync(file, { force: true })
  const database = new DatabaseSync(file)
  database.exec(`
    PRAGMA journal_mode = WAL;
    CREATE TABLE app_settings (key TEXT PRIMARY KEY, value TEXT, updated_at TEXT);
    CREATE TABLE 绩效工资 (id INTEGER PRIMARY KEY, 姓名 TEXT, md_created_at TEXT, md_updated_at TEXT);
    INSERT INTO 绩效工资 (姓名) VALUES ('去年')`)
  for (const setting of Object.entries(settings))
    database.prepare('INSERT INTO app_settings (key, value) VALUES (?, ?)').run(...setting)
  // Closing the last connection moves the pages from the WAL into the main file; read earlier, the
  // file could lack the rows just inserted.
  database.close()
  return readFileSync(file)
}

/** Answers what the error box said, if there was one. */
async function restore(answer = '确认恢复并重启'): Promise<string> {
  // The list of shown boxes grows over the whole run, so only those added by this restart are
  // searched.
  const shownBefore = core.shown.length
  await core.restart({ args: [`--xinchou-restore-file=${archive}`], dialogs: [answer] })
  const box = core.shown.slice(shownBefore).find(({ kind }) => kind === 'error')
  return box?.kind === 'error' ? box.text : ''
}

const refusals: [what: string, write: () => unknown, message: RegExp][] = [
  [
    'of another unit',
    () =>
      writeZip(archive, {
        [BACKUP_DATABASE]: oldDatabase({ unit: '{"unitImportCode":"440102"}' }),
        'manifest.json': '{"unit":{"unit_name":"澄阜县第二小学"}}',
      }),
    /^单位不一致，禁止恢复。当前单位：澄阜县第一小学（代码 AB12）；备份单位：澄阜县第二小学（代码 440102）$/,
  ],
  [
    'of no unit',
    () => writeZip(archive, { [BACKUP_DATABASE]: oldDatabase({}) }),
    /^无法确认同单位，禁止恢复。.*备份单位：无单位名称（无单位代码）$/,
  ],
  ['without a database', () => writeZip(archive, { 'data/a.txt': '' }), /缺少数据库快照/],
  ['that is no zip', () => writeFileSync(archive, '文字'), /不是有效的压缩包/],
  [
    'with a damaged database',
    () => writeZip(archive, { [BACKUP_DATABASE]: oldDatabase(OWN).fill(0, 4096, 8192) }),
    /里的数据库已损坏/,
  ],
  [
    'with a damaged file',
    async () => {
      await writeZip(archive, { [BACKUP_DATABASE]: oldDatabase(OWN), 'import/a.csv': 'pay=5710' })
      // The text can be found in the raw bytes because the entry is stored uncompressed. Turning
      // “p” into “P” keeps the length, so only the checksum gives the change away.
      const bytes = readFileSync(archive)
      writeFileSync(archive, bytes.fill('P', bytes.indexOf('pay='), bytes.indexOf('pay=') + 1))
    },
    /“import\/a.csv”已损坏/,
  ],
]
for (const [what, write, message] of refusals)
  test(`a backup ${what} is refused before anything is written`, async () => {
    await write()
    assert.match(await restore(), message)
    assert.deepEqual(await names(), ['今天'])
    assert.deepEqual(safetyBackups(), [])
  })

test('declining changes nothing; a failure halfway brings the present data back', async () => {
  // A folder now stands where the backup has a file of the same name. `data` is copied before
  // `data-output`, so 早.txt is already in place when the copy fails, and the rollback has to
  // remove it again.
  mkdirSync(path.join(dataOutputRoot, '报表'))
  await writeZip(archive, {
    [BACKUP_DATABASE]: oldDatabase(OWN),
    'data/早.txt': '',
    'data-output/报表': '这里现在是文件夹',
  })
  assert.equal(await restore('取消'), '')
  assert.deepEqual(safetyBackups(), [])

  assert.match(await restore(), /^恢复失败，已使用恢复前安全备份自动还原当前数据/)
  assert.deepEqual(await names(), ['今天'])
  assert.ok(!existsSync(path.join(dataRoot, '早.txt')))
})

test('the old files are laid over the present ones, except what belongs to this PC', async () => {
  writeFileSync(path.join(dataOutputRoot, '今年.txt'), '')
  const restored = ['logs/旧.txt']
  // These differ from the protected names by case or a trailing dot, as “temp.” does, yet Windows
  // would put them into the same folders.
  const skipped = ['backups/旧.txt', 'UserData/旧.txt', 'temp./旧.txt', 'debug/旧.txt']
  await writeZip(archive, {
    [BACKUP_DATABASE]: oldDatabase(OWN),
    ...Object.fromEntries([...restored, ...skipped].map((name) => [`data/${name}`, ''])),
    'import/数据导入/已导入/旧.txt': '',
  })
  assert.equal(await restore(), '')
  assert.deepEqual(await names(), ['去年'])
  // The old database has no such table, so an empty answer instead of an SQL error shows that it
  // was brought up to date.
  assert.deepEqual(await core.sql('SELECT * FROM 在职工资'), [])
  const isThere = (name: string) => existsSync(path.join(dataRoot, name))
  assert.deepEqual([...restored, ...skipped].filter(isThere), restored)
  // The archive wrapped the import files in one folder, 数据导入, which must not appear in the target
  // path.
  assert.ok(existsSync(path.join(businessImportRoot, '已导入', '旧.txt')))
  assert.ok(existsSync(path.join(dataOutputRoot, '今年.txt')))
})
