import { startPlace } from '../start-place.ts'
import type { Dialogs } from '../system.ts'
import { callWindows } from './calls.ts'

export const windowsDialogs: Dialogs = {
  showMessageBox: (box, closing) => callWindows('showMessageBox', [box], closing),

  showOpenDialog: ({ chooses = 'file', defaultPath, ...dialog }) =>
    callWindows('chooseFiles', [{ ...dialog, ...startPlace(defaultPath, ''), chooses }]),

  async showSaveDialog({ defaultPath, ...dialog }) {
    const place = startPlace(defaultPath, '')
    const [path] = await callWindows('chooseFiles', [{ ...dialog, ...place, chooses: 'new-file' }])
    return path
  },
}
