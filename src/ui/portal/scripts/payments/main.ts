/*
 * Sends payment records to the portal from the window of its payment page and shows each stage in
 * a status box. The exported function checks the login, gets the page open, saves all rows in one
 * request and then polls the progress until the work is complete. Saving and polling share one
 * progress key, so the key is made once and handed to both. The helpers throw, and a single catch
 * turns their errors into a result with an outcome.
 */
import { ADDING_PATHS } from '../../../../shared/portal/addresses.ts'
import type { PortalPayRecord } from '../../../../shared/reimbursement/portal-records.ts'
import { messageOf } from '../../../../shared/text.ts'
import { fieldOf } from '../common/answers.ts'
import { isTopFrame } from '../common/frames.ts'
import { assertLoggedIn } from '../common/login.ts'
import { MENU_IDS } from '../common/menus.ts'
import { jsonPost } from '../common/requests.ts'
import { outcomeOf, sendFrom, UnknownOutcomeError } from '../common/sending.ts'
import { createReporter, type PortalScriptResult, type StatusKind } from '../common/status.ts'
import { waitFor } from '../common/waiting.ts'
import { assertRowsAccepted, isWorkComplete } from './answers.ts'
import { findPaymentWindow, openPaymentPage, type PageOptions } from './page.ts'
import { PAYMENT_TEXTS } from './texts.ts'

const MENU = `menuid=${MENU_IDS.directPayExternalData}`
const LONGEST_PROGRESS_MS = 60_000

export interface PaymentInputs extends PageOptions {
  kind: keyof typeof PAYMENT_TEXTS
  records: PortalPayRecord[]
  batchNo?: string
}

export interface PaymentResult extends PortalScriptResult {
  recordCount?: number
  opened?: boolean
  batchNo?: string
}

/** Adds the rows to the portal's pending payments. */
export default async function pushPayments(inputs: PaymentInputs): Promise<PaymentResult> {
  const { kind, records, batchNo, openOnly, menuOnly } = inputs
  // Only this kind gives up in an inner frame, and it does so before the reporter exists, so
  // nothing is shown there.
  if (kind === 'direct-pay' && !isTopFrame())
    return { ok: false, skipped: true, reason: 'skip non-top frame' }

  const texts = PAYMENT_TEXTS[kind]
  const reporter = createReporter(texts.marker, { id: texts.boxId })
  // Each ending after this point goes through here, so the box is updated and later hidden
  // whatever the result. Fields from traced() are spread last and win over equal names.
  function end(text: string, shownMs: number, result: PaymentResult): PaymentResult {
    const look: StatusKind = result.ok ? 'ok' : 'err'
    reporter.status(text, look)
    reporter.hideLater(shownMs)
    return { ...result, batchNo, ...reporter.traced() }
  }

  // An empty list is no error with openOnly, since that mode returns before anything is sent.
  if (!records.length && !openOnly)
    return end(texts.noRecords, 5000, { ok: false, reason: '记录为空' })
  try {
    await assertLoggedIn()
    if (!(await openPaymentPage(inputs, texts, reporter))) {
      const reason = menuOnly ? texts.notOpenByMenuReason : texts.notOpenReason
      return end(texts.notOpen, 10_000, { ok: false, reason })
    }
    if (openOnly)
      return end(menuOnly ? texts.openedByMenu : texts.opened, 5000, {
        ok: true,
        recordCount: 0,
        opened: true,
      })

    reporter.status(texts.sending(records.length, batchNo ?? ''))
    const view = windowToSendFrom()
    // The time makes the key new for each push: pushInsurance at 1700000000000 gives
    // progress_key=pushInsurance1700000000000.
    const key = `progress_key=${texts.progressKey}${Date.now()}`
    await saveRows(view, key, records)
    await followProgress(view, key, (text) => reporter.status(texts.marked('⏳', text)))
    return end(texts.done(records.length), 8000, { ok: true, recordCount: records.length })
  } catch (error) {
    const reason = messageOf(error)
    return end(texts.marked('❌', reason), 12_000, { ok: false, reason, outcome: outcomeOf(error) })
  }
}

function windowToSendFrom(): Window {
  const view = findPaymentWindow()
  if (!view)
    throw new Error(
      '已进入预算执行，但没有定位到“直接支付外部数据/直接支付录入”页面，请手动打开该页面后重试。',
    )
  if (typeof view.fetch !== 'function')
    throw new Error('无法在“直接支付外部数据”页面上下文发起推送，请手动打开该页面后重试。')
  return view
}

/**
 * The rows may have reached the server even if the request fails, so a rejection becomes an
 * unknown outcome. A refusal read from the reply is thrown after that catch and keeps its own
 * kind.
 */
async function saveRows(view: Window, key: string, records: PortalPayRecord[]) {
  const reply = await sendFrom(
    view,
    `${ADDING_PATHS.payments}?${MENU}&${key}`,
    jsonPost({ data: JSON.stringify(records) }),
  ).catch((error) => Promise.reject(new UnknownOutcomeError(messageOf(error))))
  assertRowsAccepted(reply)
}

async function followProgress(view: Window, key: string, say: (text: string) => void) {
  const path = `/pay-voucher-server/progress/check?${key}&${MENU}&_=${Date.now()}`
  let percentage = ''
  let words = ''

  async function isComplete() {
    // Each poll has its own ten seconds, so one hanging request can't use up the whole minute. A
    // failed poll counts as not complete and is simply repeated.
    const signal = AbortSignal.timeout(10_000)
    const reply = await sendFrom(view, path, { cache: 'no-store', signal }).catch(() => undefined)
    if (!reply?.answer || !reply.isHttpSuccess) return false
    const value = fieldOf(reply.answer, 'progress_value')
    const text = fieldOf(reply.answer, 'progress_text')
    // Speaks only on a changed value: 30%, 30%, 60% gives two messages.
    if (value && value !== percentage) say(`进度 ${value}：${text}`)
    percentage = value || percentage
    // An empty answer keeps the last known text, which the timeout message below quotes.
    words = text || words
    return isWorkComplete(reply.answer)
  }

  say('服务端处理中...')
  if (await waitFor(isComplete, { timeoutMs: LONGEST_PROGRESS_MS, everyMs: 700 })) return
  // The rows were accepted before polling began, so running out of time doesn't prove that the
  // push failed.
  throw new UnknownOutcomeError(
    `直接支付外部数据处理进度未完成，最后进度：${percentage || '未返回'}${words && `，${words}`}`,
  )
}
