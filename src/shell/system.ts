import type { Shell } from './types.ts'

export type Dialogs = Pick<Shell, 'showMessageBox' | 'showOpenDialog' | 'showSaveDialog'>

/** What differs between Windows, where the users work, and Linux, where the program is built. */
export interface System
  extends Dialogs,
    Pick<Shell, 'openPath' | 'readShortcut' | 'writeShortcut'> {
  /** The drive that holds the business folders. */
  readonly businessDrive: string
  readonly desktop: string
  /** The program's place among the current user's settings. */
  readonly userSettings: string
}
