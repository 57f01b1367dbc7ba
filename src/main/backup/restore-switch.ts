import { shell } from '../app/environment.ts'

/** Followed by the path of the backup to restore at this start. */
export const RESTORE_SWITCH = '--xinchou-restore-file='

/** For every start after this one: a restore is asked for once. */
export function relaunchArguments(): string[] {
  return shell().startArguments.filter((argument) => !argument.startsWith(RESTORE_SWITCH))
}
