/** The three ways in which a value is found by its label. */

import { isLabelWord, linesOf, trimDecorations } from './forms.ts'

export function textAfter(text: string, label: string, length: number): string | undefined {
  const start = text.indexOf(label)
  return start < 0 ? undefined : text.slice(start + label.length, start + label.length + length)
}

/** The first match shortly after a label; the labels are tried in order. */
export function findLabelledValue(text: string, labels: string[], pattern: RegExp, window = 120) {
  const value = labels
    .map((label) => textAfter(text, label, window)?.match(pattern)?.[0])
    .find(Boolean)
  // A minus before an amount is its sign; before anything else, a rule on the form.
  return value && (/^-(?:[¥￥]|[\d,]+\.\d)/.test(value) ? value : trimDecorations(value))
}

/** The rest of the label's line, or the next line when the label stands alone. */
export function findLabelLineValue(text: string, labels: string[]): string | undefined {
  const lines = linesOf(text)
  for (const [index, line] of lines.entries())
    for (const label of labels) {
      const rest = line.startsWith(label) ? trimDecorations(line.slice(label.length)) : undefined
      if (rest) return rest
      if (rest === undefined && !line.endsWith(`${label}:`)) continue
      const next = trimDecorations(lines[index + 1] ?? '')
      if (next && !isLabelWord(next)) return next
    }
}

/** From the earliest start label, which is included, to the nearest end label after it. */
export function sliceBetweenLabels(text: string, starts: string[], ends: string[]) {
  const start = earliestOf(text, starts, 0)
  return start === undefined ? undefined : text.slice(start, earliestOf(text, ends, start + 1))
}

function earliestOf(text: string, labels: string[], from: number): number | undefined {
  const places = labels.map((label) => text.indexOf(label, from)).filter((place) => place >= 0)
  return places.length ? Math.min(...places) : undefined
}
