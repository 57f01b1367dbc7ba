param($Request)
$shortcut = (New-Object -ComObject WScript.Shell).CreateShortcut($Request.file)
$shortcut.TargetPath = $Request.target
$shortcut.WorkingDirectory = $Request.workingFolder
$shortcut.Description = $Request.description
$shortcut.Save()
