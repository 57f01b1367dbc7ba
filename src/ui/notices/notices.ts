import { errorMessage } from '../../shared/app/error-message.ts'
import type {
  ImportWatcherLogEntry,
  ImportWatcherStatus,
} from '../../shared/import-folder/import-watcher.ts'
import type { WorkflowRunResult } from '../../shared/worksheets/workflows.ts'
import type { MessageKind } from '../kit/index.ts'
import { explainUnplacedFile, summarizeUnplacedFile } from './unplaced-files.ts'

/** An import of the watched folder, or a workflow that needs attention, told in the same members. */
export type ImportNotice = ImportWatcherLogEntry

/** The `worksheetName` of a workflow's notice. */
const WORKFLOW_NOTICE = '工作流'

const LISTED_NOTICES = 12

export function noticeKey({ createdAt, fileName, ok, message }: ImportNotice): string {
  return [createdAt, fileName, ok ? '1' : '0', message].join('|')
}

/** What the watched folder has to tell, newest first. */
export function importNotices({
  logs,
  waiting = [],
}: Pick<ImportWatcherStatus, 'logs' | 'waiting'>): ImportNotice[] {
  const notices = [...waiting, ...logs.filter((log, index) => !isRepeated(log, logs[index - 1]))]
  return notices.map((notice) =>
    notice.ok ? notice : { ...notice, message: errorMessage(notice.message, '') },
  )
}

/** A failure inside an import stands in the log twice: with its worksheet, then without. */
function isRepeated(log: ImportNotice, next: ImportNotice | undefined): boolean {
  if (log.ok || !log.worksheetName || !next || next.ok || next.worksheetName) return false
  return next.fileName === log.fileName && next.message === log.message
}

/** A failure, or an import that leaves somebody's pay to be looked at. */
export function needsAttention({ ok, warnings }: ImportNotice): boolean {
  return !ok || Boolean(warnings?.length)
}

/** What needs attention first, each part in the order given. */
export function listedNotices(notices: readonly ImportNotice[]): ImportNotice[] {
  const others = notices.filter((notice) => !needsAttention(notice))
  return [...notices.filter(needsAttention), ...others].slice(0, LISTED_NOTICES)
}

export function noticeTitle(notice: ImportNotice): string {
  const { fileName, ok, worksheetName } = notice
  return `${worksheetName ?? (ok ? '已处理' : troubleOf(notice))} · ${fileName}`
}

export function noticeText({ importedRows, message, ok, warnings }: ImportNotice): string {
  const reason = summarizeUnplacedFile(message)
  return warnings?.join('；') || reason || (ok ? `导入 ${importedRows} 行` : '导入失败')
}

/** For the button, which has little room. */
export function noticeSummary({ importedRows }: ImportNotice): string {
  return importedRows > 0 ? `已导入 ${importedRows} 行` : '没有新数据'
}

export function noticeDetail(notice: ImportNotice) {
  const { fileName, isWaiting, message, warnings, worksheetName } = notice
  if (warnings?.length)
    return {
      kind: 'warning',
      title: `已导入，请核对：${fileName}`,
      text: warnings.join('\n\n'),
    } as const
  if (worksheetName !== WORKFLOW_NOTICE)
    return {
      kind: isWaiting ? 'warning' : 'error',
      title: `${troubleOf(notice)}：${fileName}`,
      text: explainUnplacedFile(message) || '无详细错误信息',
    } as const
  const pieces = (message || '无详细提醒内容').split('；').map((piece) => piece.trim())
  return {
    kind: 'warning',
    title: `${fileName}详情`,
    text: pieces.filter(Boolean).join('\n'),
  } as const
}

interface Toast {
  kind: MessageKind
  text: string
  shownMs: number
}

export function importToast(notice: ImportNotice): Toast {
  const { fileName, importedRows, isWaiting, message, ok, warnings } = notice
  if (!ok)
    return {
      kind: isWaiting ? 'warning' : 'error',
      text: `${troubleOf(notice)}：${fileName}：${explainUnplacedFile(message)}`,
      shownMs: 7000,
    }
  if (warnings?.length) {
    const text = [`已导入 ${importedRows} 行，请核对：${fileName}`, ...warnings].join('\n')
    return { kind: 'warning', text, shownMs: 15_000 }
  }
  if (importedRows > 0)
    return { kind: 'success', text: `导入成功：${fileName}，${importedRows} 行`, shownMs: 3500 }
  const outcome = message || '已处理，但没有导入新的数据行'
  return { kind: 'info', text: `${fileName}：${outcome}`, shownMs: 3500 }
}

function troubleOf({ isWaiting }: ImportNotice): string {
  return isWaiting ? '稍后自动导入' : '导入失败'
}

/** A run of the monthly payroll may stop to ask the user something. */
interface PayrollRunResult extends WorkflowRunResult {
  monthlyPayrollWriteBack?: {
    requiresConfirmation?: boolean
    requiresIdentityConfirmation?: boolean
  }
}

/** Nothing for a clean run, and for one whose page asks the user itself. */
export function workflowNotice(
  result: PayrollRunResult,
  createdAt: string,
): ImportNotice | undefined {
  const { affectedRows, messages, monthlyPayrollWriteBack, ok, warnings, workflowName } = result
  if (ok && !warnings.length) return undefined
  if (
    monthlyPayrollWriteBack?.requiresConfirmation ||
    monthlyPayrollWriteBack?.requiresIdentityConfirmation
  )
    return undefined
  const message = [...warnings, ...messages].filter(Boolean).join('；')
  return {
    fileName: workflowName,
    worksheetName: WORKFLOW_NOTICE,
    ok: false,
    importedRows: affectedRows,
    message: message || '工作流执行完成，但存在需要处理的提示',
    createdAt,
  }
}
