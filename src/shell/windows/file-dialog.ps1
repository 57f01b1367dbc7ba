param($Request)
Add-Type -AssemblyName System.Windows.Forms
[Windows.Forms.Application]::EnableVisualStyles()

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

# An owner that lies on top: the dialog would otherwise open behind the program's window.
$owner = New-Object Windows.Forms.Form
$owner.TopMost = $true
$owner.ShowInTaskbar = $false
$owner.Opacity = 0
$owner.StartPosition = 'CenterScreen'
$owner.Show()
$owner.Activate()

$paths = @()
if ($dialog.ShowDialog($owner) -eq 'OK') {
  if ($Request.chooses -eq 'folder') { $paths = @($dialog.SelectedPath) }
  else { $paths = @($dialog.FileNames) }
}
$owner.Close()
@{ paths = [string[]]$paths }
