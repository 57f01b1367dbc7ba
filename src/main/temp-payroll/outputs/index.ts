export { registerTemporaryOutputsIpc } from './ipc.ts'
export { findTemporaryPayrollOutput, listTemporaryPayrollOutputs } from './list.ts'
export { generateSchoolHireAccountingPackage } from './package.ts'
export { failInterruptedVoucherPushes } from './push.ts'
