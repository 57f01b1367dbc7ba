import { h } from 'vue'
import type {
  TownshipIdCardFill,
  TownshipIdCardIssue,
} from '../../shared/personnel/township-id-cards.ts'

const LISTED_ISSUES = 30
const SEARCHED = '人事信息/在职工资/退休工资'

export function formatTownshipIdCardIssues(fill: TownshipIdCardFill) {
  const { updatedRows, notFoundRows, duplicateRows, conflictRows, issues } = fill
  const hidden = issues.length - LISTED_ISSUES
  return h('div', [
    h(
      'p',
      `身份证号已自动更新 ${updatedRows} 条；查不到 ${notFoundRows} 条，重名 ${duplicateRows} 条，已有不同身份证号 ${conflictRows} 条。`,
    ),
    h(
      'ul',
      { style: 'max-height: 280px; padding-left: 1.5em; overflow-y: auto' },
      issues
        .slice(0, LISTED_ISSUES)
        .map((issue) => h('li', `${issue.name || `第 ${issue.rowId} 行`}：${reasonOf(issue)}`)),
    ),
    hidden > 0 && h('p', `仅显示前 ${LISTED_ISSUES} 条，另有 ${hidden} 条未展示。`),
  ])
}

function reasonOf({ reason, matchedCount }: TownshipIdCardIssue): string {
  if (reason === 'duplicate' && matchedCount === 1)
    return '乡镇补贴中有同名的人，请按本人填写身份证号'
  if (reason === 'duplicate') return `${SEARCHED}中有 ${matchedCount} 个同名不同证件号`
  return reason === 'conflict' ? '已有不同身份证号' : `${SEARCHED}中未查到`
}
