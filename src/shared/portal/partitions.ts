/** A partition is a browser session of its own. Only a `persist:` one outlives the program. */

/** The portal's account for daily business. */
export const BUSINESS_KEY_SUFFIX = '0101'

export function unitKeyOf(unitImportCode: string): string {
  return unitImportCode.replace(/\D/g, '').slice(0, 6)
}

/** The business tab and the core's own requests share it, so that one login serves both. */
export function portalPartitionForUnitCode(unitImportCode: string, prefix: string): string {
  return `persist:${prefix}-${unitKeyOf(unitImportCode) || 'unit'}-${BUSINESS_KEY_SUFFIX}`
}

export function budgetKeyPartition(unitKey: string, tabId: string): string {
  return `budget-key-${unitKey || 'unit'}-${tabId}`
}

/** As against the partitions of the outside sites. */
export function isPortalPartition(partition: string, prefix: string): boolean {
  return partition.startsWith(`persist:${prefix}-`) || partition.startsWith('budget-key-')
}
