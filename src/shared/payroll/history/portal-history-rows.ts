/*
 * Turns one row of the portal's salary history into the record shape that the history shares with
 * other sources. Each fact is looked up through `FACTS`: first in the column whose title fits,
 * then in the row's own fields, and for most facts at last in the salary type, the agency or the
 * default batch. The columns must belong to the same answer as the row, because their codes are
 * the keys into it.
 */
import type { SalaryExportType } from '../../app/settings.ts'
import type { Period } from '../../periods.ts'
import { toTrimmedText, withoutBlanks } from '../../text.ts'
import {
  DEFAULT_HISTORY_BATCH,
  type HistoryFieldColumn,
  type HistorySalaryRecordInput,
  historyIdCard,
} from './history.ts'
import { firstPresentText, type PortalAgency, type PortalRow } from './portal-history.ts'

/** Where a row tells a fact: in the item column of one of these titles, else in one of the fields. */
const FACTS = {
  name: {
    titles: ['姓名', '人员姓名', '职工姓名', '名称'],
    fields: ['name', 'NAME', '姓名', '人员姓名', '职工姓名'],
  },
  idCard: {
    titles: ['身份证号', '身份证号码', '证件号码', '身份证件号码', '公民身份号码'],
    fields: ['ic_id', 'IC_ID', 'id_card', '证件号码', '身份证号', '身份证号码'],
  },
  category: {
    titles: ['工资类别名称', '工资类别'],
    fields: ['工资类别名称', 'salary_category', 'saltype_name', 'SALTYPE_NAME'],
  },
  batchId: { titles: [], fields: ['salbatch_id', 'salary_batch_id', '工资批次编码'] },
  batchName: { titles: [], fields: ['salbatch_name', 'salary_batch_name', '工资批次名称'] },
  unitCode: { titles: [], fields: ['agency_code', 'unit_code', '单位编码'] },
  unitName: { titles: [], fields: ['agency_name', 'unit_name', '单位名称'] },
}

export function normalizeIntegratedSalaryRow(source: {
  period: Period
  salaryType: SalaryExportType
  agency: PortalAgency
  columns: readonly HistoryFieldColumn[]
  row: PortalRow
}): HistorySalaryRecordInput {
  const { period, salaryType, agency, columns, row } = source
  const fact = ({ titles, fields }: { titles: string[]; fields: string[] }) => {
    const column = findTitledColumn(columns, titles)
    // An empty item cell does not settle the matter; the fields are still tried. Facts without
    // titles find no column and rely on the fields.
    return toTrimmedText(column && row[column.code]) || firstPresentText(row, fields)
  }
  // Name and identity number have no fallback and may stay empty, which `countUnnamedRecords`
  // counts. Where two columns share a name, `values` keeps the later one, while `rawValues` has
  // both under their codes.
  return {
    year: period.year,
    month: period.month,
    salaryTypeId: salaryType.saltype_id,
    salaryCategory: fact(FACTS.category) || salaryType.saltype_name,
    batchId: fact(FACTS.batchId) || DEFAULT_HISTORY_BATCH.batchId,
    batchName: fact(FACTS.batchName) || DEFAULT_HISTORY_BATCH.batchName,
    unitCode: fact(FACTS.unitCode) || agency.agencyCode,
    unitName: fact(FACTS.unitName) || agency.agencyName,
    name: fact(FACTS.name),
    idCard: historyIdCard(fact(FACTS.idCard)),
    values: Object.fromEntries(columns.map(({ code, name }) => [name, row[code] ?? ''])),
    rawValues: { ...row },
  }
}

function findTitledColumn(columns: readonly HistoryFieldColumn[], titles: readonly string[]) {
  const resembles = (name: string) =>
    titles.some((title) => name.includes(title) || title.includes(name))
  // The exact pass covers all columns first, or an earlier 曾用姓名 would be taken for 姓名. An empty
  // column name would resemble any title, so columns need names, as `readItemColumns` ensures.
  return (
    columns.find(({ name }) => titles.includes(withoutBlanks(name))) ??
    columns.find(({ name }) => resembles(withoutBlanks(name)))
  )
}
