/** 自动生成凭证 on the portal's page of waiting bills. */

import type { AutoVoucherGenerateRuleLibrary } from '../../../../shared/portal/rules/generation-rules.ts'
import { messageOf } from '../../../../shared/text.ts'
import { reachableDocuments } from '../common/frames.ts'
import { injectedFromTop, isRunning, whileRunning } from '../common/running.ts'
import { createReporter } from '../common/status.ts'
import { INSTALLED, installTool } from '../common/tool.ts'
import { isVoucherGeneratedPage, placeButton } from './page.ts'
import { generateVouchers } from './run.ts'

const MARKER = '[ruzezav-auto-voucher-generate]'
const STATUS_ID = 'ruzezav-auto-voucher-generate-status'
const RECORD = '__ruzezavAutoVoucherGenerate'
const RUN_MARK = '__ruzezavAutoVoucherGenerateRun'

interface Inputs {
  /**
   * Starts a run at once, and the caller then receives its result instead of the note that the
   * tool is installed.
   */
  autoStart?: boolean
  /** Absent when it could not be read. The built-in rules would book under wrong classifications. */
  ruleLibrary?: AutoVoucherGenerateRuleLibrary
}

export default function installAutoVoucherGenerate({ autoStart = false, ruleLibrary }: Inputs) {
  // The date of the rules is part of the version, so a tool installed with older rules can be told
  // from one with newer rules.
  const version = `20260621-auto-voucher-generate-direct-pay-${ruleLibrary?.updatedAt ?? 'default'}`
  const injectButtons = injectedFromTop(RECORD, version, () => {
    // Every reachable document is offered to placeButton, and a press starts the run on the very
    // page that holds the button.
    for (const page of reachableDocuments())
      placeButton(page, isRunning(RUN_MARK), () => startAutoGenerate(page))
  })

  // The page is searched for at the moment of the call, and only if none was given, as with an
  // automatic start.
  async function startAutoGenerate(page = findPage()) {
    if (isRunning(RUN_MARK)) {
      alert('自动生成凭证正在运行，请等待当前任务完成。')
      return { ok: false, reason: 'running' }
    }
    // The button is redrawn inside the marked run so that it shows as busy, and again in finally
    // once the run is over, however it ended.
    return whileRunning(RUN_MARK, () => {
      injectButtons()
      return runReported(page, ruleLibrary)
    }).finally(injectButtons)
  }

  const tool = installTool({
    recordGlobal: RECORD,
    timerGlobal: '__ruzezavAutoVoucherGenerateTimer',
    version,
    intervalMs: 1200,
    hasTimerInTopFrameOnly: true,
    reinstalls: autoStart,
    create: () => ({ injectButtons, injectButton: injectButtons, startAutoGenerate }),
  })
  return autoStart ? tool.startAutoGenerate() : INSTALLED
}

function findPage(): Document {
  // Without such a page the frame's own document is used, so there is still somewhere to show the
  // status.
  return reachableDocuments().find(isVoucherGeneratedPage) ?? document
}

/**
 * Turns an exception from the run into a result with a reason, so callers need to look at ok and
 * not catch.
 */
async function runReported(page: Document, library?: AutoVoucherGenerateRuleLibrary) {
  const reporter = createReporter(MARKER, { id: STATUS_ID, page })
  try {
    // Checked here and not at installation, so the button is still there and a press tells the
    // user what is wrong.
    if (!library)
      throw new Error('没有读取到自动生成凭证规则，未生成任何凭证。请刷新一体化页面后重试。')
    return await generateVouchers(page, library, reporter)
  } catch (error) {
    const reason = messageOf(error)
    reporter.status(`自动生成凭证失败：${reason}`, 'err')
    // A failure stays readable for 15 seconds, then the text goes; the console keeps the whole
    // error with its stack.
    reporter.hideLater(15_000)
    console.error(MARKER, error)
    return { ok: false, reason }
  }
}
