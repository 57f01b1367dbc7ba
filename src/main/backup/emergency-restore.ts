/*
 * Puts a full backup in the place of the business data when the program cannot start, and first
 * keeps the current files themselves. The archive is checked and the user asked before anything
 * changes; only then are the originals copied, the restore marked as begun and the folders
 * replaced. The mark goes only once all is replaced. After a failure the originals are copied back
 * and the mark stays, as it does when the program is killed halfway.
 */
import { cp, mkdir, mkdtemp, readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { parseJsonRecord } from '../../shared/json.ts'
import { messageOf } from '../../shared/text.ts'
import { refuseInDevIsolation } from '../app/development/index.ts'
import { shell } from '../app/environment.ts'
import { clearRestoreMaintenanceRequired, markRestoreBegun } from '../app/restore-marker/index.ts'
import {
  assertBusinessFilesAreFree,
  emptyBusinessFolder,
  REPLACED_ROOTS,
  replaceBusinessFoldersFromBackup,
  replacedEntries,
} from './business-folders.ts'
import { isSoundDatabase } from './damage.ts'
import {
  confirmClockBeforeRestore,
  confirmWarning,
  showRestoring,
  timeOfRestore,
} from './dialogs.ts'
import { getBackupFolder } from './folder.ts'
import { backupRootFolder } from './manifest.ts'
import { relaunchArguments } from './restore-switch.ts'
import { assertBackupTablesAreKnown } from './unknown-tables.ts'
import { extractDatabase, type VerifiedCopy, withVerifiedCopy } from './working-copy.ts'

/**
 * The way out when the program cannot start its business: the user may pick a full backup. The
 * caller ends the program afterwards, whatever was chosen.
 */
export async function offerEmergencyRestore(message: string) {
  refuseInDevIsolation('恢复备份')
  const pressed = await shell().showMessageBox({
    type: 'error',
    title: '需要恢复业务数据',
    message,
    detail:
      '可选择当前格式全量备份（.qhxcbackup）。程序会先检查备份，再原样留存当前文件；取消则退出，不开启业务。',
    buttons: ['选择备份恢复', '退出'],
    defaultButton: 1,
    cancelButton: 1,
  })
  if (pressed !== 0) return
  const [archive] = await shell().showOpenDialog({
    title: '选择应急恢复备份',
    defaultPath: getBackupFolder(),
    filters: [{ name: '青禾工资系统全量备份', extensions: ['qhxcbackup'] }],
  })
  if (!archive) return
  try {
    // A refusal or failure ends in the error box; only a finished restore relaunches the program.
    await restoreEmergencyFullBackup(archive)
    shell().relaunch(relaunchArguments())
  } catch (error) {
    await shell().showErrorBox('应急恢复未完成', messageOf(error))
  }
}

/** Works without a readable database: instead of a backup it keeps the current files themselves. */
async function restoreEmergencyFullBackup(original: string) {
  refuseInDevIsolation('恢复备份')
  const options = { purpose: 'emergency', tooLargeMessage: '备份超过安全大小上限' } as const
  await withVerifiedCopy(original, options, async (copy) => {
    // From here to the last question nothing of the current data is touched, so a refusal can say
    // that it is unchanged.
    const database = await extractDatabase(copy)
    const { unitFullName } = inspectBackupDatabaseUnit(database)
    assertBackupTablesAreKnown(database)
    await confirmClockBeforeRestore(copy.manifest.createdAt)
    await confirmEmergencyRestore(unitFullName)
    await showRestoring(() => replaceKeepingOriginals(copy))
  })
}

async function replaceKeepingOriginals({ archive, manifest }: VerifiedCopy) {
  // This also closes our own database, which would otherwise be copied while in use.
  await assertBusinessFilesAreFree()
  const originals = await keepOriginals()
  // The mark names the folder of originals, so it comes after their copy is complete. It comes
  // before the first file is deleted, so that a kill in between leaves it behind.
  markRestoreBegun(
    originals,
    '应急恢复尚未完成；此路径为原件目录，不是普通备份包。',
    timeOfRestore(manifest.createdAt),
  )
  try {
    await replaceBusinessFoldersFromBackup(archive, manifest)
    clearRestoreMaintenanceRequired()
  } catch (failure) {
    // If this fails too, its own error leaves here instead of the one below.
    await putOriginalsBack(originals)
    throw new Error(
      `应急恢复失败，已还原原件并保持维护状态。原件目录：${originals}。${messageOf(failure)}`,
      { cause: failure },
    )
  }
}

/** Whose data the backup holds; refuses a damaged database and one that names no unit. */
function inspectBackupDatabaseUnit(file: string): {
  unitImportCode: string
  unitFullName: string
} {
  if (!isSoundDatabase(file, 'integrity_check')) throw new Error('备份数据库完整性检查失败')
  const database = new DatabaseSync(file, { readOnly: true })
  try {
    // A missing setting gives an empty record, so both values fail the test below.
    const { unitImportCode, unitFullName } = unitRecord(database)
    if (!isFilledText(unitImportCode) || !isFilledText(unitFullName))
      throw new Error('备份缺少明确单位名称或代码，不能应急恢复')
    return { unitImportCode, unitFullName }
  } finally {
    database.close()
  }
}

async function confirmEmergencyRestore(unitFullName: string) {
  const isConfirmed = await confirmWarning({
    title: '确认应急恢复',
    message: `将以 ${unitFullName} 的备份恢复本机业务数据。`,
    detail:
      '当前所有业务文件（含损坏数据库和 WAL 原件）会原样保存在备份目录。恢复后必须人工重建两机同步。',
    deed: '保留原件并恢复',
  })
  if (!isConfirmed) throw new Error('已取消恢复，当前数据未改动')
}

/** This PC's own folders stay where they are: they are in use, and no restore touches them. */
async function keepOriginals(): Promise<string> {
  // mkdtemp adds random characters, so each attempt has its own folder. It lies among the backups,
  // which the restore leaves alone.
  const originals = await mkdtemp(path.join(getBackupFolder(), '应急恢复前原件-'))
  try {
    await copyBusinessFiles(originals)
    return originals
  } catch (cause) {
    // Half a copy helps nobody and may be what has filled the disk.
    await rm(originals, { recursive: true, force: true }).catch(() => {})
    throw new Error(
      `当前文件无法完整留存，没有开始恢复，数据未改动。请确认磁盘空间足够后重试（${messageOf(cause)}）`,
      { cause },
    )
  }
}

async function copyBusinessFiles(originals: string) {
  for (const root of REPLACED_ROOTS) {
    const kept = path.join(originals, root)
    // Made even when the root has no entries, since the way back reads every one of these folders.
    await mkdir(kept)
    for (const { name } of await replacedEntries(root))
      await cp(path.join(backupRootFolder(root), name), path.join(kept, name), {
        recursive: true,
        force: false,
        errorOnExist: true,
        preserveTimestamps: true,
      })
  }
}

async function putOriginalsBack(originals: string) {
  try {
    for (const root of REPLACED_ROOTS) {
      // Emptying first removes what the backup has brought; copying alone would leave old and new
      // mixed.
      await emptyBusinessFolder(root)
      const kept = path.join(originals, root)
      // Full backups among the business files survive the emptying, so here copies must be allowed
      // to overwrite, unlike when the originals were kept.
      for (const name of await readdir(kept))
        await cp(path.join(kept, name), path.join(backupRootFolder(root), name), {
          recursive: true,
          preserveTimestamps: true,
        })
    }
  } catch (cause) {
    throw new Error(
      `应急恢复及原件回滚失败，保持维护状态。原件目录：${originals}。${messageOf(cause)}`,
      { cause },
    )
  }
}

function unitRecord(database: DatabaseSync): Record<string, unknown> {
  try {
    const setting = database.prepare(`SELECT value FROM app_settings WHERE key = 'unit'`).get()
    // Without a row the text is “undefined”, which is no JSON: the answer is an empty record,
    // whether parsing returns nothing or throws.
    return parseJsonRecord(String(setting?.value)) ?? {}
  } catch {
    // Another program's database.
    return {}
  }
}

function isFilledText(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== ''
}
