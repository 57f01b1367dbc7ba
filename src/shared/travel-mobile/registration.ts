/** A travel registration, as the travel service delivers it and the pages get it. */

import { toTrimmedText } from '../text.ts'

/** In the order in which they are shown and checked. */
export const TRAVEL_FEE_LABELS = {
  transport_fee: '城市间交通费',
  hotel_fee: '住宿费',
  meal_allowance: '伙食补助费',
  city_transport_fee: '市内交通费',
  insurance_fee: '交通保险费',
  ticket_fee: '订（退）票费',
  meeting_fee: '会务费',
}
export type TravelFeeField = keyof typeof TRAVEL_FEE_LABELS
export type TravelFees = Record<TravelFeeField, number>
export const TRAVEL_FEE_FIELDS = Object.keys(TRAVEL_FEE_LABELS) as TravelFeeField[]

export interface TravelLine extends TravelFees {
  /** 0 for a line that was added here. */
  id: number
  application_id: number
  travel_date: string
  start_place: string
  end_place: string
  purpose: string
  days: number
  hotel_nights: number
  /** The daily rate. */
  allowance_standard: number
  allowance_amount: number
  line_amount: number
  sort_order: number
}

/** The service may know further ones. */
export type TravelRegistrationStatus =
  'registered' | 'approved' | 'reimbursed' | 'voided' | 'archived' | (string & {})

export interface TravelRegistration {
  /** The service's, and so the same on both PCs. */
  id: number
  application_no: string
  /** One name or several; the first is paid. */
  applicant_name: string
  unit_name: string
  school_id: number | null
  school_name: string
  school_code: string
  department: string
  transport: string
  traveler_count: number
  remark: string
  status: TravelRegistrationStatus
  created_at: string
  updated_at: string
  submitted_at: string
  total_days: number
  total_amount: number
  lines: TravelLine[]

  local_edited?: boolean
  local_edited_at?: string
  server_changed_since_edit?: false
  /** The version first received, beside a corrected one. */
  registration_original?: TravelRegistration
  voided_at?: string
  batch_no?: string
}

export interface TravelSchoolSettings {
  reimbursementSubject?: string
  approvalTitle?: string
  reimbursementTitle?: string
  defaultTransport?: string
  unitName?: string
}

export type SettingsBySchool = Record<string, TravelSchoolSettings | undefined>

export interface TravelApplications {
  applications: TravelRegistration[]
  settingsBySchool: SettingsBySchool
}

export interface TravelListFilter {
  month?: string
  keyword?: string
}

export interface TravelListResult extends TravelApplications {
  /** Absent when this PC has never pulled. */
  cachePulledAt?: string
  /** The rows are the unit's own either way; `cache` says that the service did not answer. */
  source: 'server' | 'cache'
  offlineReason?: string
}

export type VoidedTravelRegistration = { deleted_at: string } & Pick<
  TravelRegistration,
  'id' | 'application_no' | 'applicant_name' | 'unit_name' | 'total_amount'
>

/** It can be corrected, voided and reimbursed. */
export function isWorkable({ status }: TravelRegistration): boolean {
  return status === 'registered' || status === 'approved'
}

/** How messages name it. */
export function travelNumberOf({ application_no, id }: TravelRegistration): string {
  return String(application_no || id)
}

export function schoolSettingsOf(
  { school_id }: TravelRegistration,
  settingsBySchool: SettingsBySchool,
): TravelSchoolSettings {
  return (school_id != null && settingsBySchool[school_id]) || {}
}

export function matchesTravelListFilter(
  { application_no, applicant_name, unit_name, department, lines }: TravelRegistration,
  filter: TravelListFilter,
): boolean {
  const month = toTrimmedText(filter.month)
  if (month && !lines.some((line) => toTrimmedText(line.travel_date).startsWith(month)))
    return false
  const trips = lines.flatMap((line) => [line.start_place, line.end_place, line.purpose])
  return [application_no, applicant_name, unit_name, department, ...trips]
    .map(toTrimmedText)
    .join('\n')
    .includes(toTrimmedText(filter.keyword))
}
