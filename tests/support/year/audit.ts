/** Holds what the program and the portal have against the year's own books. */

import assert from 'node:assert/strict'
import type { Period } from '../../../src/shared/periods.ts'
import type { TestCore } from '../core.ts'
import { payments } from '../portal/areas/payments.ts'
import { salary } from '../portal/areas/salary.ts'
import { salaryImport } from '../portal/areas/salary-import.ts'
import { salaryReview } from '../portal/areas/salary-review.ts'
import { voucherImport } from '../portal/areas/voucher-import.ts'
import type { TestPortal } from '../portal/index.ts'
import { centsOf } from '../portal/uploads.ts'
import type { School } from '../school.ts'
import {
  addUp,
  CONTRIBUTIONS,
  EARNINGS,
  type Month,
  type Payslips,
  paymentsOf,
  payslipsOf,
  schoolHiredPayslipsOf,
  vouchersOf,
} from './books.ts'

/**
 * Sets each month's results, in the core's tables and in the portal's lists, against the figures
 * that books.ts computes for that month. The two table checks read rows by SQL and keep nothing
 * between calls. followPortal carries a payroll from month to month: openMonth has to run first in
 * a month, because it empties the portal's lists, and vouchers and payments are checked once they
 * have been uploaded. Amounts are compared in whole cents.
 */
type Row = Record<string, unknown>

export async function assertSalaryTables(pc: TestCore, month: Month) {
  const rows: Row[] = []
  for (const table of ['在职工资', '退休工资', '其他工资'])
    rows.push(...(await pc.sql(`SELECT * FROM ${table}`)))
  assert.deepEqual(payslipsIn(rows), payslipsOf(month))
  // Matching pay alone would let a row of an earlier month pass, so each row's own period is
  // checked too.
  for (const row of rows)
    assert.deepEqual({ year: Number(row.业务年度), month: Number(row.月份) }, month.period)
}

export async function assertSealedHistory(pc: TestCore, month: Month) {
  const records = await pc.sql(
    `
    SELECT values_json
    FROM history_salary_records JOIN history_salary_periods AS period ON period.id = period_id
    WHERE sealed AND year = ? AND month = ?`,
    month.period.year,
    month.period.month,
  )
  assert.deepEqual(payslipsIn(records.map(({ values_json }) => JSON.parse(values_json))), {
    ...payslipsOf(month),
    ...schoolHiredPayslipsOf(month),
  })
}

/**
 * The portal through the months. It knows a person's pay only from the first month and from what
 * the program has uploaded since.
 */
export function followPortal(portal: TestPortal, { rows }: School) {
  const payroll = new Map<string, Row>(
    [...rows.在职工资, ...rows.退休工资, ...rows.其他工资].map((row) => [`${row.证件号码}`, row]),
  )
  const uploads = portal.of(salaryImport)
  // Lays the uploads over a copy of the payroll row in their order, so a later upload wins field
  // by field and the payroll itself stays as it was.
  const currentRow = (idCard: string): Row =>
    Object.assign(
      { ...payroll.get(idCard) },
      ...uploads.amounts.filter((row) => row.证件号码 === idCard),
    )

  function standingPayOf(idCard: string) {
    const centsIn = (fields: string[]) => centsOf(fields.map((field) => currentRow(idCard)[field]))
    return centsIn(EARNINGS) - centsIn(CONTRIBUTIONS)
  }

  return {
    /** Who is hired or retires is registered there by name, without any pay. */
    openMonth({ month }: Period, registered: readonly { name: string; idCard: string }[] = []) {
      // Has to come before the lists are emptied: currentRow reads uploads.amounts, and last
      // month's changes would be lost.
      for (const idCard of payroll.keys()) payroll.set(idCard, currentRow(idCard))
      for (const { name, idCard } of registered) payroll.set(idCard, { 姓名: name })
      const review = portal.of(salaryReview)
      const { lines } = portal.of(voucherImport)
      for (const list of [
        uploads.amounts,
        uploads.backpay,
        portal.of(payments).rows,
        lines,
        review,
      ])
        list.length = 0
      portal.of(salary).month = month
      for (const idCard of payroll.keys())
        review.push({
          id: review.length + 1,
          batchId: '1',
          idCard,
          // Computed on reading, so amounts uploaded after the month was opened count.
          get netPay() {
            return standingPayOf(idCard) / 100
          },
        })
    },

    assertVouchers(month: Month) {
      const lines = portal.of(voucherImport).lines.map(({ cells }) => cells)
      // Each line gives a debit and a credit entry, and addUp drops the one that is zero: 12000
      // cents of debit on account 500101 in voucher 1 leave only '1 借 500101'.
      const booked = lines.flatMap(([, , number, account, , debit, credit]): [string, number][] => [
        [`${number} 借 ${account}`, centsOf([debit])],
        [`${number} 贷 ${account}`, centsOf([credit])],
      ])
      assert.deepEqual(addUp(booked), vouchersOf(month))
      for (const [number, own] of Map.groupBy(lines, (cells) => cells[2])) {
        const [debit, credit] = [5, 6].map((column) => centsOf(own.map((cells) => cells[column])))
        assert.equal(debit, credit, `voucher ${number}`)
      }
    },

    assertPayments(month: Month) {
      const sent = portal.of(salaryReview).filter(({ isSent }) => isSent)
      const salaries = sent.map(({ idCard }) => {
        // Standing pay leaves out back pay and tax, which the net in the books takes in, so the
        // cells from the sixth on must make up the difference: with 300 yuan of back pay and 45 of
        // tax, 25500 cents.
        const backpay = uploads.backpay.filter(([id]) => id === idCard).flatMap((r) => r.slice(5))
        return [payroll.get(idCard)?.姓名, standingPayOf(idCard) + centsOf(backpay)]
      })
      const due = Object.entries(payslipsOf(month)).map(([name, { net }]) => [name, net])
      assert.deepEqual(Object.fromEntries(salaries), Object.fromEntries(due))
      const { rows } = portal.of(payments)
      assert.deepEqual(
        addUp(rows.map((row) => [row.payee_acct_no, centsOf([row.pay_sum_amt])])),
        paymentsOf(month),
      )
    },
  }
}

function payslipsIn(rows: readonly Row[]): Payslips {
  const payslips = rows.map((row) => [
    row.姓名,
    {
      gross: centsOf([row.应发工资 ?? row.应发工资小计]),
      net: centsOf([row.实发合计 ?? row.实发工资]),
    },
  ])
  // The result is keyed by name, so a second row for a person would silently replace the first.
  assert.equal(new Map(rows.map((row) => [row.姓名, row])).size, rows.length, 'paid twice')
  return Object.fromEntries(payslips)
}
