import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { isDevIsolationMode } from '../development/index.ts'
import { shell } from '../environment.ts'
import { appInstance } from './instance.ts'

interface BusinessRootProbe {
  businessRoot: string
  reason: 'ok' | 'failed'
  message?: string
}

/**
 * Tries whether the business folders can be written and, if so, gives the browser its place there.
 * There is no other place to fall back to: data split in two is worse than a program that won't start.
 */
export function probeBusinessRoot(): BusinessRootProbe {
  const { businessRoot, userDataRoot } = appInstance()
  const failed = (message: string) => ({ businessRoot, reason: 'failed' as const, message })
  try {
    mkdirSync(businessRoot, { recursive: true })
    const probe = path.join(businessRoot, '.write-probe')
    writeFileSync(probe, '')
    rmSync(probe)
  } catch {
    return failed(`数据目录不可用：${businessRoot}。请确认 D 盘存在且当前账号有写入权限后重试。`)
  }
  try {
    useUserDataFolder()
  } catch (error) {
    return failed(`数据目录不可写：${userDataRoot}（${(error as Error).message}）`)
  }
  return { businessRoot, reason: 'ok' }
}

function useUserDataFolder() {
  const { userDataRoot, tempRoot } = appInstance()
  mkdirSync(userDataRoot, { recursive: true })
  shell().useUserDataFolder(userDataRoot)
  if (!isDevIsolationMode()) return
  mkdirSync(tempRoot, { recursive: true })
  for (const name of ['TEMP', 'TMP', 'TMPDIR']) process.env[name] = tempRoot
}
