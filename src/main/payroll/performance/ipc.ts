/*
 * Connects the shared request for performance pay with the function that generates the workbook.
 */
import { requests } from '../../../shared/requests/index.ts'
import { handle } from '../../app/requests/index.ts'
import { generatePerformancePayrollFromHistory } from './generate.ts'

export function registerPerformancePayrollIpc() {
  handle(requests.generatePerformancePayrollFromHistory, generatePerformancePayrollFromHistory)
}
