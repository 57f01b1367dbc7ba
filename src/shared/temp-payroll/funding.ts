/*
 * Turns an unknown value into complete funding settings, three texts for each of three parts. It
 * starts from a blank record and overwrites it part by part, so whatever is left out reads as an
 * empty text, while a value of the wrong type throws.
 */
import { isRecord } from '../json.ts'

const PARTS = ['salary', 'insurance', 'housing'] as const
const ATTRIBUTES = ['fundNature', 'budgetProject', 'paymentChannel'] as const

/** Out of which funds a month's salary, insurance and housing fund are paid. */
export type TemporaryPayrollFunding = Record<
  (typeof PARTS)[number],
  Record<(typeof ATTRIBUTES)[number], string>
>

function emptyTemporaryFundingSettings(): TemporaryPayrollFunding {
  // Called once per part, so that the three do not share one object.
  const empty = () => ({ fundNature: '', budgetProject: '', paymentChannel: '' })
  return { salary: empty(), insurance: empty(), housing: empty() }
}

export function parseTemporaryPayrollFunding(value: unknown): TemporaryPayrollFunding {
  const funding = emptyTemporaryFundingSettings()
  if (value === null || value === undefined) return funding
  if (!isRecord(value)) throw new Error('临时工资资金归属格式无效')
  for (const part of PARTS) {
    const { [part]: given = {} } = value
    if (!isRecord(given)) throw new Error(`临时工资 ${part} 资金归属格式无效`)
    for (const attribute of ATTRIBUTES) {
      // The default covers only an absent or undefined text; null is refused below.
      const { [attribute]: text = '' } = given
      if (typeof text !== 'string')
        throw new Error(`临时工资 ${part}.${attribute} 资金字段格式无效`)
      funding[part][attribute] = text.trim()
    }
  }
  return funding
}
