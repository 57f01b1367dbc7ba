/** Fetches captures from the cloud, stores them and imports all that wait. */

import { isRecord } from '../../../shared/json.ts'
import { toTrimmedText, withoutBlanks } from '../../../shared/text.ts'
import type {
  CapturePullSummary,
  CaptureRecoverySummary,
  MobileInvoiceCapture,
} from '../../../shared/travel-mobile/captures.ts'
import { transact } from '../../app/database/index.ts'
import { writeLog } from '../../app/log/index.ts'
import { runWhenFree } from '../../app/requests/index.ts'
import { askCloud, listOf } from './cloud.ts'
import { captureCloudConfig, DEMO_TENANT_ID, type MobileSyncConfig } from './config.ts'
import { importPendingCaptures } from './import.ts'
import { listPendingCaptures, upsertMobileCapture } from './store.ts'
import { pushAccountSubjectsToCloud } from './subjects.ts'

/**
 * Also tells the last page when walking through several: a shorter one has nothing after it.
 */
const MOBILE_PULL_LIMIT = 200

/** One page of those that wait; any further ones come with the next pull. */
export async function pullMobileCaptures(): Promise<CapturePullSummary> {
  // Comes first, so that missing settings end the pull with their own message before anything is
  // sent or stored.
  const config = await captureCloudConfig()
  // The subjects only ride along, and go again with every pull.
  await pushAccountSubjectsToCloud().catch(() => {})
  let captures = await fetchCapturePage(config)
  // The demo tenant is asked only when the unit's own page is empty.
  if (!captures.length) captures = distinctById(await fromDemoTenant(config, fetchCapturePage))
  const { summary } = await storeAndImport(captures)
  // Counts this delivery only, not the mismatched captures already in the table.
  const mismatched = captures.filter(({ status }) => status === 'buyer_mismatch').length
  return { ...summary, mismatched }
}

/** Brings back what the cloud counts as imported and this installation has lost. */
export async function recoverMobileCaptures(): Promise<CaptureRecoverySummary> {
  const config = await captureCloudConfig()
  const own = await fetchImportedCaptures(config)
  const ofDemo = await fromDemoTenant(config, fetchImportedCaptures)
  // Own captures stand first, so they win where both tenants deliver the same id. Captures already
  // in a final state here keep it when stored again, so only lost or still waiting ones are
  // imported.
  const { summary, reused } = await storeAndImport(distinctById([...own, ...ofDemo]))
  return { ...summary, reusedExisting: reused }
}

async function storeAndImport(captures: MobileInvoiceCapture[]) {
  // One transaction for the whole delivery: if one capture can't be stored, none is.
  const store = () =>
    transact((db) => {
      for (const capture of captures) upsertMobileCapture(db, capture)
    })
  await runWhenFree('接收扫码发票', store)
  // Works through all that wait in the table, also from earlier pulls, so `imported` can be
  // greater than `pulled`.
  const { imported, reused, ackWarnings, failed } = await importPendingCaptures()
  // The page shows only their number.
  for (const { captureId, error } of failed)
    writeLog('warn', 'mobile-sync', `扫码发票 ${captureId} 没有入库：${error}`)
  const counts = { pulled: captures.length, imported, ackWarnings, failed: failed.length }
  return { summary: { ...counts, failures: failed, items: await listPendingCaptures() }, reused }
}

/** Of the demo tenant's captures, those whose buyer is this unit. */
async function fromDemoTenant(
  config: MobileSyncConfig,
  fetchCaptures: (config: MobileSyncConfig) => Promise<MobileInvoiceCapture[]>,
) {
  if (!config.usesDemoTenantFallback) return []
  // Same server and token; only the tenant differs for this request.
  const captures = await fetchCaptures({ ...config, tenantId: DEMO_TENANT_ID })
  return captures.filter((capture) => buyerMatchesTenant(capture, config))
}

async function fetchImportedCaptures(config: MobileSyncConfig) {
  const captures: MobileInvoiceCapture[] = []
  let previousFirstId: string | undefined
  while (true) {
    // The number collected so far is the next offset. With 450 captures the offsets are 0, 200 and
    // 400, and the third page, with 50, ends the loop.
    const page = await fetchCapturePage(config, 'imported', captures.length)
    const firstId = toTrimmedText(page[0]?.id)
    // A service that ignores the offset would be walked for ever.
    if (firstId === previousFirstId) return captures
    previousFirstId = firstId
    captures.push(...page)
    if (page.length < MOBILE_PULL_LIMIT) return captures
  }
}

async function fetchCapturePage(
  config: MobileSyncConfig,
  status = 'pending,buyer_mismatch',
  offset = 0,
): Promise<MobileInvoiceCapture[]> {
  const { items } = await askCloud(config, {
    path: ['invoice-captures', 'pull'],
    query: { status, limit: `${MOBILE_PULL_LIMIT}`, ...(offset > 0 && { offset: `${offset}` }) },
    label: '手机同步失败',
  })
  // Entries that aren't objects are dropped, as the code that follows reads fields from each.
  return listOf(items).filter(isRecord)
}

function buyerMatchesTenant(capture: MobileInvoiceCapture, config: MobileSyncConfig): boolean {
  const buyer = withoutBlanks(capture.buyer_name)
  // Two empty names would be equal, so a capture without a buyer is ruled out first.
  return buyer !== '' && buyer === withoutBlanks(config.tenantName)
}

function distinctById(captures: MobileInvoiceCapture[]): MobileInvoiceCapture[] {
  // Groups keep the order in which their ids first appear, and the first capture of each is taken.
  // Those without an id share the group '' and are dropped with it.
  const byId = Map.groupBy(captures, ({ id }) => toTrimmedText(id))
  byId.delete('')
  return [...byId.values()].map(([first]) => first)
}
