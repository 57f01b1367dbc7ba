import { defineAsyncComponent } from 'vue'

export { default as NumberInput } from './NumberInput.vue'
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
