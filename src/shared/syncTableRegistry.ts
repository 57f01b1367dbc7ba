/** `sync` rows travel between the two paired PCs, `local` rows stay, `derived` ones are worked out. */
export type SyncClass = 'sync' | 'local' | 'derived'

/**
 * The flags narrow the class and do not replace it: a `sync` table can still have columns or rows
 * that stay on this PC. Read them together with `syncClass`.
 */
export interface SyncTableClassification {
  table: string
  syncClass: SyncClass
  /** Belongs to a removed feature: keeps its rows, takes no part in the exchange. */
  deprecated?: boolean
  /** Its columns with paths of this PC stay at home. */
  hasFilePathColumns?: boolean
  /** Only the rows with a synced settings key travel. */
  keyWhitelistSplit?: boolean
  needsReview?: boolean
  /** For people who inspect the database. */
  note: string
}

/**
 * The bookkeeping of the exchange itself. These tables have no line in the list below, so a new
 * one must be added here, or `findUnclassifiedTables` will report it.
 */
const SYNC_INFRASTRUCTURE_TABLES = new Set([
  'sync_nodes',
  'sync_table_registry',
  'sync_change_log',
  'sync_peer_cursors',
  'sync_received_changes',
  'sync_conflicts',
  'sync_runtime_flags',
  'sync_local_state',
  'sync_record_revisions',
  'sync_baseline_progress',
  'sync_runs',
])

/**
 * One such object serves many worksheets, so the table name is missing until `classifySyncTable`
 * adds it.
 */
type WorksheetClassification = Omit<SyncTableClassification, 'table'>

/**
 * Applies to a worksheet that has neither a line in the static list nor an override.
 */
const WORKSHEET_DEFAULT: WorksheetClassification = {
  syncClass: 'sync',
  note: '工作表业务表，作为原始业务数据同步。',
}
/**
 * Keyed by the exact worksheet name. An override replaces the default as a whole and is not merged
 * with it, so each needs its own class and note.
 */
const WORKSHEET_SYNC_OVERRIDES: Readonly<Record<string, WorksheetClassification>> = {
  人员明细导出: {
    syncClass: 'sync',
    note: '已不再写入；旧数据继续同步，使两台电脑的表结构保持一致。',
  },
}

/**
 * The constants from here on must stand above the list, which reads them while the module loads.
 * The helper functions at the end may stand below it, because function declarations are hoisted.
 */
const withPaths = { hasFilePathColumns: true }
/**
 * Shared by two logs. The file log adds that its paths are mere history, and its line carries no
 * path flag.
 */
const OPERATION_NOTE = '操作历史，随所属操作批次一起同步。'
const TEMPORARY_PAYROLL_NOTE = '自聘人员工资的业务数据。'

/** Every table that is not a worksheet's has its line here, or the program refuses to start. */
export const STATIC_SYNC_CLASSIFICATIONS: readonly SyncTableClassification[] = [
  sync('app_settings', '业务设置与本机设置同在一表：只同步白名单内的业务设置。', {
    keyWhitelistSplit: true,
  }),
  sync('monthly_payroll_runs', '每月工资核算结果；文件路径和归档目录属于本机。', withPaths),
  sync(
    'monthly_payroll_backpay_push_ledger',
    '防止重复导入补发工资的永久台账，两台电脑都要完整保留。',
  ),
  sync('monthly_payroll_source_versions', '每月数据源的版本记录；文件路径属于本机。', withPaths),
  sync('monthly_payroll_identity_aliases', '人工确认过的身份对应关系。'),
  sync('workflow_runs', '工作流执行历史。'),
  sync('pivot_configs', '保存的透视表配置。'),
  sync('operation_batches', '操作历史，作为业务历史同步。'),
  sync('record_change_logs', OPERATION_NOTE),
  sync('file_operation_logs', `${OPERATION_NOTE}其中的文件路径只是历史记载。`),
  sync('history_salary_periods', '历史工资的月份。'),
  sync('history_salary_records', '历史工资的人员明细。'),
  sync('temporary_payroll_periods', TEMPORARY_PAYROLL_NOTE),
  sync('temporary_payroll_records', TEMPORARY_PAYROLL_NOTE),
  sync('temporary_payroll_declaration_rows', TEMPORARY_PAYROLL_NOTE),
  sync('temporary_payroll_reconciliations', TEMPORARY_PAYROLL_NOTE),
  sync('temporary_payroll_outputs', '报表快照，另一台电脑可据此重新出表。'),
  sync('payment_voucher', '支付凭证。'),
  sync('voucher_detail', '支付凭证的明细。'),
  sync('comparison', '比对结果由生成它的电脑写入，另一台只读取，不重新计算。'),
  sync('account_subject', '会计科目。'),
  sync('invoice', '发票及其分次报销记录；文件路径属于本机。', withPaths),
  sync('balance', '余额。'),
  sync('integration', '一体化系统数据。'),
  sync('bank_account', '银行账户。'),
  sync('school_ref', '学校对照。'),
  sync('reimbursement_batch', '报账批次；数据包、导入和推送记录的路径属于本机。', withPaths),
  sync('mobile_invoice_captures', '手机采集的发票；只连内网的电脑要靠同步取得。', withPaths),
  sync('reimbursement_source_item', '报账来源；来源编号在两台电脑上相同，唯一索引防止重复报账。'),
  sync('travel_application_edit', '差旅登记的主副本：原始登记、打印设置、修改和作废状态。'),

  removed('sync', 'funding_report', '已停用的经费年报。', withPaths),
  removed('sync', 'funding_report_data', '已停用的经费年报。'),
  ...['预算在职', '预算退休', '预算其他', '预算行政在职', '预算行政离退休'].map((table) =>
    removed('sync', table, '已停用的预算工作表。'),
  ),
  removed('sync', '退休养老金', '已停用的工作表。'),
  removed('sync', '工资年报', '已停用的工作表。'),

  local('import_batches', '本机的文件导入记录。'),
  local('import_batch_rows', '本机的文件导入记录。'),
  local('import_logs', '本机的文件导入记录。'),
  local('lookup_failures', '本机执行工作流时的查找失败。'),
  local('temporary_payroll_local_files', '本机文件的绝对路径，文件本身不随同步传送。', withPaths),
  local('integrated_direct_payment_entry', '用途确定之前只留在本机。'),
  local('integrated_direct_payment_notice', '用途确定之前只留在本机。'),
  local('ocr_result_cache', '识别结果缓存，可以重新生成。'),
  local('ocr_quota_log', '本机的识别次数。'),
  local('pending_files', '本机等待处理的文件。'),
  local('travel_application_cache', '差旅登记的传输缓存，可以重新生成。'),
  local('reimbursement_migrations', '本机数据库的升级记录。'),

  removed('local', 'exchange_packages', '已停用的交换包。'),
  ...['mail_accounts', 'mail_download_rules', 'mail_download_records', 'mail_download_logs'].map(
    (table) => removed('local', table, '已停用的邮件附件下载。'),
  ),
  removed('local', 'reimbursement_push_inbox', '已停用的推送收件箱。'),
  ...[
    'invoice_captures',
    'invoice_attachments',
    'sync_events',
    'mobile_accounts',
    'mobile_account_units',
    'desktop_clients',
    'users',
    'units',
    'unit_members',
  ].map((table) => removed('local', table, '已停用的旧版手机采集服务。')),
  removed('local', 'account_subjects', '已停用的旧版会计科目。'),

  { table: 'field_mappings', syncClass: 'derived', note: '由各电脑的工作表定义得出。' },
  {
    table: 'personnel_status_index',
    syncClass: 'derived',
    note: '每次启动时由三张工资表重新计算。',
  },
]

/**
 * Built once at load. Table names must be unique in the list: of two lines for one table, the map
 * would keep the later without a word.
 */
const classificationsByTable = new Map(
  STATIC_SYNC_CLASSIFICATIONS.map((entry) => [entry.table, entry]),
)

/** Nothing for a table that nobody has thought about yet. */
export function classifySyncTable(
  table: string,
  worksheetNames: ReadonlySet<string>,
): SyncTableClassification | undefined {
  // A static line goes before the worksheet rule. So 预算在职 stays marked as deprecated even if a
  // worksheet of that name is still defined.
  const entry = classificationsByTable.get(table)
  // Covers two outcomes: the static line if there is one, or undefined for a table that is no
  // worksheet either.
  if (entry || !worksheetNames.has(table)) return entry
  // Copies into a new object, so the shared default never receives a table name.
  return { ...(WORKSHEET_SYNC_OVERRIDES[table] ?? WORKSHEET_DEFAULT), table }
}

/** A database with one of these is newer than the program, or a developer has forgotten its line. */
export function findUnclassifiedTables(
  tables: readonly string[],
  worksheetNames: ReadonlySet<string>,
): string[] {
  // Exempt tables go first, because `classifySyncTable` knows nothing of most of them. An empty
  // result means that every table has its class; otherwise the names keep the order given.
  return tables.filter(
    (table) => !isSyncExemptTable(table) && !classifySyncTable(table, worksheetNames),
  )
}

/**
 * Exempt means only that no line is demanded; it says nothing about the class. SQLite reserves the
 * prefix sqlite_ for its own tables, such as sqlite_sequence. `reimbursement_migrations` is exempt
 * although it also has a `local` line, which `classifySyncTable` still returns.
 */
export function isSyncExemptTable(table: string): boolean {
  return (
    table.startsWith('sqlite_') ||
    SYNC_INFRASTRUCTURE_TABLES.has(table) ||
    table === 'reimbursement_migrations'
  )
}

/**
 * `deprecated` is left out on purpose of the type: only `removed` sets it.
 */
type Flags = Pick<SyncTableClassification, 'hasFilePathColumns' | 'keyWhitelistSplit'>

/**
 * Spreading undefined adds nothing, so without flags the entry has no flag keys at all.
 */
function sync(table: string, note: string, flags?: Flags): SyncTableClassification {
  return { table, syncClass: 'sync', note, ...flags }
}

/**
 * A `local` table may carry the path flag too, as `temporary_payroll_local_files` does.
 */
function local(table: string, note: string, flags?: Flags): SyncTableClassification {
  return { table, syncClass: 'local', note, ...flags }
}

/**
 * The class is a parameter because retired tables exist in both: `funding_report` is `sync`,
 * `exchange_packages` is `local`. Code that looks at `syncClass` alone cannot tell a retired table
 * from a live one; it must test `deprecated` as well.
 */
function removed(
  syncClass: SyncClass,
  table: string,
  note: string,
  flags?: Flags,
): SyncTableClassification {
  return { table, syncClass, deprecated: true, note, ...flags }
}
