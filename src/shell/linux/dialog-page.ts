/*
 * Holds the markup of two dialog pages and the functions that bring them to life: messagePage goes
 * with fillMessage, filePage with fillFileChooser, tied together by the element ids. Folder
 * contents come in through listFolder and the outcome leaves through answerDialog, as a button's
 * index or as a list of paths that is empty after cancelling. Since the functions run inside the
 * page, they may use only their arguments and the page's globals, no imports or constants from
 * here.
 */
import type { MessageBox } from '../types.ts'

/**
 * The dialogs where the system has none of its own that can be called: pages in a small window.
 * The functions run there; what they show they only ever set as text.
 */
const page = (content: string) => `<!doctype html>
<html lang="zh-CN">
  <meta charset="utf-8" />
  <style>
    * { box-sizing: border-box }
    body { margin: 0; height: 100vh; padding: 20px; display: flex; flex-direction: column;
      gap: 12px; font: 14px/1.6 "Noto Sans CJK SC", sans-serif; color: #1f2937 }
    #message { font-size: 16px; font-weight: 600 }
    #message, #detail { white-space: pre-wrap; overflow-wrap: anywhere }
    #detail, select { flex: 1; min-height: 0; overflow: auto }
    select, input, button { font: inherit; padding: 5px 10px; border: 1px solid #c5cdd8;
      border-radius: 4px; background: #fff; color: inherit }
    label { display: flex; gap: 8px; align-items: center }
    label[hidden] { display: none }
    label input { flex: 1 }
    footer { display: flex; gap: 8px; justify-content: flex-end }
    button { min-width: 88px; cursor: pointer }
    :focus-visible { outline: 2px solid #2257a5; outline-offset: 1px }
  </style>
  <body>${content}</body>
</html>`

export const messagePage = page(`
  <div id="message"></div>
  <div id="detail"></div>
  <footer></footer>`)

/**
 * A size above 1 makes the select a list box instead of a drop-down; the style stretches it over
 * the free height.
 */
export const filePage = page(`
  <label>位置<input id="folder" /><button id="up">上一级</button></label>
  <select id="entries" size="2"></select>
  <label id="naming">文件名<input id="name" /></label>
  <footer><button id="cancel">取消</button><button id="accept"></button></footer>`)

export interface FileChooser {
  chooses: 'file' | 'files' | 'folder' | 'new-file'
  acceptText: string
  folder: string
  name: string
  /** Added to a new name without one, with its dot. */
  extension: string
}

export interface FolderView {
  folder: string
  parent: string
  entries: { name: string; path: string; isFolder: boolean }[]
}

declare global {
  /** Both are given to the dialog's page by `window-dialogs.ts`. */
  function answerDialog(answer: unknown): void
  // Undefined leaves the chooser in the folder it already shows.
  function listFolder(folder: string): Promise<FolderView | undefined>
}

/**
 * Without buttons the footer stays empty, and the box has to be closed from outside.
 */
export function fillMessage({ message, detail = '', buttons, defaultButton }: MessageBox) {
  const byId = (id: string) => document.getElementById(id) as HTMLElement
  byId('message').textContent = message
  byId('detail').textContent = detail
  for (const [index, text] of buttons.entries()) {
    const button = document.createElement('button')
    button.textContent = text
    button.onclick = () => answerDialog(index)
    document.querySelector('footer')?.append(button)
    // Only after the append, because an element outside the document cannot take the focus.
    if (index === defaultButton) button.focus()
  }
}

export async function fillFileChooser(chooser: FileChooser) {
  const byId = <Type extends HTMLElement>(id: string) => document.getElementById(id) as Type
  const folder = byId<HTMLInputElement>('folder')
  const entries = byId<HTMLSelectElement>('entries')
  const name = byId<HTMLInputElement>('name')
  const accept = byId('accept')
  let view: FolderView

  async function show(path: string) {
    const next = await listFolder(path)
    // A folder that cannot be listed changes nothing: the old view stays and the typed path is
    // selected for correction.
    if (!next) return folder.select()
    view = next
    folder.value = next.folder
    entries.replaceChildren(
      ...next.entries.map((entry) => new Option(entry.isFolder ? `${entry.name}/` : entry.name)),
    )
  }

  // The options stand in the order of view.entries, so an option's index finds its entry. Both
  // must be replaced together, as show does.
  const chosen = () => [...entries.selectedOptions].map(({ index }) => view.entries[index])

  function acceptNewFile() {
    const typed = name.value.trim()
    if (!typed) return name.focus()
    const fileName = typed.includes('.') ? typed : typed + chooser.extension
    const isTaken = view.entries.some((entry) => entry.name === fileName)
    // The button's own text remembers the question. With '.xlsx' as extension, '一月' becomes
    // '一月.xlsx'; if that name is in the list, the first press only changes the text, and the
    // second one answers.
    if (isTaken && accept.textContent === chooser.acceptText) accept.textContent = '替换原有文件'
    else answerDialog([`${view.folder}/${fileName}`])
  }

  // Choosing a folder answers the marked entry, or the open folder when none is marked. Choosing
  // files opens a marked folder instead, and does nothing without a mark.
  function acceptChosen() {
    const [first] = chosen()
    if (chooser.chooses === 'new-file') acceptNewFile()
    else if (chooser.chooses === 'folder') answerDialog([first?.path ?? view.folder])
    else if (first?.isFolder) void show(first.path)
    else if (first) answerDialog(chosen().map(({ path }) => path))
  }

  byId('naming').hidden = chooser.chooses !== 'new-file'
  byId('up').onclick = () => show(view.parent)
  byId('cancel').onclick = () => answerDialog([])
  accept.textContent = chooser.acceptText
  accept.onclick = acceptChosen
  folder.onchange = () => show(folder.value)
  entries.multiple = chooser.chooses === 'files'
  entries.onchange = () => {
    const [first] = chosen()
    if (first && !first.isFolder) name.value = first.name
  }
  // A double click opens a folder even when a folder is to be chosen, where the button would
  // answer it.
  entries.ondblclick = () => {
    const [first] = chosen()
    if (first?.isFolder) void show(first.path)
    else acceptChosen()
  }
  name.value = chooser.name
  // Any typing withdraws the consent to replace, so the next press checks the new name afresh.
  name.oninput = () => {
    accept.textContent = chooser.acceptText
  }
  addEventListener('keydown', ({ key, target }) => {
    if (key === 'Escape') answerDialog([])
    // Enter counts only in the name and the list. A focused button already reacts to it by itself,
    // and in the folder box it triggers the change that opens the typed path.
    if (key === 'Enter' && (target === name || target === entries)) acceptChosen()
  })
  await show(chooser.folder)
}
