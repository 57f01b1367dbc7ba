import { type LogLevel, writeLog } from './log.ts'

type Method = 'log' | 'info' | 'warn' | 'error'

let isPrinting = true

/** From now on console output and failures that nobody caught reach the daily log as well. */
export function mirrorConsole() {
  const printError = printerOf('error')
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

/** A click into a Windows console holds whoever prints to it, and with that the whole program. */
export function writeToLogOnly() {
  isPrinting = false
}

function mirror(method: Method, level: LogLevel) {
  const print = printerOf(method)
  console[method] = (...parts: unknown[]) => {
    writeLog(level, 'console', ...parts)
    print(...parts)
  }
}

function printerOf(method: Method) {
  const print = console[method].bind(console)
  return (...parts: unknown[]) => {
    if (isPrinting) print(...parts)
  }
}
