import type { KeyStore } from './secure-storage.ts'

/** The system's own store of secrets, opened by the user's login. */
export const systemKeyStore: KeyStore = {
  read: async () => (await (await entry()).getPassword()) ?? undefined,
  write: async (key) => (await entry()).setPassword(key),
}

/**
 * Loaded only here: where Windows lacks the Visual C++ runtime the library does not load, and the
 * program must start all the same. On Linux only the store that outlives a restart will do.
 */
async function entry() {
  const { AsyncEntry } = await import('@napi-rs/keyring')
  return new AsyncEntry('qinghe-payroll', 'secure-storage', { linux: { store: 'secret-service' } })
}
