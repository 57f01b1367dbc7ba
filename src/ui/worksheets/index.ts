import { defineAsyncComponent } from 'vue'

export { default as AmountInput } from './AmountInput.vue'
export { showsOnlyNumbers } from './only-numbers.ts'
export {
  activeWorksheet,
  closeWorksheet,
  loadWorksheetRecords,
  showWorksheet,
  type WorksheetSort,
} from './page-state.ts'
export { loadWorkflows, workflows } from './workflows.ts'

export const WorksheetPage = defineAsyncComponent(() => import('./WorksheetPage.vue'))
export const WorksheetView = defineAsyncComponent(() => import('./WorksheetView.vue'))
