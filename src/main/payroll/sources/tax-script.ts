import { ACTIVE_SHEET_NAME } from '../../../shared/payroll/sources/sources.ts'
import { inExcel, openWorkbook, readJson, sheetNamed } from '../../excel/index.ts'

/** The data file holds the tax by identity number. Who counts as a person follows the parser. */
export function buildTaxWriteBackScript(paths: { workbookPath: string; dataPath: string }): string {
  return inExcel(String.raw`
  $taxes = @{}
  $data = ${readJson(paths.dataPath)}
  foreach ($entry in $data.PSObject.Properties) { $taxes[$entry.Name] = [double]$entry.Value }
  if ($taxes.Count -eq 0) { exit 0 }
  ${openWorkbook(paths.workbookPath)}
  $sheet = ${sheetNamed(ACTIVE_SHEET_NAME)}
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
