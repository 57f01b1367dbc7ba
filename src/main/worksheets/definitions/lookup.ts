/*
 * Finds worksheet definitions by name or id and derives table names from them. Each call goes
 * through `loadWorksheetDefinitions`, so a saved change shows at once. The `find` function answers
 * undefined for an unknown name, while the `get` functions throw with the name or id in the
 * message.
 */
import type { WorksheetDefinition } from '../../../shared/worksheets/worksheets.ts'
import { quoteIdentifier } from '../../app/database/index.ts'
import { loadWorksheetDefinitions } from './file.ts'

export function findWorksheetByName(name: string): WorksheetDefinition | undefined {
  return loadWorksheetDefinitions().find((worksheet) => worksheet.name === name)
}

export function getWorksheetByName(name: string): WorksheetDefinition {
  const worksheet = findWorksheetByName(name)
  if (!worksheet) throw new Error(`未找到工作表：${name}`)
  return worksheet
}

export function getWorksheetById(id: string): WorksheetDefinition {
  const worksheet = loadWorksheetDefinitions().find(({ worksheetId }) => worksheetId === id)
  if (!worksheet) throw new Error(`未找到工作表：${id}`)
  return worksheet
}

export function worksheetNames(): ReadonlySet<string> {
  return new Set(loadWorksheetDefinitions().map(({ name }) => name))
}

/**
 * The worksheet's name is its table's name, quoted here for use in SQL; `addMissingColumns` and
 * `insertRow` are given the bare name instead.
 */
export function tableNameOf(worksheet: WorksheetDefinition): string {
  return quoteIdentifier(worksheet.name)
}
