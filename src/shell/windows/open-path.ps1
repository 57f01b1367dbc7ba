param($Request)
$start = New-Object Diagnostics.ProcessStartInfo
$start.FileName = $Request.path
$start.UseShellExecute = $true
[void][Diagnostics.Process]::Start($start)
