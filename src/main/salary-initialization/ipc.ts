/*
 * Answers the request to initialize the salary tables and runs it as an exclusive operation under
 * the name 初始化工资数据.
 */
import { requests } from '../../shared/requests/index.ts'
import { handle, runExclusiveOperation } from '../app/requests/index.ts'
import { initializeSalaryTablesFromPortal } from './initialization.ts'

export function registerSalaryInitializationIpc() {
  handle(requests.initializeIntegratedSalaryData, (files) =>
    runExclusiveOperation('初始化工资数据', () => initializeSalaryTablesFromPortal(files)),
  )
}
