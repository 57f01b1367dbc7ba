/*
 * Builds the PowerShell script that has Excel write each matched person's tax into column Y. The
 * script reads the taxes from a data file, finds people by the identity number in column C, and
 * saves only if at least one cell was written.
 */
import { ACTIVE_SHEET_NAME } from '../../../shared/payroll/sources/sources.ts'
import { inExcel, openWorkbook, readJson, sheetNamed } from '../../excel/index.ts'

const WITHOUT_EXCEL =
  '请自己把个税填进工资表并保存，然后重试；或者到「系统设置 → 工资设置」改用本地工资数据'

/**
 * Ends up inside a single-quoted PowerShell string, so it must hold no single quote, straight or
 * curly.
 */
const SHEET_PROTECTED = `工作表 ${ACTIVE_SHEET_NAME} 受保护，不能写入个税。请在 Excel 中打开工资表，点“审阅 → 撤消工作表保护”，保存并关闭后重试`

/** The data file holds the tax by identity number. Who counts as a person follows the parser. */
export function buildTaxWriteBackScript(paths: { workbookPath: string; dataPath: string }): string {
  // String.raw keeps the backslashes of the PowerShell patterns. Value2 of C1:E gives an array
  // that counts from 1, so column 1 is C and column 3 is E. With no taxes the script ends before
  // Excel is opened.
  return inExcel(String.raw`
  $taxes = @{}
  $data = ${readJson(paths.dataPath)}
  foreach ($entry in $data.PSObject.Properties) { $taxes[$entry.Name] = [double]$entry.Value }
  if ($taxes.Count -eq 0) { exit 0 }
  ${openWorkbook(paths.workbookPath, WITHOUT_EXCEL)}
  $sheet = ${sheetNamed(ACTIVE_SHEET_NAME)}
  if ($null -eq $sheet) { throw '工资表中未找到 公办在职 工作表' }

  $applied = 0
  $totalRows = @()
  # In one call: a sheet that is formatted down to its end has a million rows.
  $lastRow = $sheet.UsedRange.Row + $sheet.UsedRange.Rows.Count - 1
  $cells = $sheet.Range("C1:E$lastRow").Value2
  for ($row = 1; $row -le $lastRow; $row++) {
    if ($null -eq $cells[$row, 3]) { continue }
    $name = ([string]$cells[$row, 3]).Trim()
    if (($name -replace '\s').Contains('合计')) { $totalRows += $row; continue }
    $idCard = ([string]$cells[$row, 1]).Normalize([Text.NormalizationForm]::FormKC)
    $idCard = ($idCard -replace '[,\s\p{Cf}]' -replace '^="(.*)"$', '$1').ToUpperInvariant()
    if (-not $name -or $idCard -notmatch '^\d{17}[\dX]$' -or -not $taxes.ContainsKey($idCard)) { continue }
    $cell = $sheet.Range("Y$row")
    try {
      $cell.NumberFormat = '0.00'
      $cell.Value2 = [double]$taxes[$idCard]
    } catch {
      if ($sheet.ProtectContents) { throw '${SHEET_PROTECTED}' }
      throw
    }
    $applied++
  }

  if ($applied -gt 0) {
    $excel.CalculateFull()
    foreach ($row in $totalRows) { $sheet.Range("Y$row").NumberFormat = '0.00' }
    $workbook.Save()
  }
  Write-Output "taxApplied=$applied"`)
}
