import path from 'node:path'
import type { AppInstance } from '../../../shared/app/instance.ts'

const SECOND_INSTANCE_FOLDERS = ['xinchoujisuan2', 'xinchoujisuan\\实例2', 'xcjs2', 'xcxt2']
/** The 2 stands alone or before a year: in 工资系统2026 and 工资系统2.1 it belongs to the version. */
const SECOND_INSTANCE_NAME = /工资(报账)?系统2(?=20\d\d|(?!\.?\d))/

/** Only where the program lies and what it is called decide; no setting can mix two units' data. */
export function detectInstanceId(executablePath: string, programName: string): AppInstance['id'] {
  const location = executablePath.toLowerCase().replaceAll('/', '\\')
  const isSecond =
    SECOND_INSTANCE_FOLDERS.some((folder) => location.includes(`\\${folder}\\`)) ||
    SECOND_INSTANCE_NAME.test(location) ||
    SECOND_INSTANCE_NAME.test(programName)
  return isSecond ? 'copy2' : 'main'
}

export function buildInstancePaths(
  id: AppInstance['id'],
  businessDrive = 'D:\\',
  { join }: Pick<typeof path.win32, 'join'> = path.win32,
): AppInstance {
  const suffix = id === 'copy2' ? '2' : ''
  const businessRoot = join(businessDrive, 'qinghe', `xcjs${suffix}`)
  const dataRoot = join(businessRoot, 'xcjsdata')
  const businessImportRoot = join(businessRoot, `数据导入${suffix}`)
  return {
    id,
    displayName: `青禾工资报账系统${suffix}`,
    isSecondary: id === 'copy2',
    businessRoot,
    dataRoot,
    installRoot: join(businessRoot, `xinchoujisuan${suffix}`),
    businessImportRoot,
    importFolder: businessImportRoot,
    salaryOutputRoot: join(businessRoot, `工资数据${suffix}`),
    dataOutputRoot: join(businessRoot, `数据输出${suffix}`),
    legacySalaryOutputRoot: join(dataRoot, '工资数据'),
    tempRoot: join(dataRoot, 'temp'),
    userDataRoot: join(dataRoot, 'userData'),
    portalPartitionPrefix: `integrated-portal${suffix}`,
    shortcutSuffix: suffix,
  }
}

/**
 * True for the root itself and everything below it, wherever ".." in the path may lead. Letter case
 * counts only where the system tells names apart by it.
 */
export function isPathInside(
  target: string,
  root: string,
  { resolve, relative, isAbsolute, sep }: typeof path.win32 = path,
): boolean {
  if (!target || !root) return false
  const way = relative(resolve(root), resolve(target))
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}

/** The bare name of a file, fit for every system, whatever path or characters were given with it. */
export function safeFileName(name: string): string {
  const bareName = path.win32
    .basename(name)
    // biome-ignore lint/suspicious/noControlCharactersInRegex: no system takes them in a name
    .replace(/[<>:"|?*\u0000-\u001f]/g, '_')
    .replace(/[. ]+$/, '')
    .trim()
  if (!bareName) return '未命名文件'
  return /^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i.test(bareName) ? `_${bareName}` : bareName
}
