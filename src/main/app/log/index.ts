export { mirrorConsole, writeToLogOnly } from './console.ts'
export { writeAuditRecord, writeLog } from './log.ts'
export { appendPushLog, openPushLogFolder } from './push-log.ts'
