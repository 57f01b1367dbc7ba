/*
 * Runs the archive writer and reader on real files and holds them to exact names, counts and
 * refusals. The first tests write backups from the folders of one business that all tests share; a
 * table of refusals then feeds made-up archives to the manifest reader and the verifier, and the
 * last test unpacks one. What a test leaves in the folders is there for the later ones, so the
 * order matters.
 */
import assert from 'node:assert/strict'
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { after, test } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { BACKUP_DATABASE, listedFile, writeForeignBackup } from '../../../tests/support/backups.ts'
import { openBusiness } from '../../../tests/support/business.ts'
import { closeDatabase } from '../app/database/index.ts'
import { appInstance } from '../app/instance/index.ts'
import { visitSafeZip } from '../app/zip/index.ts'
import { enqueueSerialBusinessTask } from '../worksheets/import/index.ts'
import {
  BUSINESS_BACKUP_ZIP_LIMITS,
  extractFullBackupFiles,
  readFullBackupManifest,
  verifyFullBackupArchive,
} from './archive-reader.ts'
import { writeFullBackupArchive } from './archive-writer.ts'
import { createFullBackup, createFullBackupAtPath } from './full-backup.ts'

const business = await openBusiness()
after(() => business.close())

/** Writes a file below a business folder, missing folders included. */
function put(folder: string, relativePath: string, content = relativePath) {
  const file = path.join(folder, relativePath)
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, content)
  return file
}

test('a backup holds the business files and nothing of this PC', async () => {
  const { dataRoot, importFolder, salaryOutputRoot, dataOutputRoot } = appInstance()
  rmSync(path.join(dataRoot, 'logs'), { recursive: true })
  put(dataRoot, 'invoice_files/发票 1.pdf')
  put(dataRoot, 'reports/backups/x.txt')
  // The backups folder is left out whatever its case, but only at the top of the data root: x.txt
  // below reports/backups must be in.
  put(dataRoot, 'Backups/x.sqlite')
  put(dataRoot, 'userData/Cookies')
  put(importFolder, '已导入/工资.xlsx')
  put(salaryOutputRoot, '2025-02/空.txt', '')
  // Full backups are known by their ending in any case and left out. So is the older target,
  // although it lies in a folder being backed up; hence dataOutputFiles is 0.
  put(dataOutputRoot, 'old.QHXCBACKUP')
  const target = path.join(dataOutputRoot, '备份.qhxcbackup')
  writeFileSync(target, 'an earlier backup, to be replaced')

  // The name lacks its ending, which is added before writing, so the backup lands on the target
  // above.
  const result = await createFullBackupAtPath(path.join(dataOutputRoot, '备份'))
  const names: string[] = []
  await visitSafeZip(target, '包', BUSINESS_BACKUP_ZIP_LIMITS, ({ fileName }) => {
    names.push(fileName)
  })
  assert.equal(names[0], 'data/salary-system.sqlite')
  assert.equal(names.at(-1), 'manifest.json')
  // Only the database has to be first and the manifest last; the order between them is left open,
  // hence the sort.
  assert.deepEqual(names.slice(1, -1).sort(), [
    'data/invoice_files/发票 1.pdf',
    'data/reports/backups/x.txt',
    'import/已导入/工资.xlsx',
    'salary-output/2025-02/空.txt',
  ])
  const { contains, files } = await readFullBackupManifest(target)
  // The database counts as a data file: with the invoice and x.txt that makes 3. One import file
  // and one salary file bring includedFiles to 5.
  assert.deepEqual(contains, {
    database: true,
    dataFiles: 3,
    importFiles: 1,
    exchangeFiles: 0,
    salaryOutputFiles: 1,
    dataOutputFiles: 0,
  })
  assert.deepEqual(
    files.find(({ relativePath }) => relativePath === '2025-02/空.txt'),
    {
      root: 'salary-output',
      relativePath: '2025-02/空.txt',
      zipPath: 'salary-output/2025-02/空.txt',
      sizeBytes: 0,
      sha256: 'e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855',
    },
  )
  assert.equal(result.includedFiles, 5)
  assert.equal(result.importFolderIncluded, true)
})

test('a backup waits for the end of an import', async () => {
  const { promise: importing, resolve: endImport } = Promise.withResolvers<void>()
  void enqueueSerialBusinessTask(() => importing)
  business.shell.queueDialogs([path.join(business.root, '全量.qhxcbackup')])
  const backup = createFullBackup()
  // The backup is still pending after 300 ms. Awaiting it before endImport would hang the test, as
  // the unfinished import holds the queue.
  assert.equal(await Promise.race([backup, pause(300, 'waits')]), 'waits')
  endImport()
  assert.ok(await backup)
})

/**
 * Elsewhere the value is false, which runs the test; on Windows it is the reason given for
 * skipping.
 */
const skip = process.platform === 'win32' && 'no name can hold a backslash there'
test('a backup that fails leaves the older one of that name alone', { skip }, async () => {
  const target = put(path.join(business.root, 'U盘'), '备份.qhxcbackup', '好的备份')
  const misnamed = put(appInstance().dataOutputRoot, '坏\\名字.txt')
  // The writer is called directly, without the queue. The folder listing below proves that the
  // failure leaves no draft beside the older backup.
  await assert.rejects(writeFullBackupArchive(target), { message: '全量备份包包含无效文件路径' })
  assert.equal(readFileSync(target, 'utf8'), '好的备份')
  assert.deepEqual(readdirSync(path.dirname(target)), ['备份.qhxcbackup'])
  // The bad name has to go, or it could fail the next write before the path below a file does.
  rmSync(misnamed)

  const inFile = path.join(target, '备份.qhxcbackup')
  await assert.rejects(
    writeFullBackupArchive(inFile),
    /^Error: 全量备份没有写入“.*”，原有文件未改动/,
  )
  assert.equal(readFileSync(target, 'utf8'), '好的备份')
})

/**
 * Every archive goes to the same path, so the table holds functions, and each builds its archive
 * only when its test runs.
 */
const archiveOf = (entries: Record<string, string>, files?: object[], manifest?: object) =>
  writeForeignBackup(path.join(business.root, '他人.qhxcbackup'), entries, files, manifest)

/**
 * Each message must match in full. 新 and 旧 both take 3 bytes in UTF-8, so only the checksum can
 * tell them apart; 更长 takes 6, so the size already differs. The bad paths at the end are merely
 * listed, not packed: the refusal has to come from the list, before any search for missing files.
 */
const refusals: [what: string, archive: () => Promise<string>, message: string][] = [
  [
    'one changed byte',
    () => archiveOf({ [BACKUP_DATABASE]: '新' }, [listedFile(BACKUP_DATABASE, '旧')]),
    '全量备份包文件校验失败：salary-system.sqlite',
  ],
  [
    'another size',
    () => archiveOf({ [BACKUP_DATABASE]: '更长' }, [listedFile(BACKUP_DATABASE, '旧')]),
    '全量备份包文件大小校验失败：salary-system.sqlite',
  ],
  [
    'a later version',
    () => archiveOf({ [BACKUP_DATABASE]: '' }, undefined, { version: 2 }),
    '不支持的全量备份版本：2',
  ],
  [
    'another format',
    () => archiveOf({ [BACKUP_DATABASE]: '' }, undefined, { format: 'x' }),
    '这不是青禾工资系统全量备份包',
  ],
  [
    'a file outside the list',
    () => archiveOf({ [BACKUP_DATABASE]: '', 'data/x.txt': '' }, [listedFile(BACKUP_DATABASE, '')]),
    '全量备份包包含清单外文件：data/x.txt',
  ],
  [
    'a missing file',
    () =>
      archiveOf({ [BACKUP_DATABASE]: '' }, [
        listedFile(BACKUP_DATABASE, ''),
        listedFile('data/x.txt'),
      ]),
    '全量备份包缺少文件：data/x.txt',
  ],
  [
    'two names for one file',
    () => archiveOf({ [BACKUP_DATABASE]: '', 'data/A.txt': '', 'data/a.txt': '' }),
    '全量备份包包含重复文件：data/a.txt',
  ],
  [
    'two roads to one file',
    () => archiveOf({ [BACKUP_DATABASE]: '', 'data/交换包/x.pkg': '', 'exchange/x.pkg': '' }),
    '全量备份包包含重复目标文件：x.pkg',
  ],
  ['no database', () => archiveOf({ 'data/x.txt': '' }), '全量备份包缺少业务数据库，不能恢复'],
  [
    'a name that does not match',
    () =>
      archiveOf({ [BACKUP_DATABASE]: '' }, [
        listedFile(BACKUP_DATABASE, '', { zipPath: 'data/other' }),
      ]),
    '全量备份包文件路径不一致',
  ],
  ...(
    [
      ['windows/system.ini', '全量备份包包含无效文件根目录'],
      ['data/', '全量备份包包含无效文件路径'],
      ['data/a\\b', '全量备份包包含无效文件路径'],
      ['data/C:/x', '全量备份包包含绝对路径'],
      ['import/../x', '全量备份包包含越界文件路径'],
      ['data/userData/x', '全量备份包不能覆盖备份库或本机缓存目录'],
      ['data/backups./x', '全量备份包不能覆盖备份库或本机缓存目录'],
      ['data/salary-system.sqlite-wal', '全量备份包不能包含 SQLite 临时锁文件'],
      ['import/旧.QHXCBACKUP', '全量备份包不能嵌套其他全量备份包'],
    ] as const
  ).map(([zipPath, message]): [string, () => Promise<string>, string] => [
    zipPath,
    () =>
      archiveOf({ [BACKUP_DATABASE]: '' }, [listedFile(BACKUP_DATABASE, ''), listedFile(zipPath)]),
    message,
  ]),
]
for (const [what, archive, message] of refusals)
  test(`refuses a backup with ${what}`, async () => {
    const file = await archive()
    // Reading the manifest and verifying run in one function, since the refusal may come from
    // either.
    const check = async () => verifyFullBackupArchive(file, await readFullBackupManifest(file))
    await assert.rejects(check, { message })
  })

test('files of retired exchange packages go back to their folder', async () => {
  const file = await archiveOf({ [BACKUP_DATABASE]: '', 'exchange/2020/x.pkg': '旧包' })
  const manifest = await readFullBackupManifest(file)
  await verifyFullBackupArchive(file, manifest)
  // The database file is about to be written over, so the connection has to go first. The shared
  // business loses its data here, which is why this test stands last.
  await closeDatabase()
  assert.equal(await extractFullBackupFiles(file, manifest), 2)
  // The root exchange stands for the folder 交换包 in the data root, so exchange/2020/x.pkg comes out
  // there as 交换包/2020/x.pkg.
  const restored = path.join(appInstance().dataRoot, '交换包', '2020', 'x.pkg')
  assert.equal(readFileSync(restored, 'utf8'), '旧包')
})
