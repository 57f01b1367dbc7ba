/*
 * Ties each push script's name to the input and answer types of its entry function, so that one
 * name picks the bundle and checks its inputs. The entries are imported as types alone; the code
 * that runs comes from the bundles that the caller hands in.
 */
import { buildScript } from '../script-text.ts'
import type portalDiag from '../scripts/diagnosis/main.ts'
import type isLoggedOut from '../scripts/login-check/main.ts'
import type pushPayments from '../scripts/payments/main.ts'
import type runIntegrationPushPreflight from '../scripts/preflight/main.ts'
import type runSalarySystemImport from '../scripts/salary-import/main.ts'
import type installSalarySendReview from '../scripts/send-review/main.ts'
import type pushVoucher from '../scripts/voucher/main.ts'

/** The scripts of a push, by the names of their folders. */
interface Entries {
  diagnosis: typeof portalDiag
  'login-check': typeof isLoggedOut
  payments: typeof pushPayments
  preflight: typeof runIntegrationPushPreflight
  'salary-import': typeof runSalarySystemImport
  'send-review': typeof installSalarySendReview
  voucher: typeof pushVoucher
}

/**
 * Keyed by Entries, so a script added there is a type error until its bundle is supplied too.
 */
export type PushBundles = Record<keyof Entries, string>

export function buildPushScript<Name extends keyof Entries>(
  bundles: PushBundles,
  name: Name,
  inputs: Parameters<Entries[Name]>[0],
) {
  return buildScript<Entries[Name]>(bundles[name], inputs)
}
