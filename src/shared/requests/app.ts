/*
 * Declares the requests for the program itself: version and summary, login and logout, payroll and
 * unit settings, external sites with their credentials, output folders and logs. Callers use the
 * method names, and the channel and policy beside a name travel with it into the tables that
 * index.ts builds. Settings are read whole and written as a `Partial`, with the whole settings
 * type as the answer, so a caller can take its new state from the reply. The two push log requests
 * are reached by a second route as well, since index.ts also lists them in its `pushLog` group.
 */
import type {
  ExternalSiteCredentialInput,
  ExternalSiteCredentialSummary,
  ExternalSiteKey,
  ExternalSiteUrls,
} from '../app/external-sites.ts'
import type { AuthSession, LoginRequest } from '../app/session.ts'
import type {
  MonthlyPayrollSettings,
  UnitSettings,
  UnitSettingsLockState,
} from '../app/settings.ts'
import type { AppSummary } from '../worksheets/worksheets.ts'
import { request } from './request.ts'

/**
 * The version and session requests name an `action` and no `permission`; `appendAppLog` names
 * both. `authLogin` has two signatures because the caller passes separate values while the handler
 * takes one object, and the last function converts between them: `('u', 'p')` becomes `{ username:
 * 'u', password: 'p', remember: true }`. A missing or undefined `remember` therefore counts as
 * true, and a caller must pass false to avoid it. Credentials go in as
 * `ExternalSiteCredentialInput` and come back as a summary type. Reading the payroll and unit
 * settings already needs `payroll.edit` and is audited, unlike reading the external sites, which
 * needs `core.read`.
 */
export const appRequests = {
  getAppVersion: request<() => string>('app:get-version', {
    module: 'core',
    action: 'app.get-version',
    sensitiveLevel: 'internal',
  }),
  getSummary: request<() => AppSummary>('app:get-summary', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  openLocalPath: request<(path: string) => string>('app:open-path', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  authGetSession: request<() => AuthSession>('auth:get-session', {
    module: 'core',
    action: 'auth.get-session',
    sensitiveLevel: 'internal',
  }),
  authLogin: request<
    (username: string, password: string, remember?: boolean) => AuthSession,
    (login?: LoginRequest) => AuthSession
  >(
    'auth:login',
    { module: 'core', action: 'auth.login', audit: true, sensitiveLevel: 'restricted' },
    (username, password, remember = true) => [{ username, password, remember }],
  ),
  /** Before a logout: the window may be closed while that waits for the page's other requests. */
  authForgetLogin: request<() => void>('auth:forget-login', {
    module: 'core',
    action: 'auth.forget-login',
    sensitiveLevel: 'internal',
    isOutsideOperations: true,
  }),
  authLogout: request<() => AuthSession>('auth:logout', {
    module: 'core',
    action: 'auth.logout',
    audit: true,
    sensitiveLevel: 'internal',
  }),
  getMonthlyPayrollSettings: request<() => MonthlyPayrollSettings>('monthly-payroll:settings:get', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  setMonthlyPayrollSettings: request<
    (settings: Partial<MonthlyPayrollSettings>) => MonthlyPayrollSettings
  >('monthly-payroll:settings:set', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  getUnitSettings: request<() => UnitSettings>('unit-settings:get', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  getUnitSettingsLockState: request<() => UnitSettingsLockState>('unit-settings:lock-state', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  resolveSchoolUnitSettings: request<(code: string) => Partial<UnitSettings> | null>(
    'unit-settings:resolve-school',
    {
      module: 'payroll',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  setUnitSettings: request<(settings: Partial<UnitSettings>) => UnitSettings>('unit-settings:set', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  getExternalSiteUrls: request<() => ExternalSiteUrls>('external-sites:get', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  setExternalSiteUrls: request<(urls: Partial<ExternalSiteUrls>) => ExternalSiteUrls>(
    'external-sites:set',
    {
      module: 'payroll',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  getExternalSiteCredentials: request<() => Record<ExternalSiteKey, ExternalSiteCredentialSummary>>(
    'external-site-cred:get',
    {
      module: 'core',
      permission: 'core.read',
      sensitiveLevel: 'internal',
    },
  ),
  setExternalSiteCredential: request<
    (credential: ExternalSiteCredentialInput) => ExternalSiteCredentialSummary
  >('external-site-cred:set', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  openSalaryPeriodFolder: request<(year: number, month: number) => string>(
    'salary-output:open-period-folder',
    {
      module: 'automation',
      permission: 'automation.execute',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  appendPushLog: request<(text: string) => void>('push-log:append', {
    module: 'automation',
    permission: 'automation.execute',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  openPushLogFolder: request<() => string>('push-log:open-folder', {
    module: 'automation',
    permission: 'automation.execute',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  appendAppLog: request<(source: string, message: string) => void>('app-log:append', {
    module: 'core',
    action: 'append-log',
    permission: 'core.write',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
}
