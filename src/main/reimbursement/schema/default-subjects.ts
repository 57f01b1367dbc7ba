/*
 * Fills the table of account subjects with a built-in list the first time it is found empty. The
 * table must exist already, so this runs after the migrations, on the connection of the caller's
 * transaction.
 */
import { defaultSubjectSummary } from '../../../shared/reimbursement/tables.ts'
import { type Connection, countRows, insertRow } from '../../app/database/index.ts'

/**
 * The position in the list becomes the sort order. Names must differ, as the table holds them
 * unique, but codes may repeat: the last two entries share 30107.
 */
const DEFAULT_ACCOUNT_SUBJECTS: readonly [name: string, deptEcoClass: string][] = [
  ['办公费', '30201'],
  ['印刷费', '30202'],
  ['手续费', '30204'],
  ['水费', '30205'],
  ['电费', '30206'],
  ['邮电费', '30207'],
  ['取暖费', '30208'],
  ['物业管理费', '30209'],
  ['差旅费', '30211'],
  ['因公出国（境）费用', '30212'],
  ['维修（护）费', '30213'],
  ['租赁费', '30214'],
  ['会议费', '30215'],
  ['培训费', '30216'],
  ['公务接待费', '30217'],
  ['专用材料费', '30218'],
  ['被装购置费', '30224'],
  ['专用燃料费', '30225'],
  ['劳务费', '30226'],
  ['委托业务费', '30227'],
  ['工会经费', '30228'],
  ['福利费', '30229'],
  ['公务用车运行维护费', '30231'],
  ['其他交通费用', '30239'],
  ['税金及附加费用', '30240'],
  ['其他商品和服务支出', '30299'],
  ['办公设备购置', '31002'],
  ['班主任费', '30107'],
  ['绩效工资', '30107'],
]

/** Only into an empty table: a subject that the user deleted stays away. */
export function seedAccountSubjects(db: Connection) {
  const count = countRows(db, 'account_subject')
  console.info(`[seed] account_subject count: ${count}`)
  // One remaining row is enough to stop; missing defaults are not filled in singly.
  if (count) return
  // Counting starts at 1, so 办公费 gets `sort_order` 1 and the last of the 29 entries gets 29.
  for (const [index, [name, deptEcoClass]] of DEFAULT_ACCOUNT_SUBJECTS.entries())
    insertRow(db, 'account_subject', {
      name,
      sort_order: index + 1,
      dept_eco_class: deptEcoClass,
      default_summary: defaultSubjectSummary(name),
    })
  console.info(`Seeded ${DEFAULT_ACCOUNT_SUBJECTS.length} subjects`)
}
