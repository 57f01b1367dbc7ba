/*
 * Takes a salary review from the open page to the portal. Menu, agency and month are settled
 * first, then the pending rows of both batches are read and their totals checked by
 * preflightReview; nothing is sent before that check passes. Batch 001 goes first and 002 follows
 * only if it has pending rows. Each batch is read again before sending, for its ids, and
 * afterwards, to confirm that nothing is left.
 */
import { formatMoneyZh } from '../../../../shared/money.ts'
import type { LocalSalarySummary } from '../../../../shared/portal/local-summary.ts'
import { messageOf } from '../../../../shared/text.ts'
import { MENU_IDS } from '../common/menus.ts'
import type { Reporter } from '../common/status.ts'
import { resolveAgency } from './agency.ts'
import { type ReviewBatch, type ReviewInterfaces, reviewInterfaces } from './interfaces.ts'
import { preflightReview } from './pre-check.ts'
import type { ReviewUnit } from './unit-tree.ts'

interface Review {
  summary: LocalSalarySummary
  unit: ReviewUnit
  /** 0 lets the page decide. */
  month: number
}

const SENT_BEFORE = '工资已送审过，此后没有人的实发金额改变，无需再送审。'
/** Batch 002 is checked together with 001 or not at all. */
const BY_HAND = '请核对后在一体化手工送审。'

/** Sends batch 001, and 002 if it has pending rows, once their amounts agree with the unit's own. */
export async function sendSalaryToReview(page: Document, review: Review, reporter: Reporter) {
  const { status } = reporter
  const query = new URL(page.URL).searchParams
  const menuid = query.get('menuid') || query.get('moduleid') || MENU_IDS.salaryReview
  const agency = await resolveAgency(page, review.unit, menuid, reporter)
  // Months outside 1 to 12, including the 0 that stands for no choice, are replaced by the page's
  // month.
  const month = review.month >= 1 && review.month <= 12 ? review.month : monthOnPage(page)
  status(`自动送审：读取批次和待送审金额…\n单位：${agency.code} ${agency.name}\n月份：${month}月`)

  const portal = reviewInterfaces(menuid, agency.id, month)
  const batches = await portal.readBatches()
  const [salary, digital] = ['001', '002'].map((code) =>
    batches.find((batch) => batch.code === code),
  )
  if (!salary) throw new Error('未找到 [001]工资 批次，已停止自动送审。')
  const first = await portal.readPending(salary)
  const pending = digital && { batch: digital, ...(await portal.readPending(digital)) }
  // A missing batch 002 and one without pending rows both become undefined here. That also tells
  // preflightReview to use the local 002 figure instead of a pending total.
  const second = pending?.ids.length ? pending : undefined
  // With nothing pending in 001, the run ends well only if 002 is empty too and the remark is
  // exactly ''. A missing remark is not taken as proof that no pay has changed, so it leads to the
  // error, as does any text in it.
  if (!first.ids.length) {
    const { reviewedPayRemark } = review.summary
    if (!second && reviewedPayRemark === '') return { message: SENT_BEFORE, skipped: true }
    const left = second && `[002]数币 还有 ${second.ids.length} 条待送审，${BY_HAND}`
    throw new Error(
      `[001]工资 没有待送审数据，已停止自动送审。${left ?? ''}${reviewedPayRemark ?? ''}`,
    )
  }
  status(
    second
      ? `自动送审：检测到 [002]数币 待送审 ${second.ids.length} 条，将随 [001]工资 一并送审。`
      : '自动送审：未检测到 [002]数币 待送审数据，本次只送 [001]工资。',
  )
  status(preflightReview(review.summary, first.total, second?.total), 'ok')

  await sendOneBatch(portal, salary, reporter)
  if (second)
    await sendOneBatch(portal, second.batch, reporter).catch((cause) => {
      // By now 001 has gone to review, so the message must say so; the bare error would read as if
      // nothing had been sent.
      throw new Error(`${messageOf(cause)}\n[001]工资 已送审；[002]数币 ${BY_HAND}`, { cause })
    })
  const lines = [
    second ? '自动送审完成：' : '自动送审完成（无数币，只送工资）：',
    `[001]工资：${formatMoneyZh(first.total)}`,
    `[002]数币：${second ? formatMoneyZh(second.total) : '无待送审，已跳过'}`,
  ]
  return {
    message: lines.join('\n'),
    batch001Total: first.total,
    batch002Total: second?.total ?? 0,
  }
}

async function sendOneBatch(portal: ReviewInterfaces, batch: ReviewBatch, { status }: Reporter) {
  const { name } = batch
  if (!batch.id) throw new Error(`工资批次缺少 id：${name}`)
  status(`自动送审：读取 ${name} 待送审数据…`)
  // The rows are read afresh, so the ids sent are those pending at this moment.
  const { ids, total } = await portal.readPending(batch)
  if (!ids.length) throw new Error(`${name} 没有待送审数据，已停止自动送审。`)
  status(`自动送审：${name} 送审前校验…\n金额：${formatMoneyZh(total)}`)
  // Sending and reading back share one catch below, so a failure in either is reported as a review
  // that was not completed.
  const sending = portal.send(batch, ids).then(() => portal.readPending(batch))
  const left = await sending.catch((cause) => {
    throw new Error(`${name} 送审没有完成：${messageOf(cause)}`, { cause })
  })
  // Accepted calls alone do not count as success: any row still pending makes this batch fail, and
  // after 001 that also keeps 002 from being sent.
  if (left.ids.length)
    throw new Error(`${name} 已调用送审接口，但待送审列表仍有 ${left.ids.length} 条，请人工复核。`)
  status(`自动送审：${name} 送审成功。`, 'ok')
}

/**
 * The whole value of a text input must look like '3月份' or '12月份'; the first such input wins.
 * Otherwise the current month is used, with 1 added because getMonth counts from 0.
 */
function monthOnPage(page: Document): number {
  const shown = [...page.querySelectorAll('input')]
    .filter(({ type }) => type === 'text')
    .map(({ value }) => /^(\d\d?)月份$/.exec(value.trim())?.[1])
    .find(Boolean)
  return shown ? Number(shown) : new Date().getMonth() + 1
}
