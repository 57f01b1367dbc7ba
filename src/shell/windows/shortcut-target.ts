/**
 * The folder or file that a Windows shortcut points at, read from its bytes: starting PowerShell for
 * it would make every start of the program wait.
 */
export function shortcutTarget(link: Buffer): string {
  const flags = link.readUInt32LE(20)
  const hasItemList = flags & 1
  const hasLocation = flags & 2
  if (link.readUInt32LE(0) !== 76 || !hasLocation) throw new Error('快捷方式没有指向本机的位置')

  const location = link.subarray(76 + (hasItemList ? 2 + link.readUInt16LE(76) : 0))
  const hasUnicode = location.readUInt32LE(4) >= 36
  return hasUnicode
    ? wideText(location, location.readUInt32LE(28)) + wideText(location, location.readUInt32LE(32))
    : ansiText(location, location.readUInt32LE(16)) + ansiText(location, location.readUInt32LE(24))
}

function wideText(bytes: Buffer, start: number) {
  let end = start
  while (bytes.readUInt16LE(end)) end += 2
  return bytes.toString('utf16le', start, end)
}

/** The system's own code page: on the users' machines the Chinese one. */
function ansiText(bytes: Buffer, start: number) {
  return new TextDecoder('gbk').decode(bytes.subarray(start, bytes.indexOf(0, start)))
}
