/*
 * Describes what a full backup contains and where its files belong on this PC. A backup names
 * files by a root and a relative path with “/”, never by an absolute path; backupRootFolder turns
 * the root into the folder of this installation, and resolveBackupTarget joins the two. A manifest
 * is read from a file, so its declared types prove nothing: validateBackupManifestEntry has to
 * pass an entry before its path is used.
 */
import path from 'node:path'
import type { AppInstance } from '../../shared/app/instance.ts'
import { appInstance, dataRootPath, isInsideOrEqual } from '../app/instance/index.ts'

export const FULL_BACKUP_FORMAT = 'qinghe.salary-system.full-backup'
export const MANIFEST_NAME = 'manifest.json'
export const DATABASE_FILE = 'salary-system.sqlite'
export const FULL_BACKUP_EXTENSION = '.qhxcbackup'

/** Folders of the data root that belong to this PC: never backed up, never overwritten. */
export const DATA_ROOT_PROTECTED_NAMES: ReadonlySet<string> = new Set([
  'backups',
  'userdata',
  'temp',
  'debug',
])
/**
 * Written in lower case, like the protected names above; names must go through nameOnDisk before
 * they are looked up in either set.
 */
export const DATABASE_SIDE_FILES: ReadonlySet<string> = new Set([
  `${DATABASE_FILE}-wal`,
  `${DATABASE_FILE}-shm`,
])

export type BackupRoot = 'data' | 'import' | 'exchange' | 'salary-output' | 'data-output'

/**
 * For a file 报表.txt in the root “data-output” the zipPath is “data-output/报表.txt”; validation
 * insists on that relation. The hash is SHA-256 as 64 hex digits.
 */
export interface FullBackupFileEntry {
  root: BackupRoot
  relativePath: string
  /** The entry's name in the archive. */
  zipPath: string
  sizeBytes: number
  sha256: string
}

export interface FullBackupManifest {
  format: typeof FULL_BACKUP_FORMAT
  version: 1
  appName: string
  appVersion: string
  createdAt: string
  /** For people only; a restore does not read it. */
  sourceInstance: Pick<
    AppInstance,
    | 'id'
    | 'displayName'
    | 'dataRoot'
    | 'businessImportRoot'
    | 'importFolder'
    | 'salaryOutputRoot'
    | 'dataOutputRoot'
  > & { exchangeRoot: string }
  contains: {
    database: boolean
    dataFiles: number
    importFiles: number
    exchangeFiles: number
    salaryOutputFiles: number
    dataOutputFiles: number
  }
  excluded: string[]
  files: FullBackupFileEntry[]
}

/**
 * The folders are looked up at each call, so the answer follows the instance that is current then.
 */
export function backupRootFolder(root: BackupRoot): string {
  const { businessImportRoot, salaryOutputRoot, dataOutputRoot } = appInstance()
  const folders: Record<BackupRoot, string> = {
    data: dataRootPath(),
    import: businessImportRoot,
    exchange: dataRootPath('交换包'),
    'salary-output': salaryOutputRoot,
    'data-output': dataOutputRoot,
  }
  return folders[root]
}

/** Where a file of a backup belongs on this PC. */
export function resolveBackupTarget(root: BackupRoot, relativePath: string): string {
  const folder = backupRootFolder(root)
  // Splitting on “/” lets path.join put in the separator of the platform. The check after it holds
  // even for a path that was not validated before.
  const target = path.join(folder, ...relativePath.split('/'))
  if (!isInsideOrEqual(target, folder)) throw new Error('全量备份包包含越界文件路径')
  return target
}

/** What is told of a backup after it was written or restored. */
export function describeContent({ contains }: FullBackupManifest) {
  return {
    databaseIncluded: contains.database,
    importFolderIncluded: contains.importFiles > 0,
    exchangeFolderIncluded: contains.exchangeFiles > 0,
  }
}

export function isFullBackupName(fileName: string): boolean {
  return fileName.toLowerCase().endsWith(FULL_BACKUP_EXTENSION)
}

export function isLegacyBackupName(fileName: string): boolean {
  return fileName.toLowerCase().endsWith('.zip')
}

/** Refuses whatever could lead out of the business folders or into this PC's own. */
export function validateBackupManifestEntry(entry: FullBackupFileEntry) {
  // Comes first because the entry may be null and the root any value; the lines below take both
  // for granted.
  if (!entry || !isBackupRoot(entry.root)) throw new Error('全量备份包包含无效文件根目录')
  const { root, relativePath, zipPath, sha256, sizeBytes } = entry
  assertBackupPath(relativePath)
  const names = relativePath.split('/').map(nameOnDisk)
  // The path is known to be non-empty by now, so there is a last name.
  const lastName = names.at(-1) as string
  // Only the first name counts: “temp/x” is refused under `data`, “x/temp” is not. Other roots may
  // use these names freely.
  if (root === 'data' && DATA_ROOT_PROTECTED_NAMES.has(names[0]))
    throw new Error('全量备份包不能覆盖备份库或本机缓存目录')
  if (root === 'data' && DATABASE_SIDE_FILES.has(lastName))
    throw new Error('全量备份包不能包含 SQLite 临时锁文件')
  if (isFullBackupName(lastName)) throw new Error('全量备份包不能嵌套其他全量备份包')
  if (zipPath !== `${root}/${relativePath}`) throw new Error('全量备份包文件路径不一致')
  if (typeof sha256 !== 'string' || !/^[0-9a-f]{64}$/i.test(sha256))
    throw new Error('全量备份包文件校验信息无效')
  // This also refuses texts, fractions, NaN and numbers above 2^53 - 1; zero is valid, for an
  // empty file.
  if (!Number.isSafeInteger(sizeBytes) || sizeBytes < 0)
    throw new Error('全量备份包文件大小信息无效')
}

export function assertBackupPath(relativePath: unknown): asserts relativePath is string {
  // A backslash separates folders on Windows, so it would slip past the splitting by “/” further
  // down.
  if (typeof relativePath !== 'string' || !relativePath || /[\\\0]/.test(relativePath))
    throw new Error('全量备份包包含无效文件路径')
  if (/^\/|^[a-z]:/i.test(relativePath)) throw new Error('全量备份包包含绝对路径')
  // An empty part comes from “a//b” or a trailing “/”.
  if (relativePath.split('/').some((name) => !name || name === '.' || name === '..'))
    throw new Error('全量备份包包含越界文件路径')
}

function isBackupRoot(root: unknown): root is BackupRoot {
  return ['data', 'import', 'exchange', 'salary-output', 'data-output'].includes(root as string)
}

/** Windows takes “userData.” and “userData::$DATA” for “userdata”. */
export function nameOnDisk(name: string): string {
  // The part after the colon goes first: “Temp. ::$DATA” becomes “temp. ” and then “temp”. The
  // other way round the dot would remain and the name would not match.
  return name
    .toLowerCase()
    .replace(/:.*$/, '')
    .replace(/[. ]+$/, '')
}
