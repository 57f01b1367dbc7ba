/** Why a month's insurance does not add up, in the user's words. */

import type { SocialDeclarationRow } from '../payroll/split/declaration.ts'
import {
  type CohortAllocation,
  type CohortGroup,
  type CohortItem,
  type CohortSide,
  sidesOf,
} from '../payroll/split/declaration-cohorts.ts'
import { PAYER_SIDE_LABELS, type PayerSide } from './insurance-kinds.ts'
import type { LargeMedicalDerivation } from './reconciliation.ts'

/**
 * Yields messages in a fixed order: missing lines, headcounts, unclassified lines, absent or
 * unclear months, then amounts by side and by group. The caller counts any yielded text as a
 * failed check, so a clean month must yield nothing.
 */
export function* declarationBlockers(
  { items, groups }: CohortAllocation,
  selected: readonly SocialDeclarationRow[],
  unclassifiedCount: number,
  period: string,
): Generator<string> {
  const sides = items.flatMap((item) =>
    sidesOf(item).map((side) => ({
      ...side,
      label: item.label,
      payer: PAYER_SIDE_LABELS[side.side],
    })),
  )
  const missing = sides
    .filter(({ declaredMissing }) => declaredMissing)
    .map(({ label, payer }) => `${label}（${payer}）`)
  if (missing.length)
    yield `申报文件的当期正常应缴里缺少：${missing.join('、')}。本月有人参保的险种都应当有对应的行，常见原因是漏了人社局、医保局、机关事业养老处中某一家的数据，请确认申报文件是否下全`
  yield* items.flatMap(headcountBlocker)
  if (unclassifiedCount)
    yield `申报文件有 ${unclassifiedCount} 行认不出险种或缴费方，必须先确认归属`
  if (!selected.length) yield `申报文件未找到${period}的申报行，请补充本期依据`
  // The caller has already dropped lines that lie wholly outside the month, so this catches blank,
  // reversed or longer spans. With period 2024-02, a line from 2024-01 to 2024-02 is named because
  // its amount cannot be split by month.
  const unclear = selected.filter((row) => row.periodStart !== period || row.periodEnd !== period)
  if (unclear.length)
    yield `社保申报第${unclear.map(({ rowIndex }) => rowIndex).join('、')}行期间不明确或跨期，无法分离${period}金额，请核实本期依据`

  // A negative share is reported in place of its difference, so one side never gives both
  // messages. A side is reported as unmatched only when matched is exactly false; a group below is
  // reported for any falsy value.
  for (const { label, payer, ...side } of sides)
    if (side.negative)
      yield `「${label}」${payer}分摊为负 ${side.active}：临时侧金额大于申报，先查临时工资表`
    else if (side.matched === false) yield `「${label}」${payer}${differenceText(side)}`
  for (const group of groups) if (!group.matched) yield `「${group.label}」${differenceText(group)}`
}

/**
 * A rate of 0 on a derived amount takes precedence over the rate comparison.
 * rateMatchesDeclaration is undefined when the declaration gives no headcount, and then no
 * mismatch is claimed.
 */
export function* largeMedicalBlockers(
  derivation: LargeMedicalDerivation,
  partlyFilledSides: readonly PayerSide[],
): Generator<string> {
  const { source, rate, rateMatchesDeclaration, declaredUnitPrice } = derivation
  if (source === 'derived' && !rate)
    yield '临时人员工资表没有大额医疗列，而单位设置里的「大额医疗互助每人每月标准」是 0，无法推算'
  else if (source === 'derived' && rateMatchesDeclaration === false)
    yield `大额医疗标准对不上：设置里是每人每月 ${rate} 元，而申报文件反算出 ${declaredUnitPrice} 元，请先核实并改设置`
  for (const side of partlyFilledSides)
    yield `大额医疗${PAYER_SIDE_LABELS[side]}金额仅部分人员有来源，当前展示已填小计；请补齐缺失人员金额后重新核对`
}

/**
 * Conflicting counts within the declaration suppress the comparison with staff numbers, which
 * would have no single declared count to rest on.
 */
function headcountBlocker(item: CohortItem): string[] {
  const {
    label,
    headcountConflict,
    declaredHeadcount,
    activeHeadcount = 0,
    temporaryHeadcount,
  } = item
  if (headcountConflict)
    return [`「${label}」申报各行人数不一致（${headcountConflict.join('、')}），先核实申报文件`]
  return item.headcountMatched === false
    ? [
        `「${label}」人数对不上：申报 ${declaredHeadcount} 人，在职 ${activeHeadcount} 人 + 临时 ${temporaryHeadcount} 人`,
      ]
    : []
}

function differenceText({ difference, declared, active, temporary }: CohortSide | CohortGroup) {
  return `差额 ${difference}：申报 ${declared}，在职 ${active} + 临时 ${temporary}`
}
