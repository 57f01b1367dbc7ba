# Runs one script of the program with the JSON from standard input; answers JSON in UTF-8.
param([string]$Script)
$ErrorActionPreference = 'Stop'
try {
  # PowerShell may have read standard input already, on behalf of this script.
  $text = @($input) -join ''
  if (-not $text) { $text = [Console]::In.ReadToEnd() }
  $request = $text | ConvertFrom-Json
  $answer = @{ value = & $Script $request }
} catch {
  $answer = @{ error = $_.Exception.GetBaseException().Message }
}
$bytes = [Text.Encoding]::UTF8.GetBytes((ConvertTo-Json $answer -Depth 20 -Compress))
$output = [Console]::OpenStandardOutput()
$output.Write($bytes, 0, $bytes.Length)
$output.Flush()
