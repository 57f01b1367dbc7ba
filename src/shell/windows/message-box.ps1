param($Request)
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
[Windows.Forms.Application]::EnableVisualStyles()
$owner = & "$PSScriptRoot\owner-window.ps1"

$form = New-Object Windows.Forms.Form
$form.Text = $Request.title
$form.Font = New-Object Drawing.Font 'Microsoft YaHei UI', 9
$form.FormBorderStyle = 'FixedDialog'
$form.MaximizeBox = $false
$form.MinimizeBox = $false
$form.StartPosition = 'CenterScreen'
$form.TopMost = $true
$form.AutoSize = $true
$form.AutoSizeMode = 'GrowAndShrink'
# Without a button that stands for closing, the question can only be answered.
$form.ControlBox = $null -ne $Request.closed

$rows = New-Object Windows.Forms.FlowLayoutPanel
$rows.FlowDirection = 'TopDown'
$rows.WrapContents = $false
$rows.AutoSize = $true
$rows.Padding = New-Object Windows.Forms.Padding 16
$form.Controls.Add($rows)

$icons = @{ info = 'Information'; warning = 'Warning'; error = 'Error'; question = 'Question' }
$icon = $icons[$Request.type]
$picture = New-Object Windows.Forms.PictureBox
$picture.Image = ([Drawing.SystemIcons]::$icon).ToBitmap()
$picture.SizeMode = 'AutoSize'
$rows.Controls.Add($picture)

foreach ($text in $Request.message, $Request.detail) {
  if (-not $text) { continue }
  $label = New-Object Windows.Forms.Label
  $label.Text = $text
  $label.UseMnemonic = $false
  $label.AutoSize = $true
  $label.MaximumSize = New-Object Drawing.Size 520, 0
  $label.Margin = New-Object Windows.Forms.Padding 3, 8, 3, 4
  $rows.Controls.Add($label)
}

$buttons = New-Object Windows.Forms.FlowLayoutPanel
$buttons.AutoSize = $true
$buttons.Anchor = 'Right'
$buttons.Margin = New-Object Windows.Forms.Padding 3, 12, 3, 0
$rows.Controls.Add($buttons)

$form.Tag = $Request.closed
for ($index = 0; $index -lt $Request.buttons.Count; $index++) {
  $button = New-Object Windows.Forms.Button
  $button.Text = $Request.buttons[$index]
  $button.UseMnemonic = $false
  $button.AutoSize = $true
  $button.Padding = New-Object Windows.Forms.Padding 8, 2, 8, 2
  $button.Tag = $index
  $button.Add_Click({ $this.FindForm().Tag = $this.Tag; $this.FindForm().Close() })
  $buttons.Controls.Add($button)
  if ($index -eq $Request.defaultButton) { $form.ActiveControl = $button }
  if ($index -eq $Request.closed) { $form.CancelButton = $button }
}

[void]$form.ShowDialog($owner)
@{ button = $form.Tag }
