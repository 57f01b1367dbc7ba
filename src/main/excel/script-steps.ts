/** The PowerShell from which a script that drives Excel is put together. */

import { quotePowerShellString as quote } from './powershell.ts'

/** Excel refuses calls while it is still starting, or asks for them again later. */
const BUSY = ['0x80010001', '0x8001010A']
const NOT_INSTALLED = '0x80040154'

/** However the steps end, what they have not saved is dropped and no hidden Excel stays behind. */
export function inExcel(steps: string) {
  return `$ErrorActionPreference = 'Stop'
function Repeat-WhileBusy($step) {
  $end = [DateTime]::UtcNow.AddSeconds(30)
  while ($true) {
    try { return & $step } catch {
      $isBusy = $_.Exception.GetBaseException().HResult -in ${BUSY.join(', ')}
      if (-not $isBusy -or [DateTime]::UtcNow -gt $end) { throw }
      Start-Sleep -Milliseconds 250
    }
  }
}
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
export function openWorkbook(workbookPath: string, withoutExcel: string) {
  return `try { $excel = Repeat-WhileBusy { New-Object -ComObject Excel.Application } } catch {
    if ($_.Exception.GetBaseException().HResult -ne ${NOT_INSTALLED}) { throw }
    throw ${quote(`这台电脑没有 Microsoft Excel。${withoutExcel}`)}
  }
  Repeat-WhileBusy {
    $excel.Visible = $false
    $excel.DisplayAlerts = $false
    $excel.ScreenUpdating = $false
    $excel.AutomationSecurity = 3
  }
  $workbook = Repeat-WhileBusy { $excel.Workbooks.Open(${quote(workbookPath)}, 3, $false) }
  if ($workbook.ReadOnly) {
    throw '文件是只读的，或正在别处打开。请关闭该文件后重试；找不到打开它的窗口时，请在任务管理器的“后台进程”里结束 Microsoft Excel'
  }`
}

export function sheetNamed(name: string) {
  return `$workbook.Worksheets | Where-Object { $_.Name -eq ${quote(name)} } | Select-Object -First 1`
}

export function readJson(dataPath: string) {
  return `ConvertFrom-Json ([IO.File]::ReadAllText(${quote(dataPath)}, [Text.Encoding]::UTF8))`
}
