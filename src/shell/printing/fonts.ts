import { type ChineseFont, normalizePrintFontName } from '../../shared/print/fonts.ts'
import { runTool } from '../linux/tools.ts'
import { runPowerShell } from '../windows/powershell.ts'

/** A font that has these can print the reports. */
const requiredCharacters = '工资金额报销凭证五险一金'

export async function querySystemChineseFonts(platform = process.platform): Promise<ChineseFont[]> {
  if (platform !== 'win32' && platform !== 'linux')
    throw new Error('当前系统暂不支持读取本机中文字体列表')
  const query = platform === 'win32' ? queryWindows() : queryLinux()
  const listed = await query.catch((cause) => {
    throw new Error(
      cause.cause instanceof SyntaxError
        ? '系统字体列表格式无效，未使用预设字体列表代替'
        : '读取本机中文字体失败，请检查系统字体服务后点击“刷新字体”重试',
      { cause },
    )
  })
  return cleanFontList(listed)
}

/** Each usable family once, in the order of a Chinese dictionary. */
export function cleanFontList(listed: unknown): ChineseFont[] {
  if (!Array.isArray(listed)) throw new Error('系统字体列表格式无效')
  const fonts = new Map<string, ChineseFont>()
  for (const entry of listed) {
    const names = [entry?.family, entry?.displayName]
    if (!names.every((name) => typeof name === 'string')) throw new Error('系统字体列表格式无效')
    const [family, displayName] = names.map(usableName)
    if (!family || !displayName) continue
    if (!fonts.has(family.toLowerCase())) fonts.set(family.toLowerCase(), { family, displayName })
  }
  return [...fonts.values()].sort((a, b) => a.displayName.localeCompare(b.displayName, 'zh-CN'))
}

/** Empty where nothing could be printed by it: a damaged font may be called anything. */
function usableName(name: string) {
  try {
    return normalizePrintFontName(name)
  } catch {
    return ''
  }
}

/** Each line has the names of one font, with commas between them. */
export function parseFontLines(output: string): ChineseFont[] {
  return output.split('\n').flatMap((line) => {
    const names = line.split(',').flatMap((name) => name.trim() || [])
    const displayName = names.find((name) => /[\u3400-\u9fff]/.test(name)) ?? names[0]
    return names.length ? { family: names[0], displayName } : []
  })
}

async function queryLinux(): Promise<unknown> {
  return parseFontLines(await runTool('fc-list', [':lang=zh', '--format', '%{family}\n']))
}

async function queryWindows(): Promise<unknown> {
  const answer = await runPowerShell<{ fonts?: unknown } | null>('chinese-fonts', {
    requiredCharacters,
  })
  return answer?.fonts
}
