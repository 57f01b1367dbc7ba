/*
 * Takes a voucher workbook from base64 to a booked import: login, account set, entry page, import
 * page, template search, upload and a look at the voucher list. The account set is settled before
 * the pages are opened and the file is sent. An error in any of these steps ends up in
 * `pushVoucher`, which turns it into a result with a reason and an outcome instead of throwing.
 * Once the portal has accepted the file nothing sends it again; the list check only adds a line to
 * the final message.
 */
import { recordsIn } from '../../../../shared/json.ts'
import { distinct } from '../../../../shared/lists.ts'
import { ADDING_PATHS } from '../../../../shared/portal/addresses.ts'
import type { TargetUnit } from '../../../../shared/portal/units.ts'
import { messageOf } from '../../../../shared/text.ts'
import { fieldOf, type PortalAnswer } from '../common/answers.ts'
import { assertLoggedIn } from '../common/login.ts'
import { formPost } from '../common/requests.ts'
import {
  fileOf,
  multipartPost,
  outcomeOf,
  sendFrom,
  UnknownOutcomeError,
} from '../common/sending.ts'
import { createReporter, type PortalScriptResult, type Reporter } from '../common/status.ts'
import { sleep } from '../common/waiting.ts'
import { ensureTargetAcctSet } from './account-set.ts'
import { readImportAnswer, TemplateRefusedError } from './answers.ts'
import { LEDGER_MENU, openImportPage, openVoucherEntryPage } from './pages.ts'
import { findTemplates, type Template } from './templates.ts'

const XLSX_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'
const LOOKS_AT_LIST = 4

export interface VoucherInputs {
  fileName: string
  base64: string
  runLabel: string
  targetUnit: TargetUnit
}

/** Books a voucher workbook into the unit's own account set. */
export default async function pushVoucher(
  inputs: VoucherInputs,
): Promise<PortalScriptResult & { response?: PortalAnswer }> {
  const reporter = createReporter('[voucher-push]', { id: 'voucher-push-status' })
  try {
    const response = await importVoucher(inputs, reporter)
    return { ok: true, response, ...reporter.traced() }
  } catch (error) {
    reporter.status(`❌ ${messageOf(error)}`, 'err')
    return { ok: false, reason: messageOf(error), outcome: outcomeOf(error), ...reporter.traced() }
  } finally {
    reporter.hideLater(12_000)
  }
}

async function importVoucher(
  { fileName, base64, runLabel, targetUnit }: VoucherInputs,
  reporter: Reporter,
) {
  // Checked first, so an empty file touches neither the session nor the pages.
  if (!base64) throw new Error('凭证文件为空')
  await assertLoggedIn()
  const file = fileOf(base64, fileName, XLSX_TYPE)
  const account = await ensureTargetAcctSet(targetUnit, reporter)
  reporter.status(`凭证将导入账套：${account.label || '当前一体化会话'}（${account.note}）`)
  await openVoucherEntryPage(reporter)

  const accountLine = `导入账套：${account.label || '默认账套（会话信息未读取到）'}`
  reporter.status(`📤 推送凭证：${runLabel}\n${accountLine} ...`)
  const view = await openImportPage()
  // The templates are found before the upload starts. `findTemplates` throws rather than return an
  // empty list, so `upload` can count on a first entry.
  const imported = await upload(view, file, await findTemplates(view, reporter), reporter)
  const lines = [
    `✅ 凭证导入完成：${runLabel}`,
    imported.detailText,
    accountLine,
    `模板ID：${imported.templateId}`,
    await verifyVoucherListTarget(view, runLabel, account.id),
    `一体化返回：${imported.rawText}`,
  ]
  // Drops empty lines, for example the list check's when the run label names no month.
  reporter.status(lines.filter(Boolean).join('\n'), 'ok')
  return imported.answer
}

/**
 * Tries the templates in order and moves on only after a `TemplateRefusedError`, which means that
 * the portal kept nothing. Any other error might follow a booking, and a second upload could then
 * book the voucher twice. With three candidates and the first refused, the status shows 2/3 next.
 */
async function upload(view: Window, file: File, templates: Template[], { status }: Reporter) {
  // Needs no end condition: each round returns, throws or goes on, and the last template's refusal
  // is thrown.
  for (let attempt = 1; ; attempt++) {
    const { id } = templates[attempt - 1]
    status(
      `⏳ 上传中（服务端处理可能需要 20-30 秒）... 模板ID：${id}，尝试 ${attempt}/${templates.length}`,
    )
    const param = { modelType: '29', displayMode: '0', currentModelId: id, incrementFlag: '1' }
    const post = await multipartPost([
      ['file', file],
      ['file', ''],
      ['param', JSON.stringify(param)],
    ])
    // A connection can break after the portal has received the file, so a failed send counts as an
    // unknown outcome and not as a plain failure.
    const reply = await sendFrom(view, `${ADDING_PATHS.voucher}?${LEDGER_MENU}`, post).catch(
      (error) => Promise.reject(new UnknownOutcomeError(messageOf(error))),
    )
    try {
      return { ...readImportAnswer(reply, id), templateId: id }
    } catch (error) {
      if (!(error instanceof TemplateRefusedError) || attempt === templates.length) throw error
      status(`⚠ 模板ID不可用：${id}，改用下一种参数 ...`, 'warn')
    }
  }
}

/** Only tells what it sees, and never fails: the voucher is in the portal by now. */
async function verifyVoucherListTarget(view: Window, runLabel: string, accountId: string) {
  // A label containing 2025-03 gives 3. Without a match the result is NaN, which fails both
  // comparisons, so the negated range check below catches it together with months such as 13.
  const month = Number(/\d{4}-(\d\d?)/.exec(runLabel)?.[1])
  if (!(month >= 1 && month <= 12)) return ''
  for (let look = 0; look < LOOKS_AT_LIST; look++) {
    // The first look comes at once. Three pauses of 1.8 seconds at most follow, 5.4 seconds in all
    // besides the requests.
    if (look) await sleep(1800)
    // A request that fails or times out becomes undefined; an error thrown here would report an
    // accepted import as failed.
    const reply = await sendFrom(
      view,
      `/gld-account-server/gl/account/loadVoucherPageisQuery?${LEDGER_MENU}`,
      {
        ...formPost({ period: String(month), isModelFlag: 'false' }),
        signal: AbortSignal.timeout(10_000),
      },
    ).catch(() => undefined)
    const rows = recordsIn(reply?.answer?.data)
    if (!rows.length) continue
    const setIds = distinct(rows.map((row) => fieldOf(row, 'set_id')).filter(Boolean))
    // Warns only when both sides are known and the expected set is missing from the rows. If
    // either is unknown, the plain summary is returned.
    return accountId && setIds.length && !setIds.includes(accountId)
      ? `⚠ 凭证列表回查账套异常：当前列表 set_id=${setIds}，会话账套=${accountId}。为避免重复上传，未自动重试，请人工核对。`
      : `凭证列表回查：期间 ${month} 月，读取到 ${rows.length} 条，账套 ${setIds.join() || '未返回'}`
  }
  return '⚠ 导入接口已返回成功，但凭证列表暂未刷新出记录。为避免重复上传，未自动重试，请到一体化导入日志/凭证列表核对。'
}
