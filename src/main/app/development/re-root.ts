import { win32 } from 'node:path'
import type { AppInstance } from '../../../shared/app/instance.ts'

const FOLDERS = [
  'dataRoot',
  'installRoot',
  'businessImportRoot',
  'importFolder',
  'salaryOutputRoot',
  'dataOutputRoot',
  'legacySalaryOutputRoot',
  'tempRoot',
] as const

/** The same instance with every folder below the developer's own data root. */
export function reRootInstance(instance: AppInstance, devRoot: string): AppInstance {
  const moved = Object.fromEntries(
    FOLDERS.map((folder) => [
      folder,
      win32.join(devRoot, win32.relative(instance.businessRoot, instance[folder])),
    ]),
  )
  const dataFolder = win32.join(devRoot, 'xcjsdata')
  return {
    ...instance,
    ...moved,
    businessRoot: devRoot,
    userDataRoot: win32.join(dataFolder, 'userData'),
    displayName: `【开发模式 DEVELOPMENT】${instance.displayName} | ${dataFolder}`,
    portalPartitionPrefix: 'isolated-development-disabled',
    shortcutSuffix: '-开发隔离',
  }
}
