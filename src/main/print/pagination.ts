import { isRecord } from '../../shared/json.ts'
import * as pageScript from './page-script.ts'

export interface Pagination {
  /** The document as its pages; it needs no script to be shown. */
  html: string
  pageCount: number
  /** How many of them each sheet has. */
  sheetPages: number[]
}

const declarations = Object.entries(pageScript).map(([name, value]) =>
  typeof value === 'function' ? `${value}` : `const ${name} = ${JSON.stringify(value)};`,
)

/** An expression whose value is the promise of a `Pagination`. */
const PRINT_PAGINATION_SCRIPT = `(() => {
${declarations.join('\n')}
return paginateDocument()
})()`

/** `execute` runs a script in the page that holds the document, and answers its value. */
export async function runPrintPagination(
  execute: (script: string) => Promise<unknown>,
): Promise<Pagination> {
  // A failure comes back as a value, so that its sentence arrives as it was written.
  const answer = await execute(
    `${PRINT_PAGINATION_SCRIPT}.then((value) => ({ value }), (error) => ({ error: error.message }))`,
  )
  const { value, error } = isRecord(answer) ? answer : { value: undefined, error: undefined }
  if (typeof error === 'string') throw new Error(error)
  if (!isPagination(value)) throw new Error('打印分页结果无效')
  return value
}

function isPagination(value: unknown): value is Pagination {
  if (!isRecord(value) || typeof value.html !== 'string') return false
  return Number.isInteger(value.pageCount) && Number(value.pageCount) >= 1
}
