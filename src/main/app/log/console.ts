import { type LogLevel, writeLog } from './log.ts'

/** From now on console output and failures that nobody caught reach the daily log as well. */
export function mirrorConsole() {
  const printError = console.error.bind(console)
  mirror('log', 'info')
  mirror('info', 'info')
  mirror('warn', 'warn')
  mirror('error', 'error')

  process.on('uncaughtException', (error) => {
    writeLog('fatal', 'uncaughtException', error)
    printError('[uncaughtException]', error)
  })
  process.on('unhandledRejection', (reason) => {
    writeLog('error', 'unhandledRejection', reason)
    printError('[unhandledRejection]', reason)
  })
}

function mirror(method: 'log' | 'info' | 'warn' | 'error', level: LogLevel) {
  const print = console[method].bind(console)
  console[method] = (...parts: unknown[]) => {
    writeLog(level, 'console', ...parts)
    print(...parts)
  }
}
