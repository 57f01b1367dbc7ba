export function isOnPortalHost(address: string, portalOrigin: string): boolean {
  if (!URL.canParse(address) || !URL.canParse(portalOrigin)) return false
  const { protocol, host } = new URL(address)
  return (protocol === 'http:' || protocol === 'https:') && host === new URL(portalOrigin).host
}

/** The built-in addresses never resolve: they only stand in until the real ones are set. */
export function isPlaceholderAddress(address: string): boolean {
  return URL.canParse(address) && new URL(address).hostname.endsWith('.qinghe.invalid')
}

/** The interfaces that add what they are sent to what they hold: twice sent is twice paid or booked. */
export const ADDING_PATHS = {
  payments: '/pay-voucher-server/grp/fes/pay/raw/savePayRawData',
  voucher: '/gld-account-server/importAccount/gl_import_file_json',
  generatedVouchers: '/gld-account-server/generate/insertVoucherDTOList',
  backpay: '/sal-salary-pro-server/AddSalExcelController/imp_jsbfExcel',
}

/**
 * Stands before an adding path, and the shell takes it off. A browser that loses the shell lets go
 * of the request it was holding: with this, its copy reaches no interface.
 */
export const SEND_ONCE_PREFIX = '/qinghe-send-once'

export function pathToSend(path: string): string {
  const addsUp = Object.values(ADDING_PATHS).some((adding) => path.startsWith(adding))
  return addsUp ? SEND_ONCE_PREFIX + path : path
}
