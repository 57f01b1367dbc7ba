/** The PowerShell from which a script that drives Excel is put together. */

import { quotePowerShellString as quote } from './powershell.ts'

/** Excel refuses calls while it is still starting, or asks for them again later. */
const BUSY = ['0x80010001', '0x8001010A']
/** Excel looks at it only where a workbook has a password for changes. */
const WRONG_PASSWORD = "'-'"

/** However the steps end, what they have not saved is dropped and no hidden Excel stays behind. */
export function inExcel(steps: string) {
  return `$ErrorActionPreference = 'Stop'
function Test-Busy($failure) {
  return $failure.Exception.GetBaseException().HResult -in ${BUSY.join(', ')}
}
function Repeat-WhileBusy($step) {
  $end = [DateTime]::UtcNow.AddSeconds(30)
  while ($true) {
    try { return & $step } catch {
      if (-not (Test-Busy $_) -or [DateTime]::UtcNow -gt $end) { throw }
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
 * opens. WPS may answer in its name, but knows no such setting. A file that is open elsewhere comes
 * read-only, without a word.
 */
export function openWorkbook(workbookPath: string, withoutExcel: string) {
  return `try {
    $excel = Repeat-WhileBusy { New-Object -ComObject Excel.Application }
    Repeat-WhileBusy {
      # First, as WPS fails here: one that somebody works in still has its questions then.
      $excel.AutomationSecurity = 3
      $excel.Visible = $false
      $excel.DisplayAlerts = $false
      $excel.ScreenUpdating = $false
    }
  } catch {
    if (Test-Busy $_) { throw }
    throw ${quote(`这台电脑没有能用的 Microsoft Excel：可能没有安装，或由 WPS 代替了它。${withoutExcel}。系统给出的原因：`)} + $_.Exception.Message
  }
  try {
    $workbook = Repeat-WhileBusy {
      $workbooks = $excel.Workbooks
      # PowerShell turns a read that was refused into nothing.
      if ($null -eq $workbooks) { throw [Runtime.InteropServices.Marshal]::GetExceptionForHR(${BUSY[0]}) }
      $default = [Type]::Missing
      # Without a password, Excel would ask for it in its hidden window.
      $workbooks.Open(${quote(workbookPath)}, 3, $false, $default, $default, ${WRONG_PASSWORD}, $true)
    }
  } catch {
    if ($_.Exception.Message -notmatch '密码不正确|CAPS LOCK') { throw }
    throw '文件设有修改权限密码，不能自动写入。请在 Excel 中打开它，点“文件 → 另存为”，在“工具 → 常规选项”里清空“修改权限密码”，用原来的文件名保存并关闭，然后重试'
  }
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
