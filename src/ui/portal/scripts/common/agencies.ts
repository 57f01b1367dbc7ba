/*
 * Brings the portal's many spellings of a unit into the one `Agency` shape. Rows of the unit list
 * go through `agenciesOfList`, while `readLoginAgency` draws a unit from what the portal says
 * about the login. A field that isn't found becomes an empty string, so callers test for that and
 * not for undefined.
 */
import { recordsIn } from '../../../../shared/json.ts'
import { fieldOf, type PortalAnswer, recordOf } from './answers.ts'
import { loginPaths } from './login.ts'
import { MENU_IDS } from './menus.ts'
import { tryRead } from './requests.ts'
import { SALARY_SESSION_PATH } from './salary-module.ts'
import { joinCodeAndName } from './units.ts'

export const AGENCY_LIST_PATH =
  '/sal-query-pro-server/salaryQueryController/getAllAgencyHN?ele_code=Agency&judge=1'

/** A unit as the salary module knows it. */
export interface Agency {
  agency_id: string
  agency_code: string
  agency_name: string
}

export function agencyLabel({ agency_code, agency_name }: Agency): string {
  return joinCodeAndName(agency_code, agency_name)
}

function agencyOfRow(row: PortalAnswer): Agency {
  return {
    agency_id: fieldOf(row, 'id', 'ID', 'agency_id', 'agencyId'),
    agency_code: fieldOf(row, 'CODE', 'code', 'agency_code', 'agencyCode'),
    agency_name: fieldOf(row, 'NAME', 'name', 'CODENAME', 'agency_name', 'agencyName'),
  }
}

/**
 * The login is looked for under `data`, then `user`, then in the answer itself. `userCode` and
 * `code` stand last, so they count only when no field of a unit's code is filled. A code like
 * `123-0101` becomes `123`; elsewhere in the code `0101` stays.
 */
function agencyOfLogin(answer: PortalAnswer | undefined): Agency {
  const login = recordOf(answer?.data) ?? recordOf(answer?.user) ?? answer
  const ids = ['agency_id', 'agencyId', 'orgId', 'org_id', 'belongOrgId', 'belong_org_id']
  const codes = ['agency_code', 'agencyCode', 'orgCode', 'org_code', 'budgetUnitCode', 'unitCode']
  const names = ['agency_name', 'agencyName', 'orgName', 'org_name', 'unitName', 'name']
  return {
    agency_id: fieldOf(login, ...ids),
    agency_code: fieldOf(login, ...codes, 'userCode', 'code').replace(/-0101$/, ''),
    agency_name: fieldOf(login, ...names),
  }
}

/**
 * Rows without an id are dropped; a missing code or name is let through.
 */
export function agenciesOfList(answer: PortalAnswer): Agency[] {
  return recordsIn(answer.data)
    .map(agencyOfRow)
    .filter(({ agency_id }) => agency_id)
}

/** For a login without a list of units: the first of the portal's three words on it that will do. */
export async function readLoginAgency(
  willDo: (agency: Agency) => unknown,
  menuid = MENU_IDS.salary,
) {
  // Asked one after another, so later paths cost no request once an agency will do. A path without
  // an answer still yields an agency of empty strings, which `willDo` has to turn down. If none
  // will do, the result is undefined.
  for (const path of [`${SALARY_SESSION_PATH}?menuid=${menuid}`, ...loginPaths()]) {
    const agency = agencyOfLogin(await tryRead(path))
    if (willDo(agency)) return agency
  }
}
