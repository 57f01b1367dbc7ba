/*
 * Finds, reads and writes the JSON file of worksheet definitions and keeps the parsed result in
 * memory. Loading and saving share `kept`, which belongs to one shell object: a load under another
 * shell reads the file again. Callers hold the kept objects themselves, so a change made to one in
 * place is seen by all of them without being saved.
 */
import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import type { WorksheetDefinition } from '../../../shared/worksheets/worksheets.ts'
import type { Shell } from '../../../shell/types.ts'
import { refuseInDevIsolation } from '../../app/development/index.ts'
import { shell } from '../../app/environment.ts'
import { replaceFile } from '../../app/files.ts'

const DEFINITIONS_FILE = path.join('docs', 'data', 'worksheets-retained.json')
/** The last place to look for shipped data, wherever the program was started from. */
export const PROGRAM_FOLDER = path.resolve(import.meta.dirname, '../../../..')

let kept: { shell: Shell; definitions: WorksheetDefinition[] } | undefined

/** Read once; every caller gets the same objects. */
export function loadWorksheetDefinitions(): WorksheetDefinition[] {
  if (kept?.shell !== shell()) {
    const text = readFileSync(resolveWorksheetDefinitionsPath(), 'utf8')
    kept = { shell: shell(), definitions: JSON.parse(text) }
  }
  return kept.definitions
}

export function saveWorksheetDefinitions(definitions: WorksheetDefinition[]) {
  refuseInDevIsolation('修改源码工作表元数据')
  replaceFile(resolveWorksheetDefinitionsPath(), `${JSON.stringify(definitions, null, 2)}\n`)
  // Set only after the file has been replaced: when writing throws, later loads still answer the
  // old definitions.
  kept = { shell: shell(), definitions }
}

function resolveWorksheetDefinitionsPath(): string {
  const { resources, working } = shell().folders
  // The first folder that has the file wins, for saving as well as for loading.
  const file = [resources, path.dirname(working), working, PROGRAM_FOLDER]
    .map((folder) => path.join(folder, DEFINITIONS_FILE))
    .find((candidate) => existsSync(candidate))
  if (!file) throw new Error('未找到 worksheets-retained.json')
  return file
}
