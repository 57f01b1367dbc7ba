/**
 * Lists the permissions once; the `Permission` type is derived from this list, so an entry added
 * or removed here changes the type with it.
 */
export const ALL_PERMISSIONS = [
  'system.admin',
  'core.read',
  'core.write',
  'core.backup',
  'audit.read',
  'payroll.view',
  'payroll.edit',
  'payroll.submit',
  'payroll.export',
  'payroll.approve',
  'payroll.manage',
  'reimbursement.view',
  'reimbursement.edit',
  'reimbursement.submit',
  'reimbursement.export',
  'reimbursement.approve',
  'reimbursement.manage',
  'automation.execute',
  'automation.record',
  'portal.access',
] as const

export type Permission = (typeof ALL_PERMISSIONS)[number]
