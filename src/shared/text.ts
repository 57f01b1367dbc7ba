export function toTrimmedText(value: unknown): string {
  return String(value ?? '').trim()
}

export function withoutBlanks(value: unknown): string {
  return String(value ?? '').replace(/\s+/g, '')
}

/** Whether the text labels a row that adds up the others. */
export function isTotalLabel(text: unknown): boolean {
  return /^[合总小共]计/.test(withoutBlanks(text))
}

/** Brings headers that differ only in blanks, brackets or letter case to one form. */
export function normalizeHeaderText(text: string): string {
  return withoutBlanks(text).replaceAll('(', '（').replaceAll(')', '）').toLowerCase()
}

/** Firms are written with either width: 云帆文具（长沙） is 云帆文具(长沙). */
export function withAsciiBrackets(name: string): string {
  return name.replaceAll('（', '(').replaceAll('）', ')')
}

/** What to tell of something that was thrown. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}

/** Several texts as a list; a single one stands without a number. */
export function numberedLines(texts: readonly string[]): string {
  return texts.length > 1 ? texts.map((text, at) => `${at + 1}. ${text}`).join('\n') : texts.join()
}

/** Names three people at the most, and says how many they are. */
export function listNames(names: readonly string[]): string {
  return names.slice(0, 3).join('、') + (names.length > 3 ? ` 等 ${names.length} 人` : '')
}

/** Puts an underscore for each sign that Windows allows in no file name. */
export function withoutReservedSigns(name: string): string {
  return name.replace(/[\\/:*?"<>|]/g, '_')
}

/** Trimmed, with every run of blanks made one. */
export function withSingleBlanks(value: unknown): string {
  return toTrimmedText(value).replace(/\s+/g, ' ')
}

/** Codes are compared by their letters and digits alone. */
export function codeForm(code: unknown): string {
  return toTrimmedText(code)
    .replace(/[^0-9a-z]/gi, '')
    .toUpperCase()
}

/** The last part of a path, written in either system's way. */
export function fileNameOf(path: string): string {
  return path.replace(/^.*[\\/]/, '')
}

export function isTextLike(value: unknown, pattern: RegExp): boolean {
  return typeof value === 'string' && pattern.test(value)
}
