import { startPlace } from '../start-place.ts'
import type { Dialogs } from '../system.ts'
import type { FileFilter, SaveDialog } from '../types.ts'
import { runPowerShell } from './powershell.ts'

export const windowsDialogs: Dialogs = {
  async showMessageBox(box, closing) {
    const closed = box.cancelButton ?? (box.buttons.length === 1 ? 0 : undefined)
    for (;;) {
      const { button } = await runPowerShell<{ button: number | null }>(
        'message-box',
        { ...box, closed },
        closing,
      )
      if (button !== null) return button
    }
  },

  showOpenDialog: ({ chooses = 'file', ...dialog }) => chooseFiles(dialog, chooses),

  async showSaveDialog(dialog) {
    const [path] = await chooseFiles(dialog, 'new-file')
    return path
  },
}

async function chooseFiles(
  { title, filters = [], defaultPath }: SaveDialog,
  chooses: 'file' | 'files' | 'folder' | 'new-file',
) {
  const { paths } = await runPowerShell<{ paths: string[] }>('file-dialog', {
    ...startPlace(defaultPath, ''),
    title,
    chooses,
    filter: dialogFilter(filters),
  })
  return paths
}

/** As Windows wants it: “Excel 工作簿|*.xlsx;*.xls|所有文件|*.*”. */
export function dialogFilter(filters: readonly FileFilter[]) {
  return filters
    .flatMap(({ name, extensions }) => [
      name.replaceAll('|', ' '),
      extensions.map((extension) => `*.${extension}`).join(';'),
    ])
    .join('|')
}
