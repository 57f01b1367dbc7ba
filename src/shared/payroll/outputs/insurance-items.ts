import { sumMoney } from '../../money.ts'
import { withoutBlanks } from '../../text.ts'

/** The first rule whose words all occur in an item's name gives its category. */
const CATEGORY_RULES = [
  ['养老保险个人', '养老', '个人'],
  ['养老保险单位', '养老', '单位'],
  ['职业年金个人', '职业年金', '个人'],
  ['职业年金单位', '职业年金', '单位'],
  ['生育保险', '生育'],
  ['医保个人', '医疗', '个人'],
  ['医保个人', '医保', '个人'],
  ['医保单位', '医疗', '单位'],
  ['医保单位', '医保', '单位'],
  ['失业保险个人', '失业', '个人'],
  ['失业保险单位', '失业', '单位'],
  ['工伤保险', '工伤'],
  ['住房公积金个人', '公积金', '个人'],
  ['住房公积金单位', '公积金', '单位'],
  ['个人所得税', '个人所得税'],
  ['个人所得税', '个税'],
] as const

export type InsuranceCategory = (typeof CATEGORY_RULES)[number][0]

/** The category of a declared item; a name that fits none stays as it is. */
export function normalizeInsuranceItemName(itemName: string): string {
  const name = withoutBlanks(itemName)
  const rule = CATEGORY_RULES.find(([, ...words]) => words.every((word) => name.includes(word)))
  return rule?.[0] ?? itemName
}

export function sumSocialItemCategory(
  declaration: { byItem: Record<string, number> } | undefined,
  category: InsuranceCategory,
): number {
  return sumMoney(
    Object.entries(declaration?.byItem ?? {})
      .filter(([itemName]) => normalizeInsuranceItemName(itemName) === category)
      .map(([, amount]) => amount),
  )
}
