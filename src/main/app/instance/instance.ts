import path from 'node:path'
import type { AppInstance } from '../../../shared/app/instance.ts'
import type { Shell } from '../../../shell/types.ts'
import { isDevIsolationMode, reRootInstance, resolveDevDataRoot } from '../development/index.ts'
import { shell } from '../environment.ts'
import { buildInstancePaths, detectInstanceId } from './paths.ts'

let built: { shell: Shell; instance: AppInstance } | undefined

/** Which installation this is and where its folders lie; the same for the life of the process. */
export function appInstance(): AppInstance {
  if (built?.shell !== shell()) built = { shell: shell(), instance: buildInstance(shell()) }
  return built.instance
}

function buildInstance({ executablePath, programName, folders }: Shell): AppInstance {
  const id = detectInstanceId(executablePath, programName)
  const instance = buildInstancePaths(id, folders.businessDrive, path)
  return isDevIsolationMode() ? reRootInstance(instance, resolveDevDataRoot()) : instance
}
