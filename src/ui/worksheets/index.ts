export {
  activeWorksheet,
  closeWorksheet,
  loadWorksheetRecords,
  showWorksheet,
} from './page-state.ts'
export { default as WorksheetPage } from './WorksheetPage.vue'
