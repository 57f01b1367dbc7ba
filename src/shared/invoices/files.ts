import type { ArchiveNameParts } from './intake.ts'

export const IMAGE_INVOICE_EXTENSIONS = ['.jpg', '.jpeg', '.png', '.bmp', '.webp', '.tif', '.tiff']
export const INVOICE_FILE_EXTENSIONS = [...IMAGE_INVOICE_EXTENSIONS, '.pdf', '.ofd']

/** A viewer that knows `view` fits the page to its width, so that number and total are in sight. */
const PDF_VIEWER_SETTINGS = '#pagemode=none&navpanes=0&zoom=100&view=FitH'

/** A page can show it as a picture. */
export function isPictureFile(filePath: string): boolean {
  return [...IMAGE_INVOICE_EXTENSIONS, '.gif'].some((it) => filePath.toLowerCase().endsWith(it))
}

/** The address under which a page can show a file of the business folders. */
export function safeFileUrl(filePath: string): string {
  const viewerSettings = /\.pdf$/i.test(filePath) ? PDF_VIEWER_SETTINGS : ''
  return `safe-file://local/file?p=${encodeURIComponent(filePath)}${viewerSettings}`
}

/** As 2025-03-05_25332000000000000001_文汇文具店.pdf; nothing when none of the three is known. */
export function buildArchiveFileName(parts: ArchiveNameParts, extension: string) {
  const name = [
    cleanNamePart(parts.invoiceDate, 10),
    cleanNamePart(parts.invoiceNo, 24),
    cleanNamePart(parts.sellerName, 20),
  ]
    .filter(Boolean)
    .join('_')
  return name ? name + extension : undefined
}

function cleanNamePart(part: unknown, limit: number): string {
  return String(part ?? '')
    .replace(/[\\/:*?"<>|]|[^ -\uffff]/g, '_')
    .replace(/\s+/g, '_')
    .slice(0, limit)
    .replace(/[\ud800-\udbff]$/, '') // half of a rare character
}
