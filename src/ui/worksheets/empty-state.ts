export interface EmptyReason {
  /** Absent when the records could not be read. */
  total?: number
  search: string
  /** How to get the first record. */
  hint: string
}

/** What to tell, and to advise, where no record can be shown. */
export function emptyState({ total, search, hint }: EmptyReason): { title: string; hint: string } {
  if (total === undefined) return { title: '没有读取到记录', hint: '请点击“刷新”重试' }
  if (total > 0) return { title: '这一页已没有记录', hint: '请回到上一页' }
  const text = search.trim()
  return {
    title: '暂无数据',
    hint: text ? `没有包含“${text}”的记录，请换个词或清空搜索` : hint,
  }
}
