/*
 * Copies audited salary months from the portal into the local history. Both entry points first
 * open a context, which settles the unit, the agency, the offered months and the salary types, and
 * then hand a list of months to the same loop. A month is read completely, over all salary types,
 * before its transaction begins, so a failed read cannot leave half a month behind. The result
 * gathers counts and warnings as the loop goes.
 */
import type { SalaryExportType } from '../../../shared/app/settings.ts'
import {
  countUnnamedRecords,
  type HistoryFieldConfig,
  type HistorySalaryRecordInput,
  type HistorySyncResult,
} from '../../../shared/payroll/history/history.ts'
import {
  matchPortalAgencyToUnit,
  type PortalAgency,
} from '../../../shared/payroll/history/portal-history.ts'
import { normalizeIntegratedSalaryRow } from '../../../shared/payroll/history/portal-history-rows.ts'
import {
  formatPeriodZh,
  type Period,
  readExactPeriod,
  samePeriod,
} from '../../../shared/periods.ts'
import { portalPartitionForUnitCode } from '../../../shared/portal/partitions.ts'
import { getDatabase, transact } from '../../app/database/index.ts'
import { refuseInDevIsolation } from '../../app/development/index.ts'
import { appInstance } from '../../app/instance/index.ts'
import { readUnitSettings } from '../../app/settings/index.ts'
import {
  currentHistoryUnitKey,
  listHistorySalaryPeriodsForUnit,
  savePeriod,
} from '../history/index.ts'
import type { PortalSession } from './portal-api.ts'
import {
  fetchPortalAgencies,
  listPortalAuditedSalaryMonths,
  listPortalSalaryTypes,
  loadPortalSalaryItemColumns,
  loadPortalSalaryRowsPaged,
  warmUpPortalHistorySession,
} from './portal-readers.ts'

interface HistorySalaryPortalContext {
  unitKey: string
  /** The months that the portal offers, oldest first. */
  available: Period[]
  /**
   * The months stored before the run; not updated while it goes on.
   */
  existing: Period[]
  session: PortalSession
  agency: PortalAgency
  saltypes: SalaryExportType[]
}

const REQUEST_TIMEOUT_MS = 45_000
/**
 * Shorter because a failed warm-up is passed over: two silent pages cost about 20 seconds, not 90.
 */
const WARM_UP_TIMEOUT_MS = 10_000

/** Reads every month that the portal offers and the archive lacks. */
export async function listMissingPortalHistoryPeriods(): Promise<HistorySyncResult> {
  const context = await openHistorySalaryPortalContext()
  const missing = context.available.filter((period) => !includesPeriod(context.existing, period))
  return syncHistorySalaryPeriods(context, missing)
}

export async function resyncHistorySalaryPeriod(asked?: Period): Promise<HistorySyncResult> {
  // Checked before the context is opened, so an invalid month costs no request.
  const period = readExactPeriod(asked?.year, asked?.month)
  if (!period) throw new Error('请选择有效的历史工资月份')
  const context = await openHistorySalaryPortalContext()
  if (!includesPeriod(context.available, period))
    throw new Error(
      `${formatPeriodZh(period)} 不在一体化可同步的审核工资月份中，请先在一体化历史查询页确认`,
    )
  return syncHistorySalaryPeriods(context, [period])
}

async function openHistorySalaryPortalContext(): Promise<HistorySalaryPortalContext> {
  // Stands first, so a refusal comes before the database is opened or the portal is asked.
  refuseInDevIsolation('历史工资门户同步')
  const db = await getDatabase()
  const unit = readUnitSettings(db)
  const unitKey = currentHistoryUnitKey(db)
  const existing = listHistorySalaryPeriodsForUnit(db)
  const partition = portalPartitionForUnitCode(
    unit.unitImportCode,
    appInstance().portalPartitionPrefix,
  )
  // The same partition serves the warm-up and the later requests, so cookies set by the one go
  // with the others.
  const session = { partition, timeoutMs: REQUEST_TIMEOUT_MS }

  await warmUpPortalHistorySession({ partition, timeoutMs: WARM_UP_TIMEOUT_MS })
  // The agency has to be settled first: the months, rows and columns are all asked for by its id.
  const agency = matchPortalAgencyToUnit(await fetchPortalAgencies(session), unit.unitFullName)
  const available = await listPortalAuditedSalaryMonths(session, agency)
  const saltypes = await listPortalSalaryTypes(session, unit.salaryExportSaltypes)
  return { unitKey, available, existing, session, agency, saltypes }
}

/** A failure ends the run; the months stored before it stay. */
async function syncHistorySalaryPeriods(
  context: HistorySalaryPortalContext,
  periods: readonly Period[],
): Promise<HistorySyncResult> {
  const { unitKey, available, existing, saltypes } = context
  // Holds every type that was asked for, also those without rows in the month, so that
  // `savePeriod` learns of types that `records` does not show.
  const replaceSalaryTypeIds = saltypes.map(({ saltype_id }) => saltype_id)
  const result: HistorySyncResult = {
    availablePeriods: available.length,
    existingPeriods: existing.length,
    syncedPeriods: [],
    syncedRows: 0,
    invalidRows: 0,
    warnings: [],
  }
  for (const period of periods) {
    const { records, configs } = await readPortalMonth(context, period)
    // Stands before the check for records, or an empty month would go by without a word.
    result.warnings.push(...warningsAbout(period, records, configs))
    // An empty answer never reaches `savePeriod`, so what is stored for the month stays.
    if (!records.length) continue
    // One transaction for each month, opened only once the portal has answered, so no slow request
    // holds it open.
    await transact((db) =>
      savePeriod(db, unitKey, period, records, configs, 'integrated', false, {
        replaceSalaryTypeIds,
      }),
    )
    // Counted only after the transaction has succeeded.
    result.syncedPeriods.push(period)
    result.syncedRows += records.length
    result.invalidRows += countUnnamedRecords(records)
  }
  return result
}

async function readPortalMonth(
  { session, agency, saltypes }: HistorySalaryPortalContext,
  period: Period,
) {
  const records: HistorySalaryRecordInput[] = []
  const configs: HistoryFieldConfig[] = []
  for (const salaryType of saltypes) {
    const rows = await loadPortalSalaryRowsPaged(session, agency, salaryType, period)
    // Saves the request for columns, and keeps a type without rows out of `configs`, where it
    // could cause a warning about missing columns.
    if (!rows.length) continue
    // Columns are asked for by year, since they belong to the year of the month being read.
    const columns = await loadPortalSalaryItemColumns(session, agency, salaryType, period.year)
    configs.push({
      salaryTypeId: salaryType.saltype_id,
      salaryCategory: salaryType.saltype_name,
      columns,
    })
    records.push(
      ...rows.map((row) =>
        normalizeIntegratedSalaryRow({ period, salaryType, agency, columns, row }),
      ),
    )
  }
  return { records, configs }
}

function warningsAbout(
  period: Period,
  records: readonly HistorySalaryRecordInput[],
  configs: readonly HistoryFieldConfig[],
): string[] {
  const month = formatPeriodZh(period)
  // The only warning for an empty month; the checks below are about rows that were read.
  if (!records.length) return [`${month} 未读取到任何工资明细，未覆盖本地数据`]
  const warnings = configs
    .filter(({ columns }) => !columns.length)
    .map(
      ({ salaryCategory }) =>
        `${month} ${salaryCategory} 未读取到字段配置；原始字段已完整保存，整理字段暂为空`,
    )
  // These rows are reported, not dropped: with one incomplete row among three, `syncedRows` is 3
  // and `invalidRows` is 1.
  const unnamed = countUnnamedRecords(records)
  if (unnamed)
    warnings.push(
      `${month} 有 ${unnamed} 条原始记录缺少姓名或证件号码，已保留并标记为人员信息不完整`,
    )
  return warnings
}

/**
 * Periods are objects, so `includes` would compare identity and miss an equal month.
 */
function includesPeriod(periods: readonly Period[], wanted: Period): boolean {
  return periods.some((period) => samePeriod(period, wanted))
}
