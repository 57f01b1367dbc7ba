/** What each travel form says. Where it stands on the paper is the pages' affair. */

import { textOf } from '../reimbursement/tables.ts'
import { hotelNightsOf, roundAmount2, sumAmounts, travelerCountOf } from './edit.ts'
import {
  datePartsOf,
  distinctTexts,
  formatTravelUppercaseAmount,
  joinDistinctUpToThree,
  schoolFormAmountCells,
  schoolFormUppercaseDigits,
  shortPlaceName,
  travelLineDateRange,
  travelMoneyText,
} from './form-values.ts'
import type { TravelDocumentKind } from './print-settings.ts'
import {
  type SettingsBySchool,
  schoolSettingsOf,
  TRAVEL_FEE_FIELDS,
  type TravelLine,
  type TravelRegistration,
  type TravelSchoolSettings,
} from './registration.ts'

export const REIMBURSEMENT_SHEET_LINES = 6
export const SCHOOL_FORM_LINES = 4
/**
 * The half page has exactly four routes. Trips after the fourth slot have no route there but still
 * count for the purposes and the end date.
 */
const ROUTE_SLOTS = 4

/** A trip line, with the number of people in its own registration. */
type Trip = TravelLine & { travelerCount: number }
/** All that one applicant of one school hands in, as one registration. */
type MergedRegistration = Omit<TravelRegistration, 'lines'> & { lines: Trip[] }

export type RegistrationHalfPage = ReturnType<typeof buildRegistrationHalfPage>
export type ReimbursementSheet = ReturnType<typeof buildReimbursementSheet>
export type SchoolExpenseForm = ReturnType<typeof buildSchoolExpenseForm>
export type SchoolAuditForm = ReturnType<typeof buildSchoolAuditForm>
/**
 * Each builder returns its `kind` as a literal, which is how the members of this union are told
 * apart.
 */
export type TravelForm =
  RegistrationHalfPage | ReimbursementSheet | SchoolExpenseForm | SchoolAuditForm

/**
 * The approval form is made once for each registration, in the given order. The other kinds first
 * merge the registrations of an applicant; the audit form then takes them as a whole, the two
 * expense forms in sheets.
 */
export function buildTravelForms(
  kind: TravelDocumentKind,
  registrations: readonly TravelRegistration[],
  settingsBySchool: SettingsBySchool,
  enabledKinds: readonly TravelDocumentKind[],
): TravelForm[] {
  if (kind === 'approval')
    return registrations.map((registration) =>
      buildRegistrationHalfPage(registration, schoolSettingsOf(registration, settingsBySchool)),
    )
  // Beside the school's own form, both run alike, page by page.
  const runsWithSchoolForm = kind === 'school-expense' || enabledKinds.includes('school-expense')
  // Both expense forms must cut the lines at the same places, or page 2 of one would show other
  // trips than page 2 of the other. Ten trips make two sheets of six lines, but three sheets of
  // four once the school's form is enabled.
  const linesPerSheet = runsWithSchoolForm ? SCHOOL_FORM_LINES : REIMBURSEMENT_SHEET_LINES
  return groupTravelLinesByApplicant(registrations).flatMap((merged): TravelForm[] => {
    const settings = schoolSettingsOf(merged, settingsBySchool)
    if (kind === 'school-audit') return [buildSchoolAuditForm(merged, settings)]
    return sheetsOf(merged.lines, linesPerSheet).map((lines, index, sheets) =>
      kind === 'reimbursement'
        ? buildReimbursementSheet(merged, settings, lines)
        : buildSchoolExpenseForm(merged, settings, lines, index + 1, sheets.length),
    )
  })
}

/** At least one sheet, even of nothing. */
export function sheetsOf<Item>(items: readonly Item[], size: number): Item[][] {
  // Seven items at six to a sheet give two sheets, the second with one item. No items still give
  // one empty sheet, so a form is printed for a registration without lines.
  const length = Math.max(1, Math.ceil(items.length / size))
  return Array.from({ length }, (_, index) => items.slice(index * size, (index + 1) * size))
}

function groupTravelLinesByApplicant(
  registrations: readonly TravelRegistration[],
): MergedRegistration[] {
  // The school is part of the key, so people of the same name at two schools stay apart. Groups
  // come in the order in which each first appears.
  const groups = Map.groupBy(registrations, (row) => `${row.school_id}|${row.applicant_name}`)
  return [...groups.values()].map((group) => {
    // The number of people belongs to the registration and would be lost in merging, so each line
    // takes along its own.
    const lines = group.flatMap((row) =>
      row.lines.map((line) => ({ ...line, travelerCount: travelerCountOf(row) })),
    )
    // Head fields such as department and creation date are those of the group's first
    // registration. The amount adds up the registrations' own totals, while the days are added up
    // from the lines.
    return {
      ...group[0],
      total_amount: sumAmounts(group.map(({ total_amount }) => total_amount)),
      total_days: sumAmounts(lines.map(({ days }) => days)),
      lines: sortedByDate(lines),
    }
  })
}

function buildRegistrationHalfPage(
  registration: TravelRegistration,
  settings: TravelSchoolSettings,
) {
  // Sorted first, because the start is read from the first line and the end from the last.
  const lines = sortedByDate(registration.lines)
  const start = datePartsOf(lines[0]?.travel_date)
  // A single trip goes into the second slot and leaves the first blank; two or more fill the slots
  // from the top.
  const slots = lines.length === 1 ? [undefined, ...lines] : lines
  return {
    kind: 'approval' as const,
    title: textOf(settings.approvalTitle).replaceAll('审批', '登记') || '出差登记单',
    unit: registration.unit_name,
    applicant: registration.applicant_name,
    routes: Array.from({ length: ROUTE_SLOTS }, (_, index) => routeOf(slots[index])),
    purposes: joinDistinctUpToThree(purposesOf(lines)),
    start,
    end: datePartsOf(lines.at(-1)?.travel_date) ?? start,
    transport: registration.transport || settings.defaultTransport,
    remark: registration.remark,
    appliedOn: start ?? datePartsOf(registration.submitted_at || registration.created_at),
  }
}

/** The form has no column for meeting fees, so its total can be below what is paid. */
function buildReimbursementSheet(
  merged: MergedRegistration,
  settings: TravelSchoolSettings,
  lines: Trip[],
) {
  // The total is taken out as a number for the amount in words; what remains for the subtotal row
  // are texts. It covers this sheet's lines only.
  const { total, ...subtotal } = reimbursedAmountsOf(lines)
  return {
    kind: 'reimbursement' as const,
    title: settings.reimbursementTitle || '差旅费报销单',
    applicant: merged.applicant_name,
    places: joinDistinctUpToThree(lines.map(({ end_place }) => shortPlaceName(end_place))),
    purposes: joinDistinctUpToThree(purposesOf(lines)),
    rows: lines.map((line) => ({
      date: datePartsOf(line.travel_date),
      ...routeOf(line),
      travelerCount: line.travelerCount,
      ...reimbursedAmountsOf([line]),
    })),
    subtotal,
    totalInWords: formatTravelUppercaseAmount(total),
  }
}

/** Days stand only beside an amount. */
function reimbursedAmountsOf(lines: TravelLine[]) {
  // Adds the named fields over all the lines and rounds once at the end.
  const sumOf = (...fields: (keyof TravelLine)[]) =>
    sumAmounts(lines.flatMap((line) => fields.map((field) => line[field])))
  // The sums stay numbers until the total is made, since their texts are empty for 0.
  const transport = sumOf('transport_fee')
  const hotel = sumOf('hotel_fee')
  const meal = sumOf('meal_allowance')
  // The daily allowance and the city transport share one column: 200 and 30 show as 230, and
  // either is enough to show the days.
  const city = sumOf('allowance_amount', 'city_transport_fee')
  const insurance = sumOf('insurance_fee')
  const ticket = sumOf('ticket_fee')
  // A sum of 0 also stops the `&&` before its days or nights, so both cells stay blank. With a
  // hotel fee, two trips of 3 days without stated nights show 4 nights.
  return {
    transport: travelMoneyText(transport),
    hotelNights: travelMoneyText(hotel && sumAmounts(lines.map(hotelNightsOf))),
    hotel: travelMoneyText(hotel),
    mealDays: travelMoneyText(meal && sumOf('days')),
    meal: travelMoneyText(meal),
    cityDays: travelMoneyText(city && sumOf('days')),
    city: travelMoneyText(city),
    insurance: travelMoneyText(insurance),
    ticket: travelMoneyText(ticket),
    total: sumAmounts([transport, hotel, meal, city, insurance, ticket]),
  }
}

function buildSchoolExpenseForm(
  merged: MergedRegistration,
  settings: TravelSchoolSettings,
  lines: Trip[],
  sheetNumber: number,
  sheetCount: number,
) {
  // The total of this sheet, not of all the applicant's trips, which is why the note names the
  // page when there are several. The amount cells throw for a negative total or one from
  // 10,000,000 up.
  const total = sumAmounts(lines.map(lineTotalOf))
  return {
    kind: 'school-expense' as const,
    title: `${schoolNameOf(merged, settings)}报销单`,
    department: merged.department,
    date: filingDateOf(merged).replace(/^(\d{4})-(\d\d)-(\d\d)$/, '$1 年 $2 月 $3 日'),
    reason: distinctTexts(purposesOf(lines)).join('；'),
    rows: lines.map(schoolTripRowOf),
    totalDigits: schoolFormUppercaseDigits(total),
    totalCells: schoolFormAmountCells(total),
    sheetNote: sheetCount > 1 ? `第 ${sheetNumber} / ${sheetCount} 张（本页金额）　` : '',
  }
}

/**
 * Start and end are the parts of a date split at its hyphens, so index 1 is the month and 2 the
 * day, with leading zeros. A trip from 2024-05-30 over 3 days ends on 06 and 01.
 */
function schoolTripRowOf(line: Trip) {
  const { start, end } = travelLineDateRange(line.travel_date, line.days)
  const moneyOf = (...amounts: number[]) => travelMoneyText(sumAmounts(amounts))
  return {
    startMonth: start[1],
    startDay: start[2],
    endMonth: end[1],
    endDay: end[2],
    ...routeOf(line),
    travelerCount: line.travelerCount,
    days: line.days,
    meal: moneyOf(line.meal_allowance),
    fares: moneyOf(line.transport_fee, line.insurance_fee, line.ticket_fee),
    hotel: moneyOf(line.hotel_fee),
    city: moneyOf(line.allowance_amount, line.city_transport_fee),
    meeting: moneyOf(line.meeting_fee),
    amountCells: schoolFormAmountCells(lineTotalOf(line)),
  }
}

/**
 * One form for all of an applicant's trips, however many sheets the expense form needs. Its amount
 * is the merged registrations' total, not a new sum of the lines.
 */
function buildSchoolAuditForm(merged: MergedRegistration, settings: TravelSchoolSettings) {
  return {
    kind: 'school-audit' as const,
    title: `${schoolNameOf(merged, settings)}财务支出审核监督表`,
    date: filingDateOf(merged),
    subject: settings.reimbursementSubject,
    totalInWords: formatTravelUppercaseAmount(merged.total_amount),
    total: roundAmount2(merged.total_amount).toFixed(2),
    purposes: distinctTexts(purposesOf(merged.lines)).join('；'),
  }
}

/**
 * Adds the allowance and all fee fields afresh instead of reading the stored line amount, so a
 * row's total and the sheet's total rest on the same figures.
 */
function lineTotalOf(line: TravelLine): number {
  return sumAmounts([line.allowance_amount, ...TRAVEL_FEE_FIELDS.map((field) => line[field])])
}

/**
 * Without a line both places are empty texts, which fills the unused route slots.
 */
function routeOf(line?: TravelLine) {
  return {
    from: shortPlaceName(line?.start_place ?? ''),
    to: shortPlaceName(line?.end_place ?? ''),
  }
}

/**
 * Repeats and blanks are still in here; the callers drop them when they join the texts.
 */
function purposesOf(lines: TravelLine[]): string[] {
  return lines.map(({ purpose }) => purpose)
}

/**
 * The first name that is not empty counts: the one in the settings, then the school's, then the
 * unit's.
 */
function schoolNameOf(merged: MergedRegistration, settings: TravelSchoolSettings): string {
  return textOf(settings.unitName || merged.school_name || merged.unit_name)
}

/**
 * The first ten characters are the date of a timestamp such as 2024-05-06 08:30:00. With several
 * registrations it is the first one's.
 */
function filingDateOf({ created_at }: MergedRegistration): string {
  return textOf(created_at).slice(0, 10)
}

/**
 * Sorts a copy, so the registration's own lines keep their order. Dates written as year-month-day
 * sort correctly as text, and trips of the same day stay in the order they had.
 */
function sortedByDate<Line extends TravelLine>(lines: Line[]): Line[] {
  return lines.toSorted((a, b) => textOf(a.travel_date).localeCompare(textOf(b.travel_date)))
}
