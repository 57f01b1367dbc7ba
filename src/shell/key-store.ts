import { AsyncEntry } from '@napi-rs/keyring'
import type { KeyStore } from './secure-storage.ts'

/** The system's own store of secrets, opened by the user's login. */
export const systemKeyStore: KeyStore = {
  read: async () => (await entry().getPassword()) ?? undefined,
  write: (key) => entry().setPassword(key),
}

/** On Linux only the store that outlives a restart; without it there is no secure storage. */
function entry() {
  return new AsyncEntry('qinghe-payroll', 'secure-storage', { linux: { store: 'secret-service' } })
}
