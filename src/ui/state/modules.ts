import type { Permission } from '../../shared/app/permissions.ts'
import type { AuthSession } from '../../shared/app/session.ts'
import type { AppSummary, WorksheetSummary } from '../../shared/worksheets/worksheets.ts'

export type ModuleKey =
  | 'integration'
  | 'integrated'
  | 'payroll'
  | 'reimbursement'
  | 'township'
  | 'housing'
  | 'pivot'
  | 'hr'

interface AppModule {
  key: ModuleKey
  label: string
  worksheets: readonly string[]
  /** Never gets a tab. */
  hidden?: boolean
}

/** In the order of the tabs. */
export const APP_MODULES: readonly AppModule[] = [
  { key: 'integration', label: '一体化系统', worksheets: [] },
  { key: 'integrated', label: '工资数据', worksheets: ['在职工资', '退休工资', '其他工资'] },
  { key: 'payroll', label: '工资业务', worksheets: [] },
  { key: 'reimbursement', label: '报账业务', worksheets: [] },
  { key: 'township', label: '乡镇补贴', worksheets: ['乡镇补贴'], hidden: true },
  { key: 'housing', label: '退休房补', worksheets: ['新房补'], hidden: true },
  { key: 'pivot', label: '统计分析', worksheets: [] },
  {
    key: 'hr',
    label: '人事管理',
    worksheets: [
      '人事信息',
      '在编教职工基本信息',
      '教职工学历',
      '教职工教师资格',
      '教职工任教信息',
      '教职工工作履历',
      '职级简历',
    ],
  },
]

const MODULE_PERMISSIONS: Record<ModuleKey, Permission> = {
  integration: 'portal.access',
  integrated: 'payroll.view',
  payroll: 'payroll.view',
  reimbursement: 'reimbursement.view',
  township: 'payroll.view',
  housing: 'payroll.view',
  pivot: 'payroll.view',
  hr: 'payroll.view',
}

/** True when the session holds any of the permissions. */
export function sessionHasPermission(session: AuthSession, ...anyOf: Permission[]): boolean {
  return (['system.admin', ...anyOf] as const).some((permission) =>
    session.permissions.includes(permission),
  )
}

function canOpenModule(session: AuthSession, key: ModuleKey): boolean {
  return session.authenticated && sessionHasPermission(session, MODULE_PERMISSIONS[key])
}

/** The modules that get a tab. */
export function visibleModules(session: AuthSession): AppModule[] {
  return APP_MODULES.filter((module) => !module.hidden && canOpenModule(session, module.key))
}

/** A worksheet that the summary lacks is left out. */
export function worksheetsOfModule(
  module: AppModule,
  summary: AppSummary | undefined,
): WorksheetSummary[] {
  return module.worksheets.flatMap(
    (name) => summary?.worksheets.find((worksheet) => worksheet.name === name) ?? [],
  )
}

const DISPLAY_NAMES = new Map([
  ['人员明细导出', '退休人员明细导出'],
  ['新房补', '退休新房补'],
])

export function worksheetDisplayName(name: string): string {
  return DISPLAY_NAMES.get(name) ?? name
}
