/** The folder on the ferry disk in which the two PCs leave packages for each other. */

import { existsSync } from 'node:fs'
import { mkdir, readdir, rename } from 'node:fs/promises'
import path from 'node:path'
import { isSyncPackageFileName, syncPackageFileName } from '../../../shared/sync/packages.ts'
import { now } from '../../app/clock.ts'
import { type Connection, transact } from '../../app/database/index.ts'
import { shell } from '../../app/environment.ts'
import { firstFreePath, replaceFile } from '../../app/files.ts'
import { getSetting, setSetting } from '../../app/settings/index.ts'
import { ensureSelfSyncNode, readLocalSyncIdentity } from '../pairing/nodes.ts'
import { assertPackageSize } from './sync-package.ts'
import { indentedJson } from './zip.ts'

/**
 * Shared with the cleanup, which looks for old packages in this subfolder too.
 */
export const REJECTED_FOLDER_NAME = '已拒收'

const MEDIA_PATH_KEY = 'unified_sync_media_path'
/**
 * Appended to the chosen folder and recognised again by syncMediaFolderFor. Another name would
 * lead to a new folder beside the existing one.
 */
const MEDIA_FOLDER_NAME = '青禾数据同步'

export function readMediaPath(db: Connection): string {
  return getSetting(db, MEDIA_PATH_KEY)
}

export async function chooseSyncMediaFolder() {
  const [chosen] = await shell().showOpenDialog({
    title: '选择摆渡盘或摆渡目录',
    chooses: 'folder',
    confirmText: '使用此目录',
  })
  // A cancelled dialog leaves the folder and the setting as they were.
  if (!chosen) return
  const folder = syncMediaFolderFor(chosen)
  await makeFolder(folder)
  const marker = {
    format: 'qinghe.unified-sync.media',
    version: 1,
    displayName: '青禾工资报账统一同步',
    configuredByNodeId: (await transact(ensureSelfSyncNode)).nodeId,
    updatedAt: now().toISOString(),
  }
  replaceFile(path.join(folder, 'qinghe-sync.json'), indentedJson(marker))
  // Stored last, once the folder exists and the marker is written: a disk that refuses either does
  // not replace the path that worked before.
  await transact((db) => setSetting(db, MEDIA_PATH_KEY, folder))
}

/** Every pairing has a folder of its own in the ferry folder. */
export async function resolveSyncPairFolder(db: Connection): Promise<string> {
  const mediaPath = readMediaPath(db)
  // Has to come before makeFolder, which creates missing parents as well: with the disk unplugged
  // it could otherwise build the whole path somewhere else and packages would never travel.
  if (!existsSync(mediaPath)) throw new Error('尚未选择可用的摆渡盘目录，请先在同步窗口中选择')
  const folder = path.join(mediaPath, readLocalSyncIdentity(db).syncPairId)
  await makeFolder(folder)
  return folder
}

export async function listPackageFiles(folder: string): Promise<string[]> {
  // Only direct entries with a package name count, so the subfolder of rejected files is not read
  // again. The sorting gives a fixed order, which readdir does not promise.
  const names = (await readdir(folder)).filter(isSyncPackageFileName)
  return names.sort().map((name) => path.join(folder, name))
}

/** Answers the path of the new file. */
export function writeSyncPackageFile(folder: string, bytes: Buffer): string {
  // Checked before a name is chosen, so that an oversized package leaves no file behind.
  assertPackageSize(bytes.length)
  const filePath = firstFreePath(folder, syncPackageFileName(now()), (number) => `-${number - 1}`)
  replaceFile(filePath, bytes)
  return filePath
}

/** Answers the end of the warning that tells of it; empty when the file has to stay. */
export async function moveToRejectedFolder(filePath: string): Promise<string> {
  const folder = path.join(path.dirname(filePath), REJECTED_FOLDER_NAME)
  // The cleanup strips a number in brackets, such as (1), before it tests the name. With another
  // kind of suffix it might no longer know the file as a package.
  const place = firstFreePath(folder, path.basename(filePath), (number) => `(${number - 1})`)
  // A failed move is no error for the caller: the file stays where it is and the warning merely
  // lacks this ending.
  try {
    await mkdir(folder, { recursive: true })
    await rename(filePath, place)
    return '，已移入「已拒收」'
  } catch {
    return ''
  }
}

async function makeFolder(folder: string) {
  // An existing folder is fine for a recursive mkdir. What still fails becomes a message the user
  // can act on, with the original error as its cause.
  await mkdir(folder, { recursive: true }).catch((cause) => {
    throw new Error(`无法建立“${folder}”。请确认摆渡盘已插好、可以写入，然后重试`, { cause })
  })
}

function syncMediaFolderFor(chosen: string): string {
  const folder = path.resolve(chosen)
  // Choosing E:\ gives E:\青禾数据同步; choosing that folder itself gives it back unchanged instead of
  // nesting a second one in it.
  return path.basename(folder) === MEDIA_FOLDER_NAME ? folder : path.join(folder, MEDIA_FOLDER_NAME)
}
