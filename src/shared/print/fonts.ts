export interface ChineseFont {
  /** The name used in style sheets and profiles. */
  family: string
  displayName: string
}

export const PRINT_FONT_SAMPLE = '工资发放汇总 123,456.78'

/** The empty name stands for the template's own fonts. */
export function normalizePrintFontName(value: unknown): string {
  if (value === undefined || value === null) return ''
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
  if (typeof value !== 'string' || value.length > 256 || /[\u0000-\u001f\u007f]/.test(value))
    throw new Error('打印字体名称无效')
  return value.trim()
}

/** The value of `font-family`; no name can end the string, the rule or the style element. */
export function printFontFamilyCss(name: unknown, fallback = ''): string {
  const family = normalizePrintFontName(name)
  if (!family) return fallback
  const escaped = family.replace(/["'\\<>]/g, (sign) => `\\${sign.charCodeAt(0).toString(16)} `)
  return fallback ? `"${escaped}", ${fallback}` : `"${escaped}"`
}

export function isFontListed(fonts: readonly ChineseFont[], name: string): boolean {
  return fonts.some(({ family }) => family.toLowerCase() === name.toLowerCase())
}

export function assertFontListed(fonts: readonly ChineseFont[], name: string) {
  if (!isFontListed(fonts, name))
    throw new Error(`本机未安装或不支持常用中文的字体：${name}。请重新选择字体后打印`)
}

/** Keeps the last list for `keptMs`; callers share a query that is under way. */
export function cacheFontList(
  query: (refresh: boolean) => Promise<ChineseFont[]>,
  keptMs = Infinity,
) {
  let last: { fonts: ChineseFont[]; readAt: number } | undefined
  let running: Promise<ChineseFont[]> | undefined

  async function read(refresh: boolean) {
    const fonts = await query(refresh)
    last = { fonts, readAt: performance.now() }
    return fonts
  }

  return async (refresh = false): Promise<ChineseFont[]> => {
    if (!running && !refresh && last && performance.now() - last.readAt < keptMs)
      return structuredClone(last.fonts)
    running ??= read(refresh).finally(() => {
      running = undefined
    })
    return structuredClone(await running)
  }
}
