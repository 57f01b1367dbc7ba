param($Request)
Add-Type -AssemblyName PresentationCore
$required = [int[]]$Request.requiredCharacters.ToCharArray()

function Test-Family($family) {
  $declared = @($family.Source) + @($family.FamilyNames.Values)
  foreach ($face in $family.GetTypefaces()) {
    $glyphs = $null
    if (-not $face.TryGetGlyphTypeface([ref]$glyphs)) { continue }
    # A family that only falls back to another font does not bear that font's name.
    $physical = @($glyphs.Win32FamilyNames.Values) + @($glyphs.FamilyNames.Values)
    if (-not @($declared | Where-Object { $physical -contains $_ })) { continue }
    $map = $glyphs.CharacterToGlyphMap
    $missing = @($required | Where-Object { -not $map.ContainsKey($_) -or $map[$_] -eq 0 })
    if ($missing.Count -eq 0) { return $true }
  }
  $false
}

function Get-DisplayName($family) {
  foreach ($language in $family.FamilyNames.Keys) {
    if ($language.IetfLanguageTag -like 'zh*') { return [string]$family.FamilyNames[$language] }
  }
  [string]$family.Source
}

$fonts = foreach ($family in [Windows.Media.Fonts]::SystemFontFamilies) {
  $name = [string]$family.Source
  if (-not $name.Trim() -or $name.StartsWith('@')) { continue }
  try {
    if (Test-Family $family) { @{ family = $name; displayName = Get-DisplayName $family } }
  } catch {
    # A damaged font is left out; the others can still be chosen.
    $failure = $_
  }
}
if (-not $fonts -and $failure) { throw $failure }
@{ fonts = [object[]]@($fonts) }
