/*
 * Keeps the list of workflows and the key of the one being run, and runs a workflow on request.
 * Records are reloaded after a run that came back, with or without warnings, since it may have
 * changed them.
 */
import { ref, shallowRef } from 'vue'
import type { WorkflowSummary } from '../../shared/worksheets/workflows.ts'
import { salaryApi } from '../bridge.ts'
import { callExclusively, callInBackground, showError, showToast } from '../kit/index.ts'
import { recordWorkflowNotice } from '../notices/index.ts'
import { loadWorksheetRecords } from './page-state.ts'

export const workflows = shallowRef<WorkflowSummary[]>([])
/** Empty while none runs. */
export const workflowRunningKey = ref('')

export async function loadWorkflows(): Promise<void> {
  workflows.value = await callInBackground(salaryApi.listWorkflows)
}

export async function runWorkflowFromView(key: string, input?: unknown): Promise<void> {
  workflowRunningKey.value = key
  try {
    const result = await callExclusively(salaryApi.runWorkflow, key, input)
    recordWorkflowNotice(result)
    // A result that is not ok or has warnings gets no success toast, only the notice recorded
    // above.
    if (result.ok && !result.warnings.length)
      showToast('success', `${result.workflowName}执行完成，影响 ${result.affectedRows} 行`)
    await loadWorksheetRecords()
  } catch (error) {
    showError(error, '工作流执行失败')
  } finally {
    workflowRunningKey.value = ''
  }
}
