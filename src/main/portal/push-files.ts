import { readFile } from 'node:fs/promises'
import path from 'node:path'
import {
  type InsuranceFileReadResult,
  insuranceRecordsOf,
  type VoucherFileReadResult,
} from '../../shared/portal/push-files.ts'
import { messageOf } from '../../shared/text.ts'
import { assertInsideBusinessRoots } from '../app/instance/index.ts'
import { cellValue, readWorkbookBuffer } from '../workbooks/index.ts'

export async function readVoucherFile(filePath: string): Promise<VoucherFileReadResult> {
  try {
    assertInsideBusinessRoots(filePath, '凭证文件')
    const bytes = await readFile(filePath)
    const fileName = path.basename(filePath)
    return { ok: true, base64: bytes.toString('base64'), fileName, size: bytes.length }
  } catch (error) {
    return { ok: false, reason: messageOf(error) }
  }
}

export async function readInsuranceFile(filePath: string): Promise<InsuranceFileReadResult> {
  try {
    assertInsideBusinessRoots(filePath, '保险文件')
    return { ok: true, records: await parseInsuranceImportXlsx(filePath) }
  } catch (error) {
    return { ok: false, reason: messageOf(error) }
  }
}

async function parseInsuranceImportXlsx(filePath: string) {
  const [sheet] = (await readWorkbookBuffer(await readFile(filePath))).sheets
  if (!sheet) return []
  const indent = Array(sheet.firstColumn).fill('')
  return insuranceRecordsOf(
    sheet.rows.map((cells, row) => [
      ...indent,
      ...cells.map((_, column) => cellValue(sheet, row, column)),
    ]),
  )
}
