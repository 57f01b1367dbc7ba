/** Both PCs have recorded the same fact, and a unique key refuses the second record. */

import { isSameName } from '../identity.ts'
import { hasActiveInstallment } from '../reimbursement/ledger.ts'
import { type TableRow, textOf } from '../reimbursement/tables.ts'

const BUSINESS_KEY_CONFLICT_ADVICE: ReadonlyMap<string, string> = new Map([
  [
    'reimbursement_source_item',
    '两台机器各自把同一条差旅登记报了账。请在「已报销发票」页选中其中一个批次，点「撤销该批」，再重新同步。',
  ],
  [
    'reimbursement_batch',
    '两台机器在同一天各自生成了同号批次。请撤销其中一个批次并重新生成报账表，再重新同步。',
  ],
  [
    'temporary_payroll_periods',
    '两台机器各自改了同一个月的校聘工资。请商定以哪台为准，在另一台的校聘工资台账中移除该月全部人员（它尚未同步的版本和报表随之作废），再重新同步；两台都已月结该月的，须重建首次同步。',
  ],
])

type UniqueConstraint =
  { kind: 'index'; indexName: string } | { kind: 'columns'; columns: string[] }

/** Nothing when the database complained about something else. */
export function parseUniqueConstraintError(text: string): UniqueConstraint | undefined {
  const [, subject = ''] = /UNIQUE constraint failed:(.*)/is.exec(text) ?? []
  const [, indexName] = /^\s*index\s+'([^']+)'/i.exec(subject) ?? []
  if (indexName) return { kind: 'index', indexName }
  const columns = subject
    .split(',')
    .map((name) => name.slice(name.lastIndexOf('.') + 1).trim())
    .filter(Boolean)
  return columns.length ? { kind: 'columns', columns } : undefined
}

/**
 * Both PCs read it, and must name the same record to keep, or each clerk deletes his own. For all but
 * invoices that goes by the PC: of two that were entered in different order, each PC hears of another one
 * first, and by the record both might wait.
 */
export function adviseOnTwins(
  table: string,
  own: TableRow,
  incoming: TableRow,
  isKeeper: boolean,
): string | undefined {
  if (table === 'invoice') return adviseOnTwinInvoices(own, incoming)
  if (table === 'bank_account') return nameTwinToKeep('银行账号', own.payee_name, isKeeper)
  if (table === 'account_subject') return nameTwinToKeep('记账科目', own.name, isKeeper)
  if (table === 'reimbursement_batch' || table === 'reimbursement_source_item')
    return `${BUSINESS_KEY_CONFLICT_ADVICE.get(table)}${nameBatchToKeep(own.batch_no, isKeeper)}`
  if (!('姓名' in own)) return undefined
  return isSameName(own.姓名, incoming.姓名)
    ? nameTwinToKeep(table, own.姓名, isKeeper)
    : `证件号码相同，姓名却不同：本机是“${textOf(own.姓名)}”，另一台电脑是“${textOf(incoming.姓名)}”。请核对证件，在写错的那台电脑上改正证件号码或姓名。`
}

function nameTwinToKeep(page: string, name: unknown, isKeeper: boolean): string {
  const twin = `本机「${page}」里${textOf(name)}的这一条`
  // The warning may still stand there when the other PC's record has taken the place of the deleted one.
  return isKeeper
    ? `请保留${twin}，不要删除；另一台电脑同步时会提示怎样处理它的那一条。`
    : `请删除${twin}（以上面括号里的内容为准），只删一次：同步后会收到另一台电脑上的那一条，请核对内容，不要再删。`
}

function nameBatchToKeep(batchNo: unknown, isKeeper: boolean): string {
  // The warning may still stand there when the other PC's batch of that number has arrived.
  return isKeeper
    ? `要撤销的是另一台电脑上的那一批，那台电脑同步时会提示；本机的批次 ${batchNo} 请保留。`
    : `要撤销的是本机的批次 ${batchNo}，只撤销一次：同步后如果还有批次 ${batchNo}，那是另一台电脑的，请保留。`
}

function adviseOnTwinInvoices(own: TableRow, incoming: TableRow): string {
  const [isOwnPaid, isIncomingPaid] = [own, incoming].map(hasActiveInstallment)
  if (isOwnPaid && isIncomingPaid)
    return '两台机器都已为这张发票报账。请先到一体化「直接支付外部数据」核对付了几次，保留已付款的那一条；在另一台机器上撤销它所在的批次，再删除那张发票。'
  const isOwnKept =
    isOwnPaid || (!isIncomingPaid && textOf(own.sync_uid) < textOf(incoming.sync_uid))
  const [kept, deleted] = isOwnKept ? ['本机', '对方机器'] : ['对方机器', '本机']
  const reason = isOwnPaid || isIncomingPaid ? '（已报账）' : ''
  return `这是同一张发票，只保留${kept}上的那一条${reason}：请在${deleted}的「发票登记」里删除这张发票，${kept}上的不要删除。`
}

export function formatBusinessKeyConflictMessage(
  table: string,
  key: readonly { column: string; value: unknown }[],
  advice = BUSINESS_KEY_CONFLICT_ADVICE.get(table),
): string {
  const keyText = key
    .filter(({ column }) => column !== 'sync_uid')
    .map(({ column, value }) => `${column}=${value ?? '空'}`)
    .join('，')
  return [
    `同步导入中止：对方的 ${table} 记录与本机已有记录撞了同一个业务键（${keyText || '业务唯一键'}）。`,
    '两台机器各自记了同一件业务事实，两条都收下就是重复记账，所以这个包整体回滚、一条都不导入。',
    advice ?? '请先在本机撤销或删除其中一条，再重新同步。',
    '处理完再执行一次「同步数据」，这个包会自动重试。',
  ].join('')
}
