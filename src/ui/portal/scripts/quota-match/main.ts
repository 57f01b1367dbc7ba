import {
  failedSalarySummary,
  type LocalSalarySummary,
} from '../../../../shared/portal/local-summary.ts'
import { visibleDocuments } from '../common/elements.ts'
import { topWindow } from '../common/frames.ts'
import { injectedFromTop, isRunning, whileRunning } from '../common/running.ts'
import { COLOURS } from '../common/status.ts'
import { globalsOf, INSTALLED, injectButton, installTool } from '../common/tool.ts'
import { findAnchor } from './page.ts'
import { VERSION } from './report.ts'
import { type MatchResult, matchQuotas } from './run.ts'

const RECORD = '__salaryQuotaMatch'
const RUNNING = '__salaryQuotaMatchRunning'
const SUMMARY = '__salaryQuotaMatchLocalSummary'
const BUTTON_ID = 'salary-quota-match-btn'

export interface SalaryQuotaMatchOptions {
  autoStart?: boolean
  showPageButton?: boolean
  localSummary?: LocalSalarySummary
}

export default function installSalaryQuotaMatch(options: SalaryQuotaMatchOptions) {
  globalsOf(topWindow())[SUMMARY] =
    options.localSummary ?? failedSalarySummary('宿主程序未传入本地工资汇总')
  const tool = installTool({
    recordGlobal: RECORD,
    timerGlobal: '__salaryQuotaMatchTimer',
    version: VERSION,
    intervalMs: 1500,
    hasTimerInTopFrameOnly: true,
    create: () => createTool(options),
  })
  return options.autoStart ? tool.start() : INSTALLED
}

function createTool({ showPageButton = true }: SalaryQuotaMatchOptions) {
  async function start(): Promise<MatchResult> {
    if (isRunning(RUNNING)) return { ok: false, message: '额度匹配正在运行' }
    return whileRunning(RUNNING, () =>
      matchQuotas(() => globalsOf(topWindow())[SUMMARY] as LocalSalarySummary),
    )
  }

  const injectButtons = injectedFromTop(RECORD, VERSION, () => {
    const onClick = () => start()
    const look = { id: BUTTON_ID, label: '自动额度匹配', colour: COLOURS.warn, onClick }
    for (const page of visibleDocuments()) {
      const anchor = showPageButton && findAnchor(page)
      if (anchor)
        injectButton(page, look, (button) => anchor.before(button)).style.margin = '0 6px 0 0'
      else page.getElementById(BUTTON_ID)?.remove()
    }
  })

  return { start, injectButtons, injectButton: injectButtons }
}
