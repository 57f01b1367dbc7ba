param($Request)
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
[Windows.Forms.Application]::EnableVisualStyles()
$owner = & "$PSScriptRoot\owner-window.ps1"

$settings = New-Object Drawing.Printing.PrinterSettings
$settings.MinimumPage = 1
$settings.FromPage = 1
$settings.ToPage = 1

$dialog = New-Object Windows.Forms.PrintDialog
$dialog.PrinterSettings = $settings
$dialog.UseEXDialog = $true
$dialog.AllowSomePages = $true
$dialog.AllowPrintToFile = $false

$answer = @{ printerName = $null; copies = 1; firstPage = 0; lastPage = 0 }
if ($dialog.ShowDialog($owner) -eq 'OK') {
  $answer.printerName = $settings.PrinterName
  $answer.copies = [Math]::Max(1, [int]$settings.Copies)
  if ($settings.PrintRange -eq 'SomePages') {
    $answer.firstPage = $settings.FromPage
    $answer.lastPage = $settings.ToPage
  }
}
$answer
