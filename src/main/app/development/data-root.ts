/*
 * Finds the folder a developer's run may work in and keeps file access inside it. The root from
 * the environment passes a check of its text, then of the links on its way, and last of the marker
 * file inside it. Targets are judged in the same two ways: `assertPathBelongsTo` compares text
 * alone, while the link checks ask the file system. Every refusal is thrown, and nothing is cached
 * between calls.
 */
import { existsSync, lstatSync, readdirSync, readFileSync, realpathSync, type Stats } from 'node:fs'
import path, { win32 } from 'node:path'
import { shell } from '../environment.ts'

const PREPARATION_MARKER = '.xcjs-isolated-development.json'
const FORMAL_BUSINESS_ROOTS = ['D:\\qinghe\\xcjs', 'D:\\qinghe\\xcjs2']
const CLOUD_FOLDER = /^(onedrive.*|icloud.*|dropbox|google ?drive)$/i

/** Read anew at every call: a copy whose marker vanished must not be touched any more. */
export function resolveDevDataRoot(): string {
  if (shell().isPackaged) throw new Error('打包正式版不支持开发数据目录')
  if (process.platform !== 'win32') throw new Error('隔离开发数据目前仅支持 Windows')
  const { PAYROLL_DEV_DATA_ROOT = '', LOCALAPPDATA = '' } = process.env
  const root = validateDevDataRoot(
    PAYROLL_DEV_DATA_ROOT,
    LOCALAPPDATA,
    win32.dirname(process.cwd()),
  )
  if (!existsSync(root)) throw new Error('开发数据目录尚未由本机准备，请先完成独立副本校验')
  const marker = win32.join(root, PREPARATION_MARKER)
  // Links are ruled out before the marker is read, so that it cannot be a file that really lies
  // elsewhere.
  assertNoLinkOrAliasInPath(root)
  assertNoLinkOrAliasInPath(marker)
  if (!isPreparationMarker(marker)) throw new Error('开发数据副本缺少有效的本机准备标记')
  return root
}

export function validateDevDataRoot(
  root: string,
  localAppData: string,
  sourceFolder: string,
): string {
  if (!hasPlainLocalForm(root))
    throw new Error('开发数据目录必须是明确的本地绝对路径，不允许网络路径、别名或上级跳转')
  // `isInside` also holds for equal paths, so the last condition is what refuses LOCALAPPDATA
  // itself as the root.
  if (!localAppData || !isInside(root, localAppData) || isInside(localAppData, root))
    throw new Error('开发数据目录必须放在当前用户 LOCALAPPDATA 的独立子目录')
  // Tested in both directions: a root within one of these folders is refused, and so is a root
  // that contains one.
  if (
    [...FORMAL_BUSINESS_ROOTS, sourceFolder].some(
      (other) => isInside(root, other) || isInside(other, root),
    )
  )
    throw new Error('开发数据目录不能与正式实例或源码目录重叠')
  const normalized = withoutTrailingSeparators(win32.normalize(root))
  if (normalized.split('\\').some((segment) => CLOUD_FOLDER.test(segment)))
    throw new Error('开发数据目录不能位于云同步目录')
  return normalized
}

export function assertInsideDevDataRoot(target: string) {
  assertPathBelongsTo(resolveDevDataRoot(), target)
  assertNoLinkOrAliasInPath(target)
}

/** Only looks at the text of the path, so it also serves for paths stored in a database. */
export function assertPathBelongsTo(root: string, target: string) {
  if (!hasPlainLocalForm(target) || !isInside(target, root))
    throw new Error('开发模式拒绝访问独立数据目录以外的业务文件')
}

/** A link, a second name or a short name would lead out of the folder that was checked. */
function assertNoLinkOrAliasInPath(target: string) {
  let current = path.resolve(target)
  // Climbs from the target to the drive, whose own root is not examined. Parts that do not exist
  // yet are skipped, so a file about to be created can be checked too.
  while (current !== path.dirname(current)) {
    const stats = lstatIfPresent(current)
    if (stats && isLinkOrAlias(current, stats))
      throw new Error('开发目录存在链接、硬链接或路径别名，已拒绝访问')
    current = path.dirname(current)
  }
}

/** One link anywhere below would lead out of the folder. */
export function scanDevTree(root: string) {
  for (const { parentPath, name } of readdirSync(root, { recursive: true, withFileTypes: true }))
    assertNoLinkOrAliasInPath(path.join(parentPath, name))
}

function isLinkOrAlias(target: string, stats: Stats): boolean {
  if (stats.isSymbolicLink() || (stats.isFile() && stats.nlink > 1)) return true
  // The real path differs when a short name or a junction was used anywhere on the way. Case is
  // ignored, as a different spelling of it names the same file on Windows.
  return realpathSync.native(target).toLowerCase() !== target.toLowerCase()
}

function lstatIfPresent(target: string): Stats | undefined {
  return lstatSync(target, { throwIfNoEntry: false })
}

function isPreparationMarker(file: string): boolean {
  try {
    const marker = JSON.parse(readFileSync(file, 'utf8'))
    // `?.` covers a file that holds just `null`; text that is no JSON, or an unreadable file, ends
    // in the catch and counts as no marker.
    return marker?.format === 'xcjs.isolated-development.v1' && marker.copyReady === true
  } catch {
    return false
  }
}

function hasPlainLocalForm(target: string): boolean {
  if (!/^[a-z]:[\\/]/i.test(target)) return false
  // Cuts off the drive, such as 'C:', whose colon is allowed; any later one, as in 'dev:stream',
  // is refused.
  const rest = target.slice(2)
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what must not pass
  if (/[<>|*?":\u0000-\u001f]/.test(rest)) return false
  // Refuses '.' and '..' along with names like 'dev.', whose last dot or space Windows drops, so
  // that two texts would mean one folder.
  return !rest.split(/[\\/]/).some((segment) => /[. ]$/.test(segment))
}

function isInside(target: string, root: string): boolean {
  const [inner, outer] = [comparable(target), comparable(root)]
  // The separator matters: without it 'payroll-dev2' would count as lying inside 'payroll-dev'.
  return inner === outer || inner.startsWith(`${outer}\\`)
}

function comparable(target: string): string {
  return withoutTrailingSeparators(win32.normalize(target)).toLowerCase()
}

function withoutTrailingSeparators(target: string): string {
  return target.replace(/[\\/]+$/, '')
}
