import {
  planTownshipIdCards,
  type TownshipIdCardFill,
} from '../../shared/personnel/township-id-cards.ts'
import type { Connection } from '../app/database/index.ts'
import { refreshPersonnelStatusesIn } from '../worksheets/identity/index.ts'
import { buildNameToIdCardCandidates } from '../worksheets/import/index.ts'
import { fieldWriter, readFieldTable } from './tables.ts'

export function fillTownshipIdCardsByHrName(db: Connection): TownshipIdCardFill {
  const township = readFieldTable(db, '乡镇补贴')
  if (!township.fields.includes('身份证号')) throw new Error('缺少字段：身份证号')
  const { fills, result } = planTownshipIdCards(township.rows, buildNameToIdCardCandidates(db))
  const writer = fieldWriter(db, township.name)
  for (const { rowId, idCard } of fills) writer.update(rowId, { 身份证号: idCard })
  if (fills.length) refreshPersonnelStatusesIn(db)
  return result
}
