/*
 * Decides whether a developer's run may start on its database copy. One check looks at the file
 * itself, the other questions an open connection: first that the control tables exist, because the
 * queries after it name them, then identity, receiving state, capture flag and settings, and last
 * every row for paths outside `root`. The first fault throws, and nothing is written.
 */
import { lstatSync } from 'node:fs'
import {
  assertDevIsolatedPath,
  assertPathBelongsTo,
  scanArgumentPaths,
} from '../development/index.ts'
import type { Connection } from './connection.ts'
import { quoteIdentifier } from './identifiers.ts'
import { tableNamesOf } from './structure.ts'

const CONTROL_TABLES = ['app_settings', 'sync_nodes', 'sync_local_state', 'sync_runtime_flags']

/** A developer's run never makes a database of its own. */
export function assertPreparedDatabaseFile(file: string) {
  assertDevIsolatedPath(file)
  // An absent file gives undefined instead of an error of its own, and a symbolic link is not
  // followed, so both end in the message below.
  if (!lstatSync(file, { throwIfNoEntry: false })?.isFile())
    throw new Error('开发副本缺少已准备的数据库文件，启动已停止')
}

/** Makes sure that the copy can neither sync nor log in anywhere, nor name files outside `root`. */
export function checkPreparedCopyDatabase(db: Connection, root: string) {
  const tables = tableNamesOf(db)
  if (!CONTROL_TABLES.every((table) => tables.includes(table)))
    throw new Error('开发副本缺少已准备的业务/同步控制表，启动已停止')
  if (db.get('SELECT 1 FROM sync_nodes LIMIT 1'))
    throw new Error('开发副本仍包含正式同步身份，启动已停止')
  if (db.get('SELECT 1 FROM sync_local_state LIMIT 1'))
    throw new Error('开发副本仍包含同步接收状态，启动已停止')
  if (!db.get(`SELECT 1 FROM sync_runtime_flags WHERE key = 'suppress_capture' AND value = '1'`))
    throw new Error('开发副本未禁用同步采集，启动已停止')
  if (hasOutsideSettings(db)) throw new Error('开发副本仍包含外部连接或同步配置，启动已停止')
  for (const table of tables) assertOnlyPathsBelow(root, db, table)
}

function hasOutsideSettings(db: Connection): boolean {
  return Boolean(
    db.get(`
      SELECT 1
      FROM app_settings
      WHERE key LIKE 'external-site-cred.%'
        OR key LIKE 'unified_sync_%'
        OR key LIKE 'mobile.sync.%'
      LIMIT 1`),
  )
}

function assertOnlyPathsBelow(root: string, db: Connection, table: string) {
  try {
    scanArgumentPaths(db.all(`SELECT * FROM ${quoteIdentifier(table)}`), (path) =>
      assertPathBelongsTo(root, path),
    )
  } catch (cause) {
    // The scan can also fail on values it cannot accept, so the message names the table and
    // `cause` keeps the actual reason.
    throw new Error(`开发副本存在未重映射的外部文件路径或无效路径快照，请在本机检查表：${table}`, {
      cause,
    })
  }
}
