/*
 * Stores pivot configurations, with name and primary worksheet in columns of their own and the
 * rest as one JSON text. The list can thus be built without parsing any body. The functions work
 * on the connection they are given and leave transactions to the caller.
 */
import type { PivotConfig, PivotConfigSummary } from '../../shared/reports/pivot.ts'
import { type Connection, insertRow } from '../app/database/index.ts'
import { loadWorksheetDefinitions } from '../worksheets/definitions/index.ts'

type StoredHead = Omit<PivotConfigSummary, 'primaryWorksheetName'>

const HEAD_COLUMNS = `id, name, primary_worksheet_id AS primaryWorksheetId,
  created_at AS createdAt, updated_at AS updatedAt`

/**
 * Only these keys reach the JSON text: a new property of the configuration is lost on saving until
 * it is added here.
 */
const BODY_KEYS = [
  'joins',
  'rows',
  'columns',
  'values',
  'filters',
  'showRowSubtotal',
  'showRowGrandTotal',
  'showColumnGrandTotal',
] as const

export function listPivotConfigs(db: Connection): PivotConfigSummary[] {
  const names = new Map(
    loadWorksheetDefinitions().map(({ worksheetId, name }) => [worksheetId, name]),
  )
  // A configuration whose worksheet has no definition stays in the list, with an empty worksheet
  // name.
  return db
    .all<StoredHead>(`SELECT ${HEAD_COLUMNS} FROM pivot_configs ORDER BY id DESC`)
    .map((head) => ({ ...head, primaryWorksheetName: names.get(head.primaryWorksheetId) ?? '' }))
}

export function readPivotConfig(db: Connection, id: number): PivotConfig | undefined {
  const stored = db.get<StoredHead & { body: string }>(
    `SELECT ${HEAD_COLUMNS}, config_json AS body FROM pivot_configs WHERE id = ?`,
    [id],
  )
  if (!stored) return
  const { body, ...head } = stored
  return { ...head, ...JSON.parse(body) }
}

export function savePivotConfig(db: Connection, config: PivotConfig): PivotConfig {
  const row = {
    name: config.name,
    primary_worksheet_id: config.primaryWorksheetId,
    config_json: JSON.stringify(Object.fromEntries(BODY_KEYS.map((key) => [key, config[key]]))),
  }
  // The values are bound by position, so the keys of row must keep the order of the SET list.
  if (config.id)
    db.run(
      `
      UPDATE pivot_configs
      SET name = ?, primary_worksheet_id = ?, config_json = ?, updated_at = CURRENT_TIMESTAMP
      WHERE id = ?`,
      [...Object.values(row), config.id],
    )
  // A missing id or 0 means a new row. An id that matches no row updates nothing, and the reading
  // then ends in the error below.
  const saved = readPivotConfig(db, config.id || insertRow(db, 'pivot_configs', row))
  if (!saved) throw new Error('保存后读取失败')
  return saved
}

export function removePivotConfig(db: Connection, id: number) {
  db.run('DELETE FROM pivot_configs WHERE id = ?', [id])
}
