interface Paging {
  total: number
  page: number
  pageSize: number
}

export function pageCount({ total, pageSize }: Omit<Paging, 'page'>): number {
  return Math.max(1, Math.ceil(total / pageSize))
}

export function pagingText(paging: Paging): string {
  const { total, page, pageSize } = paging
  const first = total === 0 ? 0 : (page - 1) * pageSize + 1
  const last = Math.min(page * pageSize, total)
  return `共 ${total} 行，${first}-${last}（${page}/${pageCount(paging)} 页）`
}

/** The table may have shrunk since the page was shown: then back to the last one that exists. */
export function previousPage(paging: Paging): number {
  return Math.min(paging.page - 1, pageCount(paging))
}
