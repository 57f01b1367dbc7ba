/*
 * Takes a school-hired voucher from the user's confirmation to the portal's push queue. The output
 * is checked, the user is asked, the status is set to queued, and the ticket that comes back
 * supplies the file and the attempt id for the hand-over. A refusal before queueing throws and
 * leaves the status alone; a declined question ends quietly.
 */
import { sixDigitMonth } from '../../../../shared/periods.ts'
import type {
  TemporaryPayrollOutputListItem as Output,
  SchoolHireVoucherPushTicket,
} from '../../../../shared/temp-payroll/outputs.ts'
import { fileNameOf } from '../../../../shared/text.ts'
import { salaryApi } from '../../../bridge.ts'
import { callExclusively, confirmDeed } from '../../../kit/index.ts'
import {
  enqueuePortalPush,
  isPushUnderWay,
  kilobytes,
  whilePreparingPush,
} from '../push/push-hand-off.ts'
import { pushQuestion } from './school-hire-outputs.ts'

/** A voucher that was queued and then not handed to the portal page is marked as failed. */
export async function pushSchoolHireVoucher(
  output: Output,
  outputs: readonly Output[],
): Promise<void> {
  assertNoPushUnderWay()
  if (output.outdated) throw new Error('该校聘凭证已过期，请重新生成')
  if (!output.hasAccountingVoucher) throw new Error('尚未生成校聘记账凭证')
  const ticket = await whilePreparingPush(() =>
    confirmAndQueue(output, pushQuestion(output, outputs)),
  )
  // The user declined, so nothing was queued and there is nothing to mark as failed.
  if (!ticket) return
  try {
    await handOver(output, ticket)
  } catch (error) {
    const { attemptId } = ticket
    // The attempt id ties the mark to this attempt. The error is thrown again afterwards, so the
    // caller can still show it.
    await callExclusively(salaryApi.setTemporaryPayrollVoucherPush, {
      outputId: output.id,
      status: 'failed',
      attemptId,
    })
    throw error
  }
}

async function confirmAndQueue(output: Output, message: string) {
  if (!(await confirmDeed({ title: '推送校聘凭证', message, deed: '确认推送' }))) return undefined
  // Goes with the question in `pushQuestion`, which for a status of success asks whether to push
  // once more.
  const confirmRepeat = output.pushStatus === 'success'
  return callExclusively(salaryApi.setTemporaryPayrollVoucherPush, {
    outputId: output.id,
    status: 'queued',
    confirmRepeat,
  })
}

async function handOver({ id, period }: Output, ticket: SchoolHireVoucherPushTicket) {
  const { fileBase64, fileSize } = ticket
  // Asked a second time because another push may have started since the first check. From here on,
  // each throw makes the caller mark the attempt as failed.
  assertNoPushUnderWay()
  if (!fileBase64 || !fileSize) throw new Error('没有取得经过校验的校聘凭证内容')
  const step = {
    kind: 'voucher',
    fileBase64,
    fileName: fileNameOf(ticket.filePath) || '校聘记账凭证.xlsx',
    label: `${sixDigitMonth(period)}校聘工资`,
    targetUnitFullName: ticket.unitName,
    targetUnitImportCode: ticket.unitImportCode,
    schoolHireOutputId: id,
    schoolHireAttemptId: ticket.attemptId,
  } as const
  // A falsy answer means that nothing joined the queue; it has to become an error, or the voucher
  // would stay queued.
  if (!(await enqueuePortalPush([step], [`校聘凭证 ${kilobytes(fileSize)}`], '校聘凭证推送')))
    throw new Error('校聘凭证没有加入推送队列，请重试')
}

function assertNoPushUnderWay() {
  if (isPushUnderWay()) throw new Error('已有推送任务，请等待完成')
}
