/** Gives the runner the real page around it, and starts it whenever something waits in the queue. */

import { onBeforeUnmount, type Ref, watch } from 'vue'
import { api, salaryApi } from '../../bridge.ts'
import { callExclusively, showNotice, showToast } from '../../kit/index.ts'
import { pushPipelineRequest, pushQueue, pushQueueRunning } from '../push-queue.ts'
import { sleep, waitFor, withTimeout } from '../scripts/common/waiting.ts'
import diagnosis from '../scripts/diagnosis/main.ts?script'
import loginCheck from '../scripts/login-check/main.ts?script'
import payments from '../scripts/payments/main.ts?script'
import preflight from '../scripts/preflight/main.ts?script'
import salaryImport from '../scripts/salary-import/main.ts?script'
import sendReview from '../scripts/send-review/main.ts?script'
import voucher from '../scripts/voucher/main.ts?script'
import { activeTab, type PortalView, probeViewReady, waitForBusinessView } from '../tabs.ts'
import { registerPushLogWriter } from '../view-events.ts'
import { createPushLog, type PushLog } from './log.ts'
import { runPortalPushQueue } from './runner.ts'
import type { PushSurroundings, PushView } from './surroundings.ts'

/**
 * Watches the tabs, the queue and the pipeline request, and runs whatever waits, one run at a
 * time. The surroundings are built once and serve all runs; the run number and the relayed labels
 * change with each. A run works on the queue as it stood at its start, then takes just those items
 * out, and that new array wakes the watcher again. The queue must be replaced and not changed in
 * place, or the watcher would not notice. The log it returns also takes lines relayed from the
 * page.
 */
export function usePushQueue(hasTabs: Readonly<Ref<boolean>>): PushLog {
  const pushLog = createPushLog()
  const relayedLabels = new Set<string>()
  let runNumber = 0

  const around: PushSurroundings = {
    core: {
      ...salaryApi,
      markBatchImportPushResult: api.reimbursement.markBatchImportPushResult,
      setTemporaryPayrollVoucherPush: (update) =>
        callExclusively(salaryApi.setTemporaryPayrollVoucherPush, update),
    },
    bundles: {
      diagnosis,
      'login-check': loginCheck,
      payments,
      preflight,
      'salary-import': salaryImport,
      'send-review': sendReview,
      voucher,
    },
    waitForView,
    wait: sleep,
    withTimeout,
    progress: pushLog.progress,
    // Reads runNumber when the entry is made, so a line that the page relays between two runs goes
    // under the last run.
    log: (...entry) => pushLog.appendPushLogEntry(runNumber, ...entry),
    relayedLabels,
    toast: showToast,
    alert: (kind, title, message) => void showNotice(kind, title, message, '知道了'),
  }

  async function runWhatWaits() {
    const [items, request] = [pushQueue.value, pushPipelineRequest.value]
    if (!hasTabs.value || pushQueueRunning.value || (!items.length && !request)) return
    pushQueueRunning.value = true
    runNumber += 1
    relayedLabels.clear()
    try {
      await runPortalPushQueue(around, items, request)
    } finally {
      // What was queued meanwhile stays, and this change of the queue starts its run.
      pushQueue.value = pushQueue.value.filter((item) => !items.includes(item))
      // A request that arrives during a run without one is kept, and starts its own run.
      if (request) pushPipelineRequest.value = undefined
      // Vue defers the watcher until this block has finished, so the run started by the new array
      // already finds the flag false.
      pushQueueRunning.value = false
    }
  }

  watch([hasTabs, pushQueue, pushPipelineRequest], runWhatWaits)
  registerPushLogWriter(({ level, phase, message, scriptLabel }) => {
    if (scriptLabel) relayedLabels.add(scriptLabel)
    around.log(level, phase, message)
  })
  // An empty writer takes over, so that later page messages no longer reach the log of a component
  // that is gone.
  onBeforeUnmount(() => registerPushLogWriter(() => {}))
  return pushLog
}

async function waitForView(timeoutMs: number): Promise<PushView | undefined> {
  const view = await waitForBusinessView(timeoutMs)
  return (
    view && {
      address: activeTab.value?.url ?? '',
      isReady: (timeoutMs) => probeViewReady(view, timeoutMs),
      run: view.run,
      reload: () => reloadAndWait(view),
    }
  )
}

/** The old page answers scripts until the new one has arrived; its time origin tells them apart. */
async function reloadAndWait(view: PortalView) {
  // An error or three seconds of silence gives undefined, which the test below never takes for a
  // new page.
  const readOrigin = () =>
    withTimeout(view.run('performance.timeOrigin'), 3000, '页面没有回应').catch(() => undefined)
  const oldOrigin = await readOrigin()
  await withTimeout(view.reload(), 60_000, '页面没有重新加载')
  // With an old origin of 1000, the answers 1000 and undefined mean waiting and 5000 means the new
  // page has arrived. If the old origin could not be read, the first one that can be read counts
  // as new.
  const isNew = async () => ![undefined, oldOrigin].includes(await readOrigin())
  if (!(await waitFor(isNew))) throw new Error('页面没有重新加载')
}
