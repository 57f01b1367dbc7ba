param($Request)
Add-Type -AssemblyName System.Windows.Forms
[Windows.Forms.Application]::EnableVisualStyles()
$owner = & "$PSScriptRoot\owner-window.ps1"

if ($Request.chooses -eq 'folder') {
  $dialog = New-Object Windows.Forms.FolderBrowserDialog
  $dialog.Description = $Request.title
  $dialog.SelectedPath = $Request.folder
} else {
  if ($Request.chooses -eq 'new-file') {
    $dialog = New-Object Windows.Forms.SaveFileDialog
  } else {
    $dialog = New-Object Windows.Forms.OpenFileDialog
    $dialog.Multiselect = $Request.chooses -eq 'files'
  }
  $dialog.Title = $Request.title
  $dialog.InitialDirectory = $Request.folder
  $dialog.FileName = $Request.name
  $dialog.Filter = $Request.filter
}

$paths = @()
if ($dialog.ShowDialog($owner) -eq 'OK') {
  if ($Request.chooses -eq 'folder') { $paths = @($dialog.SelectedPath) }
  else { $paths = @($dialog.FileNames) }
}
@{ paths = [string[]]$paths }
