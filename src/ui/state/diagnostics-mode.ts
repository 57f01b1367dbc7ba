import { readonly, ref } from 'vue'
import { matchesSecret } from '../../shared/app/secrets.ts'
import { salaryApi } from '../bridge.ts'

const STORAGE_KEY = 'xinchou.internalTools.enabled'

const isEnabled = ref(wasEnabled())

/** Shows the tools for collecting and debugging on site. */
export const diagnosticsModeEnabled = readonly(isEnabled)

export function setDiagnosticsMode(enabled: boolean): void {
  isEnabled.value = enabled
  try {
    if (enabled) localStorage.setItem(STORAGE_KEY, '1')
    else localStorage.removeItem(STORAGE_KEY)
  } catch {
    // The mode then lasts until the program ends.
  }
}

/** False when the typed text is not exactly this installation's access code. */
export async function unlockDiagnosticsMode(typed: string): Promise<boolean> {
  const { diagnosticsCodeHash } = salaryApi
  if (!diagnosticsCodeHash || !(await matchesSecret(typed, diagnosticsCodeHash))) return false
  setDiagnosticsMode(true)
  return true
}

function wasEnabled(): boolean {
  try {
    return localStorage.getItem(STORAGE_KEY) === '1'
  } catch {
    return false
  }
}
