import type { TestCore } from './core.ts'

/** The rows that a query selects, each as the list of its values. */
export async function selectRows(core: TestCore, sql: string, ...parameters: unknown[]) {
  return (await core.sql(sql, ...parameters)).map(Object.values)
}

/** The first value of each row. */
export async function selectColumn(core: TestCore, sql: string, ...parameters: unknown[]) {
  return (await selectRows(core, sql, ...parameters)).map(([value]) => value)
}
