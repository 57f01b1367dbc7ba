/** The direct payments that wait to be entered, and the quotas that pay them. */

import assert from 'node:assert/strict'
import { defineArea } from '../area.ts'
import { payments } from './payments.ts'

/**
 * Amounts are whole cents, so adding and comparing them is exact.
 */
interface PaymentEntry {
  waiting: { id: string; subject: string; cents: number }[]
  /**
   * A save names its quota by position in this list, so the order must not change.
   */
  quotas: { subject: string; cents: number }[]
  /** The ids of each saved payment's rows. */
  saved: string[][]
  /** How many of the pushed payments have come into the list. */
  pushedCount: number
}

export const paymentEntry = defineArea<PaymentEntry>({
  // Two quotas share a subject, so the subject alone does not identify one. The three payments
  // come to 60,000 cents together, more than the first quota's 50,000 but well within the second's
  // 900,000.
  invent: () => ({
    waiting: [100, 200, 300].map((yuan) => ({
      id: `办公${yuan}`,
      subject: '30201 办公费',
      cents: yuan * 100,
    })),
    quotas: [
      { subject: '30201 办公费', cents: 50_000 },
      { subject: '30201 办公费', cents: 900_000 },
      ...[
        '30108 养老保险',
        '30109 职业年金',
        '30110 医疗保险',
        '30112 其他社会保障缴费',
        '30113 住房公积金',
      ].map((subject) => ({ subject, cents: 100_000_000 })),
    ],
    saved: [],
    pushedCount: 0,
  }),
  routes: [
    {
      path: '/payment-entry/list',
      body: { type: 'json' },
      // Pushed payments are taken over only when the list is asked for.
      answer({ of }, state) {
        // Skips the rows taken over earlier, so none enters twice. This relies on the payments
        // area only adding rows at the end. The subject drops the digits that lead the name and
        // puts the code in front, and rounding turns 19.99 into 1999 cents.
        const pushed = of(payments).rows.slice(state.pushedCount)
        for (const row of pushed)
          state.waiting.push({
            id: `推送${++state.pushedCount}`,
            subject: `${row.dep_bgt_eco_code} ${row.dep_bgt_eco_code_name.replace(/^\d+\s*/, '')}`,
            cents: Math.round(Number(row.pay_sum_amt) * 100),
          })
        return state
      },
    },
    {
      path: '/payment-entry/save',
      body: {
        type: 'json',
        fields: { ids: Array.isArray, quota: Number.isInteger, purchase: '不是政府采购' },
      },
      answer({ body }, state) {
        // A saved payment has left the waiting list, so sending its id again finds too few rows
        // and fails the assertion below.
        const rows = state.waiting.filter(({ id }) => body.ids.includes(id))
        assert.equal(rows.length, body.ids.length, 'saved twice')
        const quota = state.quotas[body.quota]
        const cents = rows.reduce((sum, row) => sum + row.cents, 0)
        // Refused before anything changes, so the payments keep waiting. A sum equal to the quota
        // is accepted and leaves zero.
        if (cents > quota.cents) return { message: '指标余额不足' }
        quota.cents -= cents
        state.waiting = state.waiting.filter((row) => !rows.includes(row))
        state.saved.push(body.ids)
        return { message: '保存成功' }
      },
    },
  ],
})
