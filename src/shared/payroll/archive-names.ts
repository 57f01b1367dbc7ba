/** What the files of a closed month are called in its folder. */

/** Such as 社保_20250331_社保未申报汇总.xlsx. */
export function archiveFileName(label: string, compactDate: string, baseName: string): string {
  return `${label}_${compactDate}_${cleanedName(baseName)}`
}

/** Also knows the names that earlier versions gave. */
export function matchesArchiveFileName(fileName: string, label: string, baseName: string): boolean {
  const isNamed = (prefix: string, name: string) =>
    fileName.startsWith(`${prefix}_`) && fileName.endsWith(`_${name}`)
  return (
    isNamed(label, baseName) ||
    isNamed(label, cleanedName(baseName)) ||
    isNamed(`工资报账月结_${label}`, baseName)
  )
}

function cleanedName(baseName: string) {
  const name = baseName
    .replace(/工资报账(月结)?[_-]?/g, '')
    .replace(/_+/g, '_')
    .replace(/^[_-]+/, '')
  return /^(\.[^.]+)?$/.test(name) ? `文件${name}` : name
}
