/** The school-hired staff of the invented school. */

import type { Connection } from '../../src/main/app/database/index.ts'
import { readUnitSettings, writeJsonSetting } from '../../src/main/app/settings/index.ts'
import {
  findTemporaryPayrollPeriod,
  readTemporaryPayrollUnitContext,
  saveTemporaryPayrollVersion,
} from '../../src/main/temp-payroll/ledger/index.ts'
import { monthAfter } from '../../src/shared/periods.ts'
import {
  amountOf,
  blankLedgerRow,
  TEMPORARY_AMOUNT_FIELDS,
  zeroFilledLedgerRow,
} from '../../src/shared/temp-payroll/fields.ts'
import type { SchoolHireAccountingPackage } from '../../src/shared/temp-payroll/outputs.ts'
import type { TemporaryRowContent } from '../../src/shared/temp-payroll/row.ts'
import { stampTemporaryAmountSources } from '../../src/shared/temp-payroll/sources.ts'
import type { TestCore } from './core.ts'
import { inventIdCard, inventSchool, type School } from './school.ts'
import type { Cell } from './workbooks.ts'

type Core = Pick<TestCore, 'request'>

const SURNAMES = '韩唐冯董萧程曹袁邓许'
const GIVEN_NAMES = '禾苗川宁岚舟溪桐蔚然'
const POSTS = ['代课教师', '保育员', '门卫', '厨师']

/** For `core.storeSchool`: the unit has school-hired staff, but no ledger yet. */
export function withSchoolHiredStaff(school: School = inventSchool()): School {
  return { ...school, unit: { ...school.unit, hasTemporaryStaff: true } }
}

/**
 * The first earns 3,200, has 465 of insurance and 20 of tax deducted and gets 2,715; the unit bears
 * 921 more. Each further one earns 10 more.
 */
export function inventSchoolHiredStaff(size = 2): TemporaryRowContent[] {
  return Array.from({ length: size }, (_, index) => {
    const row = zeroFilledLedgerRow(blankLedgerRow(index + 1))
    const shares = (pension: number, medical: number) => ({
      'pension-enterprise': pension,
      'medical-basic': medical,
      unemployment: 15,
      housing: 150,
    })
    return {
      ...row,
      name: `${SURNAMES[index % 10]}小${GIVEN_NAMES[(index + Math.floor(index / 10)) % 10]}`,
      idCard: inventIdCard(2002, index),
      jobTitle: POSTS[index % POSTS.length],
      bankAccount: `6200009900${String(index + 1).padStart(9, '0')}`,
      earnings: { ...row.earnings, basicSalary: 3000 + index * 10, otherSalary: 200 },
      personalInsurance: { ...row.personalInsurance, ...shares(240, 60) },
      otherDeductions: { ...row.otherDeductions, personalTax: 20 },
      employerInsurance: {
        ...row.employerInsurance,
        ...shares(480, 240),
        injury: 6,
        maternity: 30,
      },
    }
  })
}

/** Switches school-hired staff on and stores the rows as the month's next version. */
export function storeSchoolHiredMonth(
  db: Connection,
  period: string,
  rows = inventSchoolHiredStaff(),
) {
  writeJsonSetting(db, 'unit', { ...readUnitSettings(db), hasTemporaryStaff: true })
  const unit = readTemporaryPayrollUnitContext(db)
  return saveTemporaryPayrollVersion(db, {
    period,
    expectedVersion: findTemporaryPayrollPeriod(db, unit.unitKey, period)?.import_version ?? 0,
    unit,
    rows: stampTemporaryAmountSources(rows, 'imported', []),
    versionSource: 'import',
    hasManualEdits: false,
    confirmReplaceManualEdits: true,
  })
}

/** The workbook's sheet in the full layout. */
export function schoolHiredSheet(period: string, rows = inventSchoolHiredStaff()): Cell[][] {
  const labels = TEMPORARY_AMOUNT_FIELDS.map(({ label }) => label)
  return [
    ['临时人员工资表'],
    ['所属月份', period],
    ['序号', '姓名', '证件号码', '岗位', '银行账号', ...labels],
    ...rows.map((row, index) => [
      index + 1,
      row.name,
      row.idCard,
      row.jobTitle,
      row.bankAccount,
      ...TEMPORARY_AMOUNT_FIELDS.map((field) => amountOf(row, field)),
    ]),
  ]
}

/** A unit that may make the school-hired voucher. */
export function asDesignatedUnit(school: School = inventSchool()): School {
  const unit = {
    ...school.unit,
    hasTemporaryStaff: true,
    schoolHireUnitName: school.unit.unitFullName,
    schoolHireBudgetProjectCode: '990000250000000000907',
  }
  return { ...school, unit }
}

/** Saves the rows as the month's next version, as the ledger page does. */
export async function saveLedger(core: Core, period: string, rows = inventSchoolHiredStaff()) {
  const { importVersion } = await core.request('temporary-payroll:get-ledger', { period })
  await core.request('temporary-payroll:save-ledger', {
    salary: { period, expectedVersion: importVersion, rows },
  })
}

/** The tax check, then the package for the month after; the ledger keeps its own taxes. */
export async function generatePackage(
  core: Core,
  period: string,
  version = 1,
): Promise<SchoolHireAccountingPackage> {
  const request = { period, version, reportPeriod: monthAfter(period) }
  const { reviewId } = await core.request('temporary-payroll:preview-tax', request)
  return core.request('temporary-payroll:generate-accounting', {
    ...request,
    taxReviewId: reviewId,
    selectedTaxRowIndexes: [],
    confirmUnmatched: true,
  })
}
