import type { Printers } from './printing/types.ts'
import type { MessageBox, Shell } from './types.ts'

export interface Dialogs extends Pick<Shell, 'showOpenDialog' | 'showSaveDialog'> {
  /** `closing` takes the box away unanswered; the call then fails. */
  showMessageBox(box: MessageBox, closing?: AbortSignal): Promise<number>
}

/** What differs between Windows, where the users work, and Linux, where the program is built. */
export interface System
  extends Dialogs,
    Pick<Shell, 'openPath' | 'readShortcut' | 'writeShortcut' | 'startPowerShell'> {
  /** The drive that holds the business folders. */
  readonly businessDrive: string
  readonly desktop: string
  readonly printers: Printers
  /** The program's place among the current user's settings. */
  readonly userSettings: string
}
