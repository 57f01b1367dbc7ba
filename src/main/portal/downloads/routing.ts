import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { utcTimestamp } from '../../../shared/dates.ts'
import type {
  DownloadedWorkbookKind,
  WebviewDownloadDoneEvent,
} from '../../../shared/portal/downloads.ts'
import { messageOf, withoutBlanks, withoutReservedSigns } from '../../../shared/text.ts'
import type { ViewDownload } from '../../../shell/views/types.ts'
import { now } from '../../app/clock.ts'
import { shell } from '../../app/environment.ts'
import { renamePatiently, uniqueFilePathInDir } from '../../app/files.ts'
import {
  appInstance,
  downloadPendingFolder,
  importFolderPath,
  pendingConfirmFolder,
} from '../../app/instance/index.ts'
import { getPortalHost } from '../../app/sites/index.ts'
import { classifyDownloadedWorkbook } from './classification.ts'

const SPREADSHEET_NAME = /\.(xls|xlsx|csv)$/i
const MERGED_VOUCHERS_NAME = /财政凭证合并版.*\.pdf$/i
const LEFT_IN_STAGING = '已保存到「数据导入\\下载待识别」，暂未匹配到识别规则'

/** Puts a view's download where it belongs. Answers what the page is to tell of it; never fails. */
export async function routeDownload(
  download: ViewDownload,
  isExternalSite: boolean,
): Promise<WebviewDownloadDoneEvent | undefined> {
  const name = download.name || 'download.bin'
  try {
    if (SPREADSHEET_NAME.test(name) && (isExternalSite || comesFromPortal(download.address)))
      return await routeWorkbook(download, name, isExternalSite)
    if (!isExternalSite && MERGED_VOUCHERS_NAME.test(withoutBlanks(name)))
      await saveVoucherMergedPdfDownload(download, name)
    else await saveWhereAsked(download, name)
    return undefined
  } catch (error) {
    console.warn('[will-download] 处理异常', error)
    return {
      ...describe(download, name, isExternalSite),
      ok: false,
      state: 'interrupted',
      savedPath: '',
      reason: messageOf(error),
    }
  } finally {
    await download.discard()
  }
}

function comesFromPortal(address: string): boolean {
  const marks = [getPortalHost().toLowerCase(), 'portal', 'sal-', 'bim/']
  return marks.some((mark) => address.toLowerCase().includes(mark))
}

function describe(download: ViewDownload, originalName: string, isExternalSite: boolean) {
  return { originalName, url: download.address, ...(isExternalSite && { externalSite: true }) }
}

async function routeWorkbook(
  download: ViewDownload,
  name: string,
  isExternalSite: boolean,
): Promise<WebviewDownloadDoneEvent> {
  const about = describe(download, name, isExternalSite)
  const savedName = stampedName(name, '.xls')
  const state = await download.ended
  if (state !== 'completed')
    return { ...about, ok: false, state, savedPath: path.join(downloadPendingFolder(), savedName) }

  const staged = await saveInto(download, downloadPendingFolder(), savedName)
  try {
    const { kind, period, reason } = await classifyDownloadedWorkbook(staged)
    const place = placeOf(kind, path.basename(staged), isExternalSite)
    const savedPath = place
      ? moveIntoFolderUnique(staged, place.folder, place.prefix + path.basename(staged))
      : staged
    const done = { ...about, ok: true, state, savedPath, kind, period, reason }
    if (!isExternalSite) return done
    const isHandedOver = place?.folder === importFolderPath()
    return { ...done, staged: !isHandedOver, reason: place ? reason : LEFT_IN_STAGING }
  } catch (error) {
    const failure = isExternalSite ? '外部站点工作簿识别/分流失败' : '工作簿内容识别/分流失败'
    console.warn(`[will-download] ${failure}`, error)
    const reason = messageOf(error)
    return { ...about, ok: false, state: 'classification-failed', savedPath: staged, reason }
  }
}

/** Nothing for a file that stays in the staging folder. */
function placeOf(kind: DownloadedWorkbookKind, name: string, isExternalSite: boolean) {
  switch (kind) {
    case 'budget-personnel':
      return { folder: pendingConfirmFolder(), prefix: '预算_' }
    case 'housing-account':
      return { folder: importFolderPath(), prefix: /^grxxlist/i.test(name) ? '' : 'grxxlist_' }
    case 'salary-current':
    case 'worksheet-import':
      return { folder: importFolderPath(), prefix: isExternalSite ? '外部站点_' : '一体化_' }
    case 'unknown':
      return isExternalSite ? undefined : { folder: pendingConfirmFolder(), prefix: '待确认_' }
    case 'history-salary':
      return undefined
  }
}

async function saveVoucherMergedPdfDownload(download: ViewDownload, name: string) {
  const savedName = stampedName(name, '.pdf')
  const state = await download.ended
  if (state !== 'completed')
    return console.warn(`[will-download] 凭证合并 PDF 下载未完成：${state}`)
  try {
    const file = await saveInto(download, appInstance().dataOutputRoot, savedName)
    console.info(`[will-download] 凭证合并 PDF 已保存：${file}`)
  } catch (cause) {
    throw new Error('凭证合并 PDF 保存异常', { cause })
  }
}

async function saveWhereAsked(download: ViewDownload, name: string) {
  const defaultPath = withoutReservedSigns(name)
  const file = await shell().showSaveDialog({ title: '保存下载的文件', defaultPath })
  if (file) await download.saveAs(file)
}

/** The file gets its name only when it is whole. */
async function saveInto(download: ViewDownload, folder: string, name: string): Promise<string> {
  const draft = path.join(folder, `.${randomUUID()}.tmp`)
  try {
    await download.saveAs(draft)
    return moveIntoFolderUnique(draft, folder, name)
  } finally {
    // One that stays behind must not hide why it was not saved.
    await rm(draft, { force: true }).catch(() => {})
  }
}

/** Waits for nothing between finding a free name and taking it, so no other download can. */
function moveIntoFolderUnique(file: string, folder: string, name: string): string {
  mkdirSync(folder, { recursive: true })
  const target = uniqueFilePathInDir(folder, name)
  renamePatiently(file, target)
  return target
}

/** 工资.xlsx becomes 工资_20240506_070809_1.xlsx: UTC, down to the tenth of a second. */
function stampedName(name: string, defaultExtension: string): string {
  const { name: base, ext } = path.parse(withoutReservedSigns(name))
  const stamp = utcTimestamp(now(), '_', 1)
  return `${base}_${stamp}${ext || defaultExtension}`
}
