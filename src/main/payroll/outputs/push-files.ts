/*
 * Cuts import workbooks into the pieces the portal accepts: salary by batch sheet, back pay by
 * salary category. A file is read once into base64, its sheets are taken from those same bytes,
 * and each piece is either the whole file or a rebuilt workbook with the shared lookup sheets
 * added. Both paths check that the file lies inside the business folders before they look for it.
 * Nothing here decides whether a piece may go up; that is left to the caller.
 */
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { BACKPAY_SHEET_NAME, buildBackpayRowKey } from '../../../shared/payroll/outputs/backpay.ts'
import type { ImportWorkbookSheet, ReportRow } from '../../../shared/payroll/outputs/report.ts'
import {
  appendSalaryTypeToFileName,
  groupBackpayRowsByCategory,
  isBatchCode,
  type PushFilePayload,
  readBatchCodes,
} from '../../../shared/payroll/runs/push-files.ts'
import { messageOf, toTrimmedText } from '../../../shared/text.ts'
import { assertInsideBusinessRoots } from '../../app/instance/index.ts'
import { readWorkbookBuffer, type WorkbookSheet } from '../../workbooks/index.ts'
import { buildImportWorkbook, isWorkbookPath } from './files.ts'

type PushFile = Pick<PushFilePayload, 'filePath' | 'fileName' | 'base64' | 'size'>

/** How an xls and an xlsx file begin. */
const WORKBOOK_SIGNATURES = ['d0cf11e0', '504b0304']

/** The portal takes one batch at a time. A sheet whose batch is in doubt is left out, with a warning. */
export async function splitSalaryImportByBatch(
  filePath: string,
  label: string,
  defaultCode: string | undefined,
  warnings: string[],
): Promise<PushFilePayload[]> {
  assertInsideBusinessRoots(filePath, `${label}文件`)
  // An absent salary file costs a warning and yields no pieces, so the rest of the push can go on.
  // An unreadable one throws below.
  if (!existsSync(filePath)) {
    warnings.push(`${label}文件不存在：${filePath}，请先重出导入文件`)
    return []
  }
  const whole = await readWholeFile(filePath)
  const sheets = await readSheets(whole.base64).catch((cause) => {
    throw new Error(
      `${label}文件无法读取：${filePath}（${messageOf(cause)}）。请删除该文件后重出导入文件`,
      { cause },
    )
  })
  const batchSheets = sheets.filter(({ name }) => isBatchCode(name))
  const lookupSheets = sheets.filter(({ name }) => !isBatchCode(name))

  const pieces: PushFilePayload[] = []
  for (const sheet of batchSheets) {
    const { name, aoa } = sheet
    const { codes, batchCode } = readBatchCodes(sheet, defaultCode)
    if (!batchCode) {
      warnings.push(
        `${label} ${name}：工资批次编码缺失或不唯一（${codes.join('、') || '空'}），未推送，请人工处理`,
      )
      continue
    }
    // The original bytes are used only if there is a single batch sheet with a three-character
    // name. Skipped sheets count as well: if 001 is in doubt, 002 is rebuilt, or 001 would go up
    // inside its file.
    const isFitAsItIs = batchSheets.length === 1 && name.length === 3
    // A sheet named 002-002 goes out as 002, while the file name keeps the full name, so that it
    // does not clash with the piece of sheet 002.
    const file = isFitAsItIs
      ? whole
      : await pieceOf(whole, name, [{ name: name.slice(0, 3), aoa }, ...lookupSheets])
    // Slicing off the header gives 0 for an empty sheet, where length minus one would give -1.
    pieces.push({ ...file, salaryType: name, rowCount: aoa.slice(1).length, batchCode })
  }
  return pieces
}

/** The portal takes the back pay of one salary category at a time. */
export async function splitBackpayFileByCategory(filePath: string): Promise<PushFilePayload[]> {
  // This stays outside the try, so a wrong path, type or location is thrown to the caller. Only a
  // failed split falls back to the whole file.
  const whole = await readBackpayFileForSplit(filePath)
  try {
    return await splitByCategory(whole)
  } catch (error) {
    console.warn('拆分补发工资文件失败，改用原文件推送', error)
    // The row count is unknown here, hence 0. A damaged file fails again in readBackpayPushRows,
    // where the caller turns the error into a block.
    return [{ ...whole, salaryType: '未拆分', rowCount: 0 }]
  }
}

/** Each row that names a person; read from the very bytes that are to be uploaded. */
export async function readBackpayPushRows(base64: string): Promise<ReportRow[]> {
  const rows = backpaySheetOf(await readSheets(base64))?.aoa.slice(1) ?? []
  // A row with an empty key is dropped, so it can be neither compared nor noted.
  return rows.filter(buildBackpayRowKey)
}

async function readBackpayFileForSplit(filePath: string): Promise<PushFile> {
  if (!filePath.trim()) throw new Error('文件路径为空')
  if (!isWorkbookPath(filePath)) throw new Error('只允许拆分 Excel 补发工资文件')
  assertInsideBusinessRoots(filePath, '补发工资文件')
  if (!existsSync(filePath)) throw new Error(`补发工资文件不存在：${filePath}，请先重出导入文件`)
  return readWholeFile(filePath)
}

async function splitByCategory(whole: PushFile): Promise<PushFilePayload[]> {
  const sheets = await readSheets(whole.base64)
  const sheet = backpaySheetOf(sheets)
  const [header, ...rows] = sheet?.aoa ?? []
  const groups = [...groupBackpayRowsByCategory(rows)]
  // With one category or none the file goes up unchanged, byte for byte. A sheet with no rows is
  // labelled 未识别.
  if (!sheet || groups.length <= 1)
    return [{ ...whole, salaryType: groups[0]?.[0] ?? '未识别', rowCount: rows.length }]

  const others = sheets.filter((other) => other !== sheet)
  return Promise.all(
    groups.map(async ([salaryType, group]) => ({
      ...(await pieceOf(whole, salaryType, [
        { name: sheet.name, aoa: [header, ...group] },
        ...others,
      ])),
      salaryType,
      rowCount: group.length,
    })),
  )
}

function backpaySheetOf(sheets: readonly ImportWorkbookSheet[]) {
  // Falls back to the first sheet if none has the expected name, and gives undefined for a
  // workbook without sheets.
  return sheets.find(({ name }) => name === BACKPAY_SHEET_NAME) ?? sheets.at(0)
}

async function readWholeFile(filePath: string): Promise<PushFile> {
  return pushFile(filePath, path.basename(filePath), await readFile(filePath))
}

async function pieceOf(whole: PushFile, salaryType: string, sheets: ImportWorkbookSheet[]) {
  const fileName = appendSalaryTypeToFileName(whole.fileName, salaryType)
  // The piece keeps the path of the whole file; only its name and bytes are its own.
  return pushFile(whole.filePath, fileName, await buildImportWorkbook(fileName, sheets))
}

function pushFile(filePath: string, fileName: string, bytes: Buffer): PushFile {
  return { filePath, fileName, base64: bytes.toString('base64'), size: bytes.length }
}

async function readSheets(base64: string): Promise<ImportWorkbookSheet[]> {
  const bytes = Buffer.from(base64, 'base64')
  // The reader takes any text for a table, and would find rows of back pay in a ruined file.
  if (!WORKBOOK_SIGNATURES.includes(bytes.toString('hex', 0, 4)))
    throw new Error('内容不是 Excel 工作簿')
  const { sheets } = await readWorkbookBuffer(bytes)
  return sheets.map((sheet) => ({ name: sheet.name, aoa: filledRowsOf(sheet) }))
}

/** Numbers stay numbers and texts texts, each in its own column. */
function filledRowsOf({ rows, values, firstColumn }: WorkbookSheet): ReportRow[] {
  // The reader's rows start at the first used column. Blank cells in front put each value back at
  // its sheet index, which callers rely on: with firstColumn 1, ['x', 5] becomes ['', 'x', 5].
  const indent: ReportRow = Array(firstColumn).fill('')
  return rows
    .map((texts, row) =>
      texts.map((text, column) => {
        // The raw value is taken only if it is a number, so an amount stays a number while an
        // identity number stored as text keeps its digits and any final X.
        const value = values[row]?.[column]
        return typeof value === 'number' ? value : (text ?? '')
      }),
    )
    .filter((cells) => cells.some((cell) => toTrimmedText(cell)))
    .map((cells) => [...indent, ...cells])
}
