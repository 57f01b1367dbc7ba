/**
 * The rooms of the program from the roof down. A room imports only rooms that stand after it, and
 * only through their `index.ts`. A new room is entered above everything it needs.
 */

export const CORE_ROOMS = [
  'start',

  'sync',

  'salary-initialization',
  'backup',
  'wipe',
  'import-folder',
  'travel-mobile/phone',
  'travel-mobile/travel',
  'portal',
  'adjustments',
  'payroll/month',
  'temp-payroll/month',

  'reports',
  'invoices',
  'reimbursement',
  'temp-payroll/import',
  'payroll/outputs',
  'payroll/printing',
  'payroll/write-back',
  'payroll/sources',
  'payroll/performance',
  'payroll/history-sync',

  'temp-payroll/ledger',
  'payroll/runs',
  'payroll/history',

  'personnel',
  'unit',
  'worksheets/workflows',
  'worksheets/import',
  'worksheets/transfer',
  'worksheets/fields',
  'worksheets/records',
  'worksheets/township',
  'worksheets/operations',
  'worksheets/salary',
  'worksheets/identity',
  'worksheets/definitions',
  'print',
  'workbooks',

  'app/window',
  'app/sites',
  'app/settings',
  'app/requests',
  'app/auth',
  'app/restore-marker',
  'app/database',
  'app/log',
  'app/instance',
  'app/development',
  'app/zip',
  'app/files.ts',
  'app/digests.ts',
  'app/clock.ts',
  'app/environment.ts',
]

export const PAGE_ROOMS = [
  'main.ts',
  'app',

  'settings',
  'reports',
  'personnel',
  'travel',
  'invoices',
  'reimbursement',
  'payroll/month',
  'payroll/history',
  'temp-payroll',
  'worksheets',
  'adjustments',
  'portal',
  'print',

  'sync',
  'notices',
  'tips',
  'state',
  'bridge.ts',
  'bridge-objects.ts',
  'kit',
]
