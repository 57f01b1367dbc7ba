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

$fonts = foreach ($family in [Windows.Media.Fonts]::SystemFontFamilies) {
  $name = [string]$family.Source
  if (-not $name.Trim() -or $name.StartsWith('@') -or -not (Test-Family $family)) { continue }
  $displayName = $name
  foreach ($language in $family.FamilyNames.Keys) {
    if ($language.IetfLanguageTag -like 'zh*') {
      $displayName = [string]$family.FamilyNames[$language]
      break
    }
  }
  @{ family = $name; displayName = $displayName }
}
@{ fonts = [object[]]@($fonts) }
