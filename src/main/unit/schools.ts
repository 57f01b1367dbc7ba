import type { UnitSettings } from '../../shared/app/settings.ts'
import { toTrimmedText } from '../../shared/text.ts'
import { now } from '../app/clock.ts'
import { type Connection, insertRow } from '../app/database/index.ts'
import { readSchoolDirectory } from './school-directory.ts'

/** Fills 学校对照表 while it is empty; what the user keeps there is never touched. */
export function seedSchoolDirectory(db: Connection) {
  if (db.get('SELECT 1 FROM 学校对照表 LIMIT 1')) return
  const time = now().toISOString()
  for (const school of readSchoolDirectory().schools ?? [])
    insertRow(db, '学校对照表', {
      单位名称: school.unitName,
      单位预算编码: school.budgetCode,
      学段: school.stage,
      协议号: school.agreementNumber,
      功能科目: school.functionCode,
      md_created_at: time,
      md_updated_at: time,
    })
}

/** What the directory knows of the unit with this budget code; nothing when it has none. */
export function resolveSchoolUnitSettings(
  db: Connection,
  code: string,
): Partial<UnitSettings> | undefined {
  const unitImportCode = normalizeBudgetCode(code)
  if (!unitImportCode) return undefined
  const school = db.get<Record<'单位名称' | '学段' | '协议号' | '功能科目', string | null>>(
    `
    SELECT 单位名称, 学段, 协议号, 功能科目
    FROM 学校对照表
    WHERE 单位预算编码 = ?
    ORDER BY id
    LIMIT 1`,
    [unitImportCode],
  )
  if (!school) return undefined

  return {
    unitFullName: school.单位名称?.trim() ?? '',
    unitImportCode,
    schoolLevel: schoolLevel(school.学段 ?? ''),
    functionCode: school.功能科目 ?? '',
    ...suppliedPayees(school.协议号),
  }
}

/** What nobody has supplied is left out, so that the form keeps what the user has typed. */
function suppliedPayees(agreementNumber: string | null): Partial<UnitSettings> {
  const { withholding, housing } = readSchoolDirectory().payees ?? {}
  const payees = {
    socialPayeeName: withholding?.name,
    socialPayeeBank: withholding?.bank,
    socialPayeeAccount: agreementNumber,
    taxPayeeSameAsSocial: Boolean(withholding?.name || withholding?.bank || agreementNumber),
    taxPayeeName: withholding?.name,
    taxPayeeBank: withholding?.bank,
    taxPayeeAccount: agreementNumber,
    housingPayeeName: housing?.name,
    housingPayeeBank: housing?.bank,
    housingPayeeAccount: housing?.account,
  }
  return Object.fromEntries(Object.entries(payees).filter(([, value]) => value))
}

/** Workbooks drop the leading zeros of a code that they take for a number. */
function normalizeBudgetCode(code: string): string {
  const trimmed = toTrimmedText(code)
  return /^\d+$/.test(trimmed) ? trimmed.padStart(6, '0') : trimmed
}

function schoolLevel(stage: string): string {
  if (stage.includes('小学')) return '小学教育'
  return stage.includes('中学') ? '初中教育' : stage
}
