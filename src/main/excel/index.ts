export {
  quotePowerShellString,
  runPowerShellEncodedCommand,
  runPowerShellScriptFile,
  UTF8_OUTPUT,
  withScriptDataFile,
} from './powershell.ts'
export { inExcel, openWorkbook, readJson, sheetNamed } from './script-steps.ts'
