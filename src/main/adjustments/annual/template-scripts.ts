/** The PowerShell scripts with which Excel itself fills the declarations' templates. */

import { guardDevIsolatedPath } from '../../app/development/index.ts'
import {
  inExcel,
  openWorkbook,
  quotePowerShellString as quote,
  readJson,
  sheetNamed,
  UTF8_OUTPUT,
} from '../../excel/index.ts'

export interface TemplateFillPaths {
  templatePath: string
  /**
   * The template itself is only read: the script copies it here, replacing what is there, and
   * fills the copy.
   */
  outputPath: string
  /** A JSON list of the rows. */
  dataPath: string
}

interface TemplateLayout {
  /** The first sheet where there is none of this name. */
  sheetName?: string
  /**
   * Rows from here down are cleared and refilled; what stands above is left alone.
   */
  firstRow: number
  /** From column A onward, each as a PowerShell expression. */
  columns: string[]
  /** Excel would turn a long number into a rounded one. */
  textColumns: string[]
}

/**
 * The cast turns a missing member into an empty string, so `Trim` does not fail on null.
 */
const text = (member: string) => `([string]$row.${member}).Trim()`
const amount = (member: string) => `[double](Read-Amount $row.${member})`
const times = (count: number, value: string) => Array<string>(count).fill(value)

/**
 * The position in the list is the column. `idCard` comes fourth, hence D as text; `annuity`
 * follows 6 + 4 + 7 others and lands in R; the last is AB. An entry added or dropped shifts all
 * behind it, and `textColumns` has to be changed by hand.
 */
const PERSONAL_TAX: TemplateLayout = {
  sheetName: '正常工资薪金收入',
  firstRow: 2,
  columns: [
    quote(''),
    text('name'),
    quote('居民身份证'),
    text('idCard'),
    amount('income'),
    '0',
    ...['pension', 'medical', 'unemployment', 'housing'].map(amount),
    ...times(7, '0'),
    amount('annuity'),
    ...times(9, '0'),
    quote(''),
  ],
  textColumns: ['D'],
}

const SOCIAL_BASE: TemplateLayout = {
  sheetName: '缴费工资申报数据',
  firstRow: 4,
  columns: [text('name'), quote('201'), text('idCard'), quote(''), ...times(7, amount('base'))],
  textColumns: ['C'],
}

const HOUSING_FUND: TemplateLayout = {
  firstRow: 3,
  columns: [
    text('idCard'),
    text('name'),
    ...['beforeBase', 'afterBase', 'unitAmount', 'personalAmount'].map(amount),
    ...['monthlyAmount', 'housingAllowance'].map(amount),
    text('account'),
  ],
  textColumns: ['A', 'I'],
}

export function buildPersonalTaxTemplateFillScript(paths: TemplateFillPaths): string {
  return buildTemplateFillScript(PERSONAL_TAX, paths)
}

export function buildSocialBaseTemplateFillScript(paths: TemplateFillPaths): string {
  return buildTemplateFillScript(SOCIAL_BASE, paths)
}

export function buildHousingFundTemplateFillScript(paths: TemplateFillPaths): string {
  return buildTemplateFillScript(HOUSING_FUND, paths)
}

function buildTemplateFillScript(
  { sheetName, firstRow, columns, textColumns }: TemplateLayout,
  { templatePath, outputPath, dataPath }: TemplateFillPaths,
) {
  const output = quote(guardDevIsolatedPath(outputPath))
  // PowerShell looks up `$lastRow` when the range is used, so the same text first spans the
  // template's old rows for clearing and then the new ones for writing.
  const dataRange = `$sheet.Range($sheet.Cells.Item(${firstRow}, 1), $sheet.Cells.Item($lastRow, ${columns.length}))`
  // Set before the block is written, as a later format would not bring back digits already
  // rounded.
  const formats = textColumns.map(
    (column) => `$sheet.Range("${column}${firstRow}:${column}$lastRow").NumberFormat = '@'`,
  )
  // The block counts from 0 and the sheet from 1: `$block[0, 3]` lands in D of the first data row.
  const cells = columns.map((value, column) => `$block[$index, ${column}] = ${value}`)
  // `Read-Amount` rounds halves away from zero, 2.345 to 2.35, and takes what is no number as 0.
  // The copy gets normal attributes before it is opened, since one made from a read-only template
  // could not be saved. With no rows the old data is still cleared and the file saved.
  return `${UTF8_OUTPUT}
function Read-Amount($value) {
  try { [Math]::Round([decimal]$value, 2, [MidpointRounding]::AwayFromZero) } catch { 0 }
}
${inExcel(`
  [void][IO.Directory]::CreateDirectory([IO.Path]::GetDirectoryName(${output}))
  [IO.File]::Copy(${quote(templatePath)}, ${output}, $true)
  [IO.File]::SetAttributes(${output}, [IO.FileAttributes]::Normal)
  $data = ${readJson(dataPath)}
  $rows = @($data | Where-Object { $null -ne $_ })
  ${openWorkbook(outputPath, '请在装有 Excel 的电脑上生成申报文件')}
  $sheet = ${sheetName ? sheetNamed(sheetName) : '$null'}
  if ($null -eq $sheet) { $sheet = $workbook.Worksheets.Item(1) }

  $lastRow = $sheet.UsedRange.Row + $sheet.UsedRange.Rows.Count - 1
  if ($lastRow -ge ${firstRow}) { [void]${dataRange}.ClearContents() }
  if ($rows.Count -gt 0) {
    $lastRow = ${firstRow} + $rows.Count - 1
    ${formats.join('\n    ')}
    $block = [Array]::CreateInstance([object], $rows.Count, ${columns.length})
    for ($index = 0; $index -lt $rows.Count; $index++) {
      $row = $rows[$index]
      ${cells.join('\n      ')}
    }
    ${dataRange}.Value2 = $block
  }
  $excel.CalculateFull()
  $workbook.Save()`)}`
}
