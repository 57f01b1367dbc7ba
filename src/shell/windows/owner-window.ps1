# An invisible window on top of all others, which owns a dialog: that would otherwise open behind the
# program's window. It is also the first to be shown, for Windows may keep the first window of a
# process hidden that was started without a console.
Add-Type -AssemblyName System.Windows.Forms
$owner = New-Object Windows.Forms.Form
$owner.TopMost = $true
$owner.ShowInTaskbar = $false
$owner.Opacity = 0
$owner.StartPosition = 'CenterScreen'
$owner.Show()
$owner.Activate()
$owner
