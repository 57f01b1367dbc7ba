/*
 * Stores why workflow runs failed or warned, and pages through those records. The ids from
 * listFailureIds, taken before a run, tell replaceFailures which rows are outdated; rows that the
 * run wrote itself are kept. Only when the run has left none are its warnings and messages turned
 * into rows.
 */
import { pageOf } from '../../../shared/paging.ts'
import type {
  LookupFailure,
  LookupFailurePage,
  LookupFailureQuery,
  WorkflowResult,
} from '../../../shared/worksheets/workflows.ts'
import { type Connection, insertRow } from '../../app/database/index.ts'

export function listFailureIds(db: Connection, workflowName: string): number[] {
  return db
    .all<{ id: number }>('SELECT id FROM lookup_failures WHERE workflow = ?', [workflowName])
    .map(({ id }) => id)
}

/** A finished run leaves its own failures in place of those of the run before. */
export function replaceFailures(
  db: Connection,
  workflowName: string,
  outdatedIds: readonly number[],
  result: WorkflowResult,
) {
  // The ids travel as one JSON parameter, so their number does not meet SQLite's limit on bound
  // values. An empty list deletes nothing.
  db.run('DELETE FROM lookup_failures WHERE id IN (SELECT value FROM json_each(?))', [
    JSON.stringify(outdatedIds),
  ])
  // Has to follow the delete: rows of the run before would otherwise pass for the run's own, and
  // nothing would be recorded.
  recordWorkflowLookupFailures(db, workflowName, result)
}

function recordWorkflowLookupFailures(
  db: Connection,
  workflowName: string,
  result: WorkflowResult,
) {
  // The workflow may have recorded its failures itself, in more detail.
  if (listFailureIds(db, workflowName).length) return
  for (const reason of failureReasons(workflowName, result))
    insertRow(db, 'lookup_failures', {
      workflow: workflowName,
      worksheet: '工作流',
      id_card: '',
      name: '',
      lookup_table: '',
      lookup_key: '',
      lookup_value: '',
      reason,
    })
}

export function listLookupFailures(db: Connection, query: LookupFailureQuery): LookupFailurePage {
  const { workflow, worksheet, search } = query
  const { limit, offset } = pageOf(query, { usualLimit: 50, highestLimit: 500 })
  // The condition that is always true keeps the WHERE clause valid when no filter is given.
  const conditions: [sql: string, parameters: string[]][] = [['1 = 1', []]]
  if (workflow) conditions.push(['workflow = ?', [workflow]])
  if (worksheet) conditions.push(['worksheet = ?', [worksheet]])
  if (search)
    conditions.push([
      '(id_card LIKE ? OR name LIKE ? OR lookup_value LIKE ? OR reason LIKE ?)',
      Array(4).fill(`%${search}%`),
    ])
  // Texts and values are both taken in the order of conditions, which keeps each placeholder with
  // its value. User input reaches the SQL only through parameters.
  const where = conditions.map(([sql]) => sql).join(' AND ')
  const parameters = conditions.flatMap(([, values]) => values)

  // Counts all matches regardless of the page, with the same filter as the rows below.
  const count = db.get<{ total: number }>(
    `SELECT COUNT(*) AS total FROM lookup_failures WHERE ${where}`,
    parameters,
  )
  // Failures of one run can share a created_at; the id settles their order, so a row does not
  // wander between pages.
  const rows = db.all<LookupFailure>(
    `
    SELECT id,
      IFNULL(workflow, '') AS workflow,
      IFNULL(worksheet, '') AS worksheet,
      IFNULL(id_card, '') AS idCard,
      IFNULL(name, '') AS name,
      IFNULL(lookup_table, '') AS lookupTable,
      IFNULL(lookup_key, '') AS lookupKey,
      IFNULL(lookup_value, '') AS lookupValue,
      IFNULL(reason, '') AS reason,
      IFNULL(created_at, '') AS createdAt
    FROM lookup_failures
    WHERE ${where}
    ORDER BY created_at DESC, id DESC
    LIMIT ? OFFSET ?`,
    [...parameters, limit, offset],
  )
  return { total: count?.total ?? 0, rows }
}

function failureReasons(workflowName: string, { ok, warnings, messages }: WorkflowResult) {
  // Messages count as reasons only after a failure. With warnings ['a'] and messages ['b', ' '], a
  // failed run gives 'a' and 'b', a successful one just 'a'.
  const reasons = [...warnings, ...(ok ? [] : messages)].filter((text) => text.trim())
  // A failed run leaves at least one reason, so it cannot vanish from the list; a successful run
  // without warnings leaves none.
  return reasons.length || ok ? reasons : [`${workflowName} 执行失败，未返回明细原因`]
}
