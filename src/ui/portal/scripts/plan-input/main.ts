/*
 * Installs the plan input tool: a button on the list page that opens the dialog, and the filling
 * of the batch page from a stored draft. One boot function tries both, and each part checks for
 * itself whether its page is there. Boot runs again after changes to the page, so its steps must
 * bear repetition. Errors are logged or shown and don't leave boot.
 */
import type { PersonnelExpensePlanPrefill } from '../../../../shared/import-folder/personnel-funding.ts'
import { messageOf } from '../../../../shared/text.ts'
import { globalsOf, INSTALLED, injectButton, installTool } from '../common/tool.ts'
import { applyDraftToBatch } from './batch-page.ts'
import { openDialog } from './dialog.ts'
import { VERSION } from './draft.ts'
import type { PlanUnit } from './items.ts'
import { canOpen, findAnchor, MARKER, status } from './page.ts'

const BUTTON_ID = 'salary-plan-input-btn'

export interface SalaryPlanInputOptions {
  showPageButton?: boolean
  prefill?: PersonnelExpensePlanPrefill
  unit?: PlanUnit
}

/** Installed afresh each time, so that the button opens with the newest table. */
export default function salaryPlanInputUserScript(options: SalaryPlanInputOptions) {
  const { boot } = installTool({
    recordGlobal: '__salaryPlanInput',
    timerGlobal: '__salaryPlanInputTimer',
    version: VERSION,
    intervalMs: 2000,
    reinstalls: true,
    // The options are bound here, so a new table reaches the button only through a new
    // installation.
    create: () => createTool(options),
  })
  watchPage(boot)
  return INSTALLED
}

function createTool(options: SalaryPlanInputOptions) {
  const {
    showPageButton = true,
    prefill = { ok: false, rows: [], message: '' },
    unit = { name: '', code: '' },
  } = options

  // Answers with ok and a message when the page is the wrong one, and can be given another table
  // than the installed one.
  function openFromToolbar(given = prefill) {
    if (!canOpen()) return { ok: false, message: '当前页面不是一般用款计划录入列表页' }
    openDialog(given, unit)
    return { ok: true, message: 'opened' }
  }

  function onClick() {
    try {
      openDialog(prefill, unit)
    } catch (error) {
      status(`人员经费录入弹窗打开失败：${messageOf(error)}`, 'err')
      alert(`人员经费录入弹窗打开失败：\n${messageOf(error)}`)
    }
  }

  function placeButton() {
    // The portal may switch pages without a reload, so a button left from the list page is taken
    // away.
    if (!showPageButton || !canOpen()) return document.getElementById(BUTTON_ID)?.remove()
    const look = { id: BUTTON_ID, label: '人员经费录入', onClick }
    const button = injectButton(document, look, (created) => document.body.append(created))
    // Keeps the press from reaching handlers that the portal has on the surrounding elements.
    button.onmousedown = (event) => event.stopPropagation()
    const anchor = findAnchor(button)
    // Moving it every time would wake the observer without end.
    if (anchor && anchor.nextElementSibling !== button) anchor.after(button)
  }

  async function boot() {
    try {
      placeButton()
      await applyDraftToBatch()
    } catch (error) {
      console.error(MARKER, error)
    }
  }

  // injectButtons is boot under a second name, so calling it also tries to apply a draft.
  return { canOpen, openFromToolbar, applyDraftToBatch, boot, injectButtons: boot }
}

/**
 * The observer and its timer are kept on the window so that the next installation can stop them.
 * Otherwise an older boot would keep running beside the new one with its old options.
 */
function watchPage(boot: () => unknown) {
  const globals = globalsOf(window) as {
    __salaryPlanInputObserver?: MutationObserver
    __salaryPlanInputBootTimer?: number
  }
  globals.__salaryPlanInputObserver?.disconnect()
  clearTimeout(globals.__salaryPlanInputBootTimer)
  globals.__salaryPlanInputObserver = new MutationObserver(() => {
    // Each change restarts the wait: changes at 0, 100 and 300 ms lead to one boot at 700 ms, once
    // the page has been quiet for 400.
    clearTimeout(globals.__salaryPlanInputBootTimer)
    globals.__salaryPlanInputBootTimer = window.setTimeout(boot, 400)
  })
  globals.__salaryPlanInputObserver.observe(document, { childList: true, subtree: true })
}
