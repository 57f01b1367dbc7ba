import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startPlace } from '../start-place.ts'
import type { Dialogs } from '../system.ts'
import type { MessageBox } from '../types.ts'
import { callWindows } from './calls.ts'

export const windowsDialogs: Dialogs = {
  async showMessageBox(box, closing) {
    try {
      return await callWindows('showMessageBox', [box], closing)
    } catch (error) {
      // What is to be written down may be secret, and must not stay in a file.
      if (box.buttons.length !== 1 || box.isPrinted) throw error
      await showInNotepad(box)
      return 0
    }
  },

  showOpenDialog: ({ chooses = 'file', defaultPath, ...dialog }) =>
    callWindows('chooseFiles', [{ ...dialog, ...startPlace(defaultPath, ''), chooses }]),

  async showSaveDialog({ defaultPath, ...dialog }) {
    const place = startPlace(defaultPath, '')
    const [path] = await callWindows('chooseFiles', [{ ...dialog, ...place, chooses: 'new-file' }])
    return path
  },
}

/** For a text that needs no answer, where a virus scanner forbids what opens the boxes. */
async function showInNotepad({ title, message, detail }: MessageBox) {
  const file = join(tmpdir(), `${title}.txt`)
  const text = [message, detail].filter(Boolean).join('\n\n').replaceAll('\n', '\r\n')
  // Older ones take a text without the mark for one in the system's code page.
  await writeFile(file, `\uFEFF${text}`)
  const path = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'notepad.exe')
  // Detached, as it must stay when the program ends.
  const notepad = spawn(path, [file], { detached: true, stdio: 'ignore' })
  await once(notepad, 'spawn')
  notepad.unref()
}
