import { normalizeIdCardKey } from '../identity.ts'
import { SALARY_WORKSHEET_NAMES } from './salary.ts'
import {
  getWorksheetLocalColumns,
  type WorksheetColumn,
  type WorksheetDefinition,
} from './worksheets.ts'

/** Where a person stands, decided only by which of the three salary worksheets list them. */
export type PersonnelStatus = (typeof PERSONNEL_STATUSES)[number]

export const PERSONNEL_STATUSES = ['在职', '退休', '其他', '调出'] as const

/** Keys of the people in the salary worksheets, each under the status that wins. */
export interface PersonnelIdentitySets {
  activeIds: Set<string>
  retiredIds: Set<string>
  otherIds: Set<string>
}

const ID_CARD_FIELDS = [
  '证件号码*',
  '证件号码',
  '身份证号',
  '身份证号码',
  '身份证号码*',
  '教职工身份证号',
]
const STATUS_FIELDS = ['人员状态', '人员状态*', '状态', '状态*']

export function resolvePersonnelStatus(
  idCard: unknown,
  { activeIds, retiredIds, otherIds }: PersonnelIdentitySets,
): PersonnelStatus {
  const key = normalizeIdCardKey(idCard)
  if (activeIds.has(key)) return '在职'
  if (retiredIds.has(key)) return '退休'
  return otherIds.has(key) ? '其他' : '调出'
}

export function isSalaryWorksheetName(name: string): boolean {
  return SALARY_WORKSHEET_NAMES.some((salaryWorksheet) => salaryWorksheet === name)
}

/** Says what people are paid: one row each, or one for each pay batch. */
export function isPayWorksheetName(name: string): boolean {
  return isSalaryWorksheetName(name) || ['乡镇补贴', '绩效工资', '新房补'].includes(name)
}

/** Lists people outside the salary worksheets and shows the status of each. */
export function isPersonnelWorksheet(worksheet: WorksheetDefinition): boolean {
  return (
    !isSalaryWorksheetName(worksheet.name) &&
    findIdCardColumn(worksheet) !== undefined &&
    findStatusColumn(worksheet) !== undefined
  )
}

export function findIdCardColumn(worksheet: WorksheetDefinition): WorksheetColumn | undefined {
  return findColumn(worksheet, (name) => ID_CARD_FIELDS.includes(name))
}

export function findStatusColumn(worksheet: WorksheetDefinition): WorksheetColumn | undefined {
  return findColumn(worksheet, (name) => STATUS_FIELDS.includes(name))
}

export function findNameColumn(worksheet: WorksheetDefinition): WorksheetColumn | undefined {
  return findColumn(worksheet, (name) => name.includes('姓名'))
}

function findColumn(worksheet: WorksheetDefinition, matches: (fieldName: string) => boolean) {
  return getWorksheetLocalColumns(worksheet).find(({ name }) => matches(name))
}
