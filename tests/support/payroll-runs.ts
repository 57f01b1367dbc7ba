/** The sample month as a generation works it out and stores it. */

import type { Row } from '../../src/main/app/database/index.ts'
import {
  addBackpayAmount,
  buildBackpaySheet,
  newBackpayRow,
} from '../../src/shared/payroll/outputs/backpay.ts'
import { buildInsurancePaymentSheet } from '../../src/shared/payroll/outputs/insurance-payments.ts'
import type {
  InsuranceFinalResult,
  PayrollReportSnapshot,
  ReportRow,
} from '../../src/shared/payroll/outputs/report.ts'
import type { VoucherSheetInput } from '../../src/shared/payroll/outputs/voucher-figures.ts'
import { buildVoucherSheet } from '../../src/shared/payroll/outputs/voucher-sheet.ts'
import { inventIdCard, SCHOOL_UNIT } from './school.ts'

export function sampleFigures(): VoucherSheetInput {
  // The figures hang together, so change one only with its partners. The contributions under
  // `active` (400 + 200 + 100 + 25 + 600) and 15 of tax make 1340, and 6710 less 1340 is the 5370
  // of `actualPay`, which is also the sum of `basicActual` to `retiredHousing`. `byItem` adds up
  // to 2330; with 600 of housing fund twice and the tax that is 3545. In `today`, month 2 is
  // March.
  return {
    unit: { ...SCHOOL_UNIT },
    today: new Date(2025, 2, 10),
    active: {
      基础性绩效: 1500,
      乡镇补贴: 400,
      教龄津贴: 10,
      住房补贴: 300,
      养老保险: 400,
      职业年金: 200,
      医保大病统筹: 100,
      失业保险: 25,
      住房公积金: 600,
    },
    socialSecurity: {
      byItem: {
        '养老保险（个人）': 400,
        '养老保险（单位）': 800,
        '职业年金（个人）': 200,
        '职业年金（单位）': 400,
        '医疗保险（个人）': 100,
        '医疗保险（单位）': 350,
        '失业保险（个人）': 25,
        '失业保险（单位）': 25,
        生育保险: 20,
        工伤保险: 10,
      },
    },
    totalPayable: 6710,
    salaryVoucherInsurance: 1340,
    activeTax: 15,
    actualPay: 5370,
    basicActual: 2160,
    teachingAge: 10,
    ruralTotal: 400,
    housing: 300,
    performance: 1500,
    traffic: 0,
    survivorTotal: 800,
    retiredHousing: 200,
    insuranceTax: 15,
    insuranceVoucherTotal: 3545,
  }
}

/** A row of March 2025 that deducts 15 of tax from the invented person with that number. */
export function sampleBackpayRow(person: number, category?: string): ReportRow {
  // Card and name both come from `person`, so the same number means the same person; 0 is also the
  // one in `sampleFinalDeduction`.
  const row = newBackpayRow(inventIdCard(1990, person), `教师${person}`, 2025, 3, category)
  addBackpayAmount(row, 'taxDeduction', -15)
  return row
}

export function sampleSnapshot(backpayRows = [sampleBackpayRow(0)]): PayrollReportSnapshot {
  // One set of figures feeds the voucher and the insurance sheet, so the two agree. The count in
  // `message` is fixed text and must follow the number of `sheets`.
  const figures = sampleFigures()
  return {
    ok: true,
    message: '已生成 3 张报表预览',
    reconciliation: {
      status: 'passed',
      generatedAt: '2025-03-10T01:00:00.000Z',
      summary: '自动复核通过：6 项关卡已通过',
      checks: [],
      issues: [],
    },
    insuranceOutputAmounts: {},
    sheets: [
      buildVoucherSheet(figures),
      buildBackpaySheet(backpayRows),
      buildInsurancePaymentSheet(figures),
    ],
  }
}

/** A current run of March 2025, ready for `insertRow`. */
export function sampleRunRow(columns: Row = {}, snapshot = sampleSnapshot()): Row {
  // `columns` comes last, so a `report_snapshot` in it wins over `snapshot`.
  return {
    year: 2025,
    month: 3,
    unit_full_name: SCHOOL_UNIT.unitFullName,
    report_snapshot: JSON.stringify(snapshot),
    ...columns,
  }
}

/** Due in March 2025, from the person in service. */
export function sampleFinalDeduction(
  amount: number,
  changes?: Partial<InsuranceFinalResult>,
): InsuranceFinalResult {
  // `changes` replaces whole fields and nothing is worked out again: 50 with `{ amount: 30 }`
  // keeps the key `补扣50` and a detail of 50.
  return {
    key: `补扣${amount}`,
    unitKey: `${SCHOOL_UNIT.unitImportCode}|${SCHOOL_UNIT.unitFullName}`,
    idCard: inventIdCard(1990, 0),
    name: '教师0',
    amount,
    status: 'scheduled',
    executionMonth: '2025-03',
    details: [{ amount, historyDeducted: 0 }],
    ...changes,
  }
}
