/*
 * Carries a registration into the correction form and the form's values back into checked content.
 * editFormOf makes the starting values, lineAfter supplies a further trip line, and previewOf
 * yields either the content or the reason why it cannot be accepted.
 */
import { formatLocalDate } from '../../shared/dates.ts'
import { messageOf } from '../../shared/text.ts'
import {
  feesOf,
  hotelNightsOf,
  normalizeTravelEdit,
  type TravelEdit,
  type TravelEditContent,
  type TravelEditLine,
  toFiniteNumber,
  travelerCountOf,
} from '../../shared/travel-mobile/edit.ts'
import type { TravelRegistration } from '../../shared/travel-mobile/registration.ts'

export function editFormOf(row: TravelRegistration): TravelEdit {
  const { applicant_name, department, transport, remark } = row
  // The lines are new objects, so typing in the form leaves the loaded registration untouched.
  // Days, allowance and fees become finite numbers for the number inputs.
  const lines = row.lines.map((line) => ({
    travel_date: line.travel_date,
    start_place: line.start_place,
    end_place: line.end_place,
    purpose: line.purpose,
    days: toFiniteNumber(line.days),
    hotel_nights: hotelNightsOf(line),
    allowance_standard: toFiniteNumber(line.allowance_standard),
    ...feesOf(line, toFiniteNumber),
  }))
  return {
    applicant_name,
    department,
    transport,
    traveler_count: travelerCountOf(row),
    remark,
    lines,
  }
}

/** The trip goes on from where the last line ended. */
export function lineAfter(last?: TravelEditLine): TravelEditLine {
  // After a line from A to B the new one starts at B with the same date and purpose. Without a
  // former line it starts today with empty places.
  return {
    travel_date: last?.travel_date ?? formatLocalDate(new Date()),
    start_place: last?.end_place ?? '',
    end_place: '',
    purpose: last?.purpose ?? '',
    days: 1,
    hotel_nights: 0,
    allowance_standard: 0,
  }
}

export function previewOf(
  form: TravelEdit,
  row: TravelRegistration,
): { content?: TravelEditContent; fault?: string } {
  // normalizeTravelEdit throws on input it does not accept. That is ordinary while the user is
  // typing, so the message is returned to be shown instead of being thrown on.
  try {
    return { content: normalizeTravelEdit(form, row) }
  } catch (error) {
    return { fault: messageOf(error) }
  }
}
