import { existsSync } from 'node:fs'
import path from 'node:path'
import type { BackupFileEntry, FullBackupResult } from '../../shared/backup/backups.ts'
import { messageOf } from '../../shared/text.ts'
import { refuseInDevIsolation } from '../app/development/index.ts'
import { shell } from '../app/environment.ts'
import { readRestoreMaintenanceRequirement } from '../app/restore-marker/index.ts'
import { replaceBusinessFoldersFromBackup } from './business-folders.ts'
import { assertSoundBackupDatabase } from './damage.ts'
import { confirmClockBeforeRestore, confirmWarning } from './dialogs.ts'
import { backupStamp, describeBackup, getBackupFolder } from './folder.ts'
import { restoreGlobalBackup } from './legacy-restore.ts'
import { describeContent, isFullBackupName, isLegacyBackupName } from './manifest.ts'
import { RESTORE_SWITCH, relaunchArguments } from './restore-switch.ts'
import { restoreWithSafetyBackup } from './safety-backup.ts'
import { assertBackupTablesAreKnown } from './unknown-tables.ts'
import { extractDatabase, withVerifiedCopy } from './working-copy.ts'

/*
 * A restore takes two phases. While the program is at work, the user only chooses a backup and the
 * program starts again with a switch. The restore itself runs at that start, before anything else
 * uses the data. Whenever it is cut short, either nothing has changed yet, or the safety marker says
 * where the old data lies and the next start offers the emergency restore.
 */

/** Phase one. Answers nothing: the user cancelled, or the program is about to start again. */
export async function scheduleFullBackupRestore(fileName?: string): Promise<null> {
  refuseInDevIsolation('恢复备份')
  const archive = fileName ? resolveNamedFullBackup(String(fileName)) : await chooseBackup()
  if (!archive) return null
  assertRestorable(archive)
  const isConfirmed = await confirmWarning({
    title: '进入专用恢复阶段',
    message: '程序将关闭业务窗口并重启，暂停所有后台任务后校验备份。',
    detail: '请先保存正在编辑的内容。备份校验完成后，还会再次确认是否覆盖数据。',
    deed: '保存后重启恢复',
  })
  if (isConfirmed) {
    shell().relaunch([...relaunchArguments(), RESTORE_SWITCH + path.resolve(archive)])
    shell().quit()
  }
  return null
}

/** Phase two, at the start of the program. True when there was a restore: the start must stop. */
export async function runScheduledRestoreAtStartup(): Promise<boolean> {
  const archives = shell()
    .startArguments.filter((argument) => argument.startsWith(RESTORE_SWITCH))
    .map((argument) => argument.slice(RESTORE_SWITCH.length))
  if (!archives.length) return false
  refuseInDevIsolation('启动恢复正式备份')
  try {
    if (archives.length > 1) throw new Error('恢复启动参数重复')
    if (!archives[0]) throw new Error('缺少待恢复备份路径')
    await restoreFullBackup(archives[0])
  } catch (error) {
    await shell().showErrorBox('恢复未完成', messageOf(error))
  }
  if (!readRestoreMaintenanceRequirement()) shell().relaunch(relaunchArguments())
  shell().quit()
  return true
}

/** Nothing when the user declines an earlier version's backup. */
async function restoreFullBackup(original: string): Promise<FullBackupResult | null> {
  refuseInDevIsolation('恢复备份')
  assertRestorable(original)
  const description = await describeBackup(original)
  if (isLegacyBackupName(original)) return restoreLegacyBackup(description)
  const options = {
    purpose: 'full-restore',
    tooLargeMessage: '全量备份包超过安全大小上限',
  } as const
  return withVerifiedCopy(original, options, async (copy) => {
    const { archive, manifest } = copy
    const database = await extractDatabase(copy)
    assertSoundBackupDatabase(database, description.fileName)
    assertBackupTablesAreKnown(database)
    await confirmClockBeforeRestore(manifest.createdAt)
    await confirmOverwriting(description.fileName)
    const { restoredFileCount } = await restoreWithSafetyBackup({
      name: '恢复',
      safetyBackupName: `恢复前全量备份-${backupStamp()}`,
      backupCreatedAt: manifest.createdAt,
      replace: () => replaceBusinessFoldersFromBackup(archive, manifest),
    })
    return { ...description, includedFiles: restoredFileCount, ...describeContent(manifest) }
  })
}

async function restoreLegacyBackup(backup: BackupFileEntry): Promise<FullBackupResult | null> {
  const isConfirmed = await confirmWarning({
    title: '恢复旧版全部备份',
    message: '将覆盖当前业务数据，恢复前会自动保存当前全量备份，完成后程序重启。',
    deed: '确认恢复并重启',
  })
  if (!isConfirmed) return null
  const { restoredFileCount } = await restoreGlobalBackup(backup.filePath)
  return {
    ...backup,
    includedFiles: restoredFileCount,
    databaseIncluded: true,
    importFolderIncluded: true,
    exchangeFolderIncluded: false,
  }
}

async function chooseBackup(): Promise<string | undefined> {
  const [file] = await shell().showOpenDialog({
    title: '选择全量数据备份',
    defaultPath: getBackupFolder(),
    filters: [{ name: '全量备份（含旧版）', extensions: ['qhxcbackup', 'zip'] }],
  })
  return file
}

function resolveNamedFullBackup(fileName: string): string {
  if (/[/\\]/.test(fileName) || !isFullBackupName(fileName)) throw new Error('全量备份文件名无效')
  return path.join(getBackupFolder(), fileName)
}

function assertRestorable(archive: string) {
  if (!existsSync(archive)) throw new Error('全量备份文件不存在')
}

async function confirmOverwriting(fileName: string) {
  const isConfirmed = await confirmWarning({
    title: '恢复全量数据备份',
    message: `将恢复 ${fileName} 中的全部业务数据，确认后程序需要重启。`,
    detail:
      '恢复会覆盖当前业务数据库、发票图片/附件、工资数据、数据输出、数据导入和旧交换包文件夹；当前电脑的备份库、登录缓存不会被覆盖。恢复前系统会自动保存一份当前全量备份。',
    deed: '确认恢复并重启',
  })
  if (!isConfirmed) throw new Error('用户取消恢复')
}
