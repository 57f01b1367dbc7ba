import { execFileSync } from 'node:child_process'
import { win32 } from 'node:path'

const shellFolders =
  'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders'

/** Users move their desktop to another drive; only the registry knows. */
export function windowsDesktopFolder() {
  const registry = `${process.env.SystemRoot}\\System32\\reg.exe`
  const query = ['query', shellFolders, '/v', 'Desktop']
  try {
    const output = execFileSync(registry, query, { windowsHide: true })
    return registeredFolder(output, process.env) ?? usualFolder()
  } catch {
    return usualFolder()
  }
}

function usualFolder() {
  return win32.join(process.env.USERPROFILE ?? 'C:\\', 'Desktop')
}

/** `output` is in the system's own code page: on the users' machines the Chinese one. */
export function registeredFolder(output: Buffer, env: NodeJS.ProcessEnv) {
  const [, value] =
    /REG_(?:EXPAND_)?SZ\s+(.+?)\s*$/m.exec(new TextDecoder('gbk').decode(output)) ?? []
  return value?.replace(/%([^%]+)%/g, (unknown, name) => env[name] ?? unknown)
}
