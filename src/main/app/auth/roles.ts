import { ALL_PERMISSIONS, type Permission } from '../../../shared/app/permissions.ts'

const ROLE_PERMISSIONS: Readonly<Record<string, readonly (Permission | '*')[]>> = {
  'system-admin': ['*'],
  'payroll-admin': [
    'core.read',
    'payroll.view',
    'payroll.edit',
    'payroll.submit',
    'payroll.export',
    'payroll.approve',
    'payroll.manage',
    'automation.execute',
    'automation.record',
    'portal.access',
    'audit.read',
  ],
  'payroll-user': ['core.read', 'payroll.view', 'payroll.edit', 'payroll.submit', 'portal.access'],
  'payroll-viewer': ['core.read', 'payroll.view'],
  'reimbursement-admin': [
    'core.read',
    'reimbursement.view',
    'reimbursement.edit',
    'reimbursement.submit',
    'reimbursement.export',
    'reimbursement.approve',
    'reimbursement.manage',
    'automation.execute',
    'automation.record',
    'portal.access',
    'audit.read',
  ],
  'reimbursement-user': [
    'core.read',
    'reimbursement.view',
    'reimbursement.edit',
    'reimbursement.submit',
    'portal.access',
  ],
  'reimbursement-viewer': ['core.read', 'reimbursement.view'],
}

/** What the roles grant together, each permission once; unknown roles grant nothing. */
export function permissionsForRoles(roles: readonly string[]): Permission[] {
  const granted = new Set<Permission>()
  for (const role of roles) {
    if (!Object.hasOwn(ROLE_PERMISSIONS, role)) continue
    for (const permission of ROLE_PERMISSIONS[role]) {
      if (permission === '*') return [...ALL_PERMISSIONS]
      granted.add(permission)
    }
  }
  return [...granted]
}
