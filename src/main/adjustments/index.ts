export { registerAdjustmentsIpc } from './ipc.ts'
export { findSalaryBriefHeaderRow } from './salary-brief.ts'
