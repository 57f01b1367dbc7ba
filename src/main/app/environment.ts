import type { Shell } from '../../shell/types.ts'

let current: Shell | undefined

/** Set once, before anything else of the core runs. */
export function useShell(shell: Shell) {
  current = shell
}

export function shell(): Shell {
  if (!current) throw new Error('程序外壳尚未就绪')
  return current
}
