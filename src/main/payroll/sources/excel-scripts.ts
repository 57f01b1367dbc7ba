/** The PowerShell scripts with which Excel itself changes a workbook. */

import { guardDevIsolatedPath } from '../../app/development/index.ts'
import { quotePowerShellString as quote, UTF8_OUTPUT } from './powershell.ts'

export interface TemplateFillPaths {
  templatePath: string
  outputPath: string
  /** A JSON list of the rows. */
  dataPath: string
}

interface TemplateLayout {
  /** The first sheet where there is none of this name. */
  sheetName?: string
  firstRow: number
  /** From column A onward, each as a PowerShell expression. */
  columns: string[]
  /** Excel would turn a long number into a rounded one. */
  textColumns: string[]
}

/** Started by a program, Excel runs the macros of whatever it opens; a template comes from outside. */
const MACROS_OFF = '$excel.AutomationSecurity = 3'

const text = (member: string) => `([string]$row.${member}).Trim()`
const amount = (member: string) => `[double](Read-Amount $row.${member})`
const times = (count: number, value: string) => Array<string>(count).fill(value)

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

/** The data file holds the tax by identity number. Who counts as a person follows the parser. */
export function buildTaxWriteBackScript(paths: { workbookPath: string; dataPath: string }): string {
  return inExcel(String.raw`
  $taxes = @{}
  $data = ${readJson(paths.dataPath)}
  foreach ($entry in $data.PSObject.Properties) { $taxes[$entry.Name] = [double]$entry.Value }
  if ($taxes.Count -eq 0) { exit 0 }
  ${openWorkbook(paths.workbookPath)}
  $sheet = ${findSheet('公办在职')}
  if ($null -eq $sheet) { throw '工资表中未找到 公办在职 工作表' }

  $applied = 0
  $totalRows = @()
  $lastRow = $sheet.UsedRange.Row + $sheet.UsedRange.Rows.Count - 1
  for ($row = 1; $row -le $lastRow; $row++) {
    $name = ([string]$sheet.Range("E$row").Value2).Trim()
    if (($name -replace '\s').Contains('合计')) { $totalRows += $row; continue }
    $idCard = ([string]$sheet.Range("C$row").Value2).Normalize([Text.NormalizationForm]::FormKC)
    $idCard = ($idCard -replace '[,\s\p{Cf}]' -replace '^="(.*)"$', '$1').ToUpperInvariant()
    if (-not $name -or $idCard -notmatch '^\d{17}[\dX]$' -or -not $taxes.ContainsKey($idCard)) { continue }
    $cell = $sheet.Range("Y$row")
    $cell.NumberFormat = '0.00'
    $cell.Value2 = [double]$taxes[$idCard]
    $applied++
  }

  if ($applied -gt 0) {
    $excel.CalculateFull()
    foreach ($row in $totalRows) { $sheet.Range("Y$row").NumberFormat = '0.00' }
    $workbook.Save()
  }
  Write-Output "taxApplied=$applied"`)
}

function buildTemplateFillScript(
  { sheetName, firstRow, columns, textColumns }: TemplateLayout,
  { templatePath, outputPath, dataPath }: TemplateFillPaths,
) {
  const output = quote(guardDevIsolatedPath(outputPath))
  const dataRange = `$sheet.Range($sheet.Cells.Item(${firstRow}, 1), $sheet.Cells.Item($lastRow, ${columns.length}))`
  const formats = textColumns.map(
    (column) => `$sheet.Range("${column}${firstRow}:${column}$lastRow").NumberFormat = '@'`,
  )
  const cells = columns.map((value, column) => `$block[$index, ${column}] = ${value}`)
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
  ${openWorkbook(outputPath, MACROS_OFF)}
  $sheet = ${sheetName ? findSheet(sheetName) : '$null'}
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

/** However the steps end, what they have not saved is dropped and no hidden Excel stays behind. */
function inExcel(steps: string) {
  return `$ErrorActionPreference = 'Stop'
$excel = $null
$workbook = $null
try {${steps}
  exit 0
} catch {
  [Console]::Error.WriteLine($_.Exception.Message)
  exit 1
} finally {
  if ($null -ne $workbook) {
    try { $workbook.Close($false) } catch {}
    [void][Runtime.InteropServices.Marshal]::ReleaseComObject($workbook)
  }
  if ($null -ne $excel) {
    try { $excel.Quit() } catch {}
    [void][Runtime.InteropServices.Marshal]::ReleaseComObject($excel)
  }
  [GC]::Collect()
  [GC]::WaitForPendingFinalizers()
}
`
}

/** With its links updated. A file that is open elsewhere comes read-only, without a word. */
function openWorkbook(workbookPath: string, furtherSetting = '') {
  return `$excel = New-Object -ComObject Excel.Application
  $excel.Visible = $false
  $excel.DisplayAlerts = $false
  $excel.ScreenUpdating = $false
  ${furtherSetting}
  $workbook = $excel.Workbooks.Open(${quote(workbookPath)}, 3, $false)
  if ($workbook.ReadOnly) { throw '文件是只读的，或正在别处打开。请关闭该文件后重试' }`
}

function findSheet(name: string) {
  return `$workbook.Worksheets | Where-Object { $_.Name -eq ${quote(name)} } | Select-Object -First 1`
}

function readJson(dataPath: string) {
  return `ConvertFrom-Json ([IO.File]::ReadAllText(${quote(dataPath)}, [Text.Encoding]::UTF8))`
}
