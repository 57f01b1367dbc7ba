/*
 * Puts amounts and trip dates of registrations into short texts for display.
 */
import { formatMoneyZh } from '../../shared/money.ts'
import { sumAmounts, toFiniteNumber } from '../../shared/travel-mobile/edit.ts'
import { distinctTexts } from '../../shared/travel-mobile/form-values.ts'
import type { TravelRegistration } from '../../shared/travel-mobile/registration.ts'

/**
 * Takes any value, since amounts may arrive as something other than a number; toFiniteNumber
 * settles that before formatting.
 */
export function moneyText(amount: unknown): string {
  return `¥${formatMoneyZh(toFiniteNumber(amount))}`
}

export function totalText(registrations: readonly TravelRegistration[]): string {
  return moneyText(sumAmounts(registrations.map(({ total_amount }) => total_amount)))
}

export function tripDatesText({ lines }: TravelRegistration): string {
  // Sorted as text, which is the order of time for dates written year first with padded digits.
  // Two or more dates give "first ~ last", one stands alone, none gives an empty text.
  const dates = distinctTexts(lines.map(({ travel_date }) => travel_date)).sort()
  return dates.length > 1 ? `${dates[0]} ~ ${dates.at(-1)}` : (dates[0] ?? '')
}
