/** The PowerShell from which a script that drives Excel is put together. */

import { quotePowerShellString as quote } from './powershell.ts'

/** However the steps end, what they have not saved is dropped and no hidden Excel stays behind. */
export function inExcel(steps: string) {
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

/**
 * With its links updated and its macros off: started by a program, Excel runs those of whatever it
 * opens. A file that is open elsewhere comes read-only, without a word.
 */
export function openWorkbook(workbookPath: string) {
  return `$excel = New-Object -ComObject Excel.Application
  $excel.Visible = $false
  $excel.DisplayAlerts = $false
  $excel.ScreenUpdating = $false
  $excel.AutomationSecurity = 3
  $workbook = $excel.Workbooks.Open(${quote(workbookPath)}, 3, $false)
  if ($workbook.ReadOnly) { throw '文件是只读的，或正在别处打开。请关闭该文件后重试' }`
}

export function sheetNamed(name: string) {
  return `$workbook.Worksheets | Where-Object { $_.Name -eq ${quote(name)} } | Select-Object -First 1`
}

export function readJson(dataPath: string) {
  return `ConvertFrom-Json ([IO.File]::ReadAllText(${quote(dataPath)}, [Text.Encoding]::UTF8))`
}
