import { isMainThread } from 'node:worker_threads'
import { shell } from '../environment.ts'
import { assertInsideDevDataRoot } from './data-root.ts'

/** A developer's run from the source tree works on a prepared copy and reaches nothing outside it. */
export function isDevIsolationMode(): boolean {
  return isMainThread && !shell().isPackaged
}

export function refuseInDevIsolation(label: string) {
  if (isDevIsolationMode()) throw new Error(`开发隔离模式已禁用外部业务操作：${label}`)
}

export function assertDevIsolatedPath(path: string) {
  if (isDevIsolationMode()) assertInsideDevDataRoot(path)
}

/** For wrapping a path right where it is read, written, moved or deleted. */
export function guardDevIsolatedPath(path: string): string {
  assertDevIsolatedPath(path)
  return path
}
