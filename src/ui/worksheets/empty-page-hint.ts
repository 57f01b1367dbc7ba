interface EmptyPage {
  /** Absent when the records could not be read. */
  total?: number
  search: string
  /** How to get the first record. */
  hint: string
}

/** Why no record can be shown, and what to do about it. */
export function emptyPageHint({ total, search, hint }: EmptyPage): string {
  if (total === undefined) return '没有读取到记录，请点击“刷新”重试'
  if (total > 0) return '这一页已没有记录，请回到上一页'
  const text = search.trim()
  return text ? `没有包含“${text}”的记录，请换个词或清空搜索` : hint
}
