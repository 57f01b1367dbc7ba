/**
 * Turns amounts written in Chinese numerals into texts with two decimals. The whole yuan are
 * summed unit by unit, while 角 and 分 are each read from the digit just before them.
 */
const DIGITS = ['零〇', '壹一', '贰二两', '叁三', '肆四', '伍五', '陆六', '柒七', '捌八', '玖九']
const UNITS: Record<string, number> = {
  拾: 10,
  十: 10,
  佰: 100,
  百: 100,
  仟: 1000,
  千: 1000,
  万: 10_000,
  亿: 100_000_000,
}

/** 壹佰壹拾叁圆整 is "113.00" and 伍角 "0.50"; nothing without a unit of money. */
export function parseChineseCapitalAmount(text: string): string | undefined {
  if (!/[圆元角分]/.test(text)) return undefined
  const [fraction, yuan = ''] = text
    .split('整')[0]
    .split(/[圆元]/)
    .reverse()
  // A missing 角 or 分 gives 0, so 零元捌分 becomes 0.08.
  const digitBefore = (unit: string) => digitOf(fraction[fraction.indexOf(unit) - 1]) ?? 0
  return `${parseChineseNumeral(yuan)}.${digitBefore('角')}${digitBefore('分')}`
}

function parseChineseNumeral(text: string): number {
  let total = 0
  let section = 0
  let digit = 0
  for (const character of text) {
    const unit = UNITS[character]
    if (!unit) digit = digitOf(character) ?? digit
    else if (unit < 10_000) section += (digit || 1) * unit
    else {
      // 万 and 亿 multiply all that was gathered since the last such unit: 拾伍万 is (10 + 5) × 10000.
      total += (section + digit) * unit
      section = 0
    }
    // Otherwise 伍拾 would count its 5 again and give 55.
    if (unit) digit = 0
  }
  return total + section + digit
}

function digitOf(character: string | undefined): number | undefined {
  const digit = DIGITS.findIndex((spellings) => character && spellings.includes(character))
  return digit < 0 ? undefined : digit
}
