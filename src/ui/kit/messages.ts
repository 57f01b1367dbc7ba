/**
 * Toasts and boxes. All of them show text as text: it may come from a file or a person, so nothing
 * here ever takes markup.
 */

import { ElMessage, ElMessageBox } from 'element-plus'
import { nextTick, type VNode } from 'vue'
import { errorMessage } from '../../shared/app/error-message.ts'

export type MessageKind = 'success' | 'info' | 'warning' | 'error'

const SHOWN_MS: Record<MessageKind, number> = {
  success: 3000,
  info: 3500,
  warning: 5000,
  error: 7000,
}
const READING_MS_PER_CHARACTER = 150

/**
 * Shows the first lines; a click opens all of them in a box. A long text stays until it can have been
 * read, and one that stands elsewhere too for `longestMs` at most.
 */
export function showToast(
  kind: MessageKind,
  message: string,
  shownMs = SHOWN_MS[kind],
  longestMs = Infinity,
): void {
  const toast = {
    type: kind,
    message,
    duration: Math.min(longestMs, Math.max(shownMs, message.length * READING_MS_PER_CHARACTER)),
    appendTo: '#toasts',
    showClose: true,
    grouping: true,
    // Not an option of the library's: like any attribute, it goes to the toast's element.
    onClick: () => showNotice(kind, '提示', message),
  }
  ElMessage(toast)
}

/** For when what they say no longer holds. */
export async function closeToasts(): Promise<void> {
  ElMessage.closeAll()
  // Until then a new toast with the text of a closing one would be taken for the same.
  await nextTick()
}

/** As if the user had closed them, so whoever has asked hears so. */
export function closeBoxes(): void {
  const crosses = document.querySelectorAll<HTMLElement>('.el-message-box__headerbtn')
  for (const cross of crosses) cross.click()
}

/** The core's own sentence about a failed request, or `fallback` when it gave none. */
export function showError(error: unknown, fallback: string): void {
  showToast('error', errorMessage(error, fallback))
}

interface Confirmation {
  title: string
  message: string | VNode
  /** What the button does: “删除 3 条记录”, not “确定”. */
  deed: string
  /** Something is gone afterwards. */
  isRemoval?: boolean
  /** `error` for the gravest questions. */
  kind?: 'info' | 'warning' | 'error'
  /** Where “取消” would not say what is kept. */
  cancel?: string
}

/** True only when the user pressed the deed's button; closing the box or Esc changes nothing. */
export async function confirmDeed(confirmation: Confirmation): Promise<boolean> {
  return (await chooseDeed(confirmation)) === true
}

/** Where `cancel` names a deed too: false stands for that one, and nothing for a closed box or Esc. */
export function chooseDeed(confirmation: Confirmation): Promise<boolean | undefined> {
  const { title, message, deed, isRemoval, kind = 'warning', cancel = '取消' } = confirmation
  return ElMessageBox.confirm(message, title, {
    type: kind,
    confirmButtonText: deed,
    confirmButtonType: isRemoval ? 'danger' : 'primary',
    cancelButtonText: cancel,
    // Neither an Enter typed too far nor a click beside the box may answer it.
    autofocus: false,
    closeOnClickModal: false,
    distinguishCancelAndClose: true,
  }).then(
    () => true,
    (action) => (action === 'cancel' ? false : undefined),
  )
}

interface TextQuestion extends Omit<Confirmation, 'kind' | 'cancel'> {
  placeholder?: string
  isSecret?: boolean
  /** Why this text will not do; the box then stays open. */
  objection?: (text: string) => string | undefined
}

/** The text as it was typed; nothing when the user cancelled. */
export function askForText(question: TextQuestion): Promise<string | undefined> {
  const { title, message, deed, isRemoval, placeholder, isSecret, objection } = question
  return ElMessageBox.prompt(message, title, {
    confirmButtonText: deed,
    confirmButtonType: isRemoval ? 'danger' : 'primary',
    cancelButtonText: '取消',
    closeOnClickModal: false,
    inputType: isSecret ? 'password' : 'text',
    inputPlaceholder: placeholder,
    inputValidator: (text) => objection?.(text ?? '') ?? true,
  }).then(
    ({ value }) => value ?? '',
    () => undefined,
  )
}

/** A box to read and close; true when the user pressed its button, false after Esc or the cross. */
export function showNotice(
  kind: MessageKind,
  title: string,
  message: string | VNode,
  button = '关闭',
): Promise<boolean> {
  return ElMessageBox.alert(message, title, {
    type: kind,
    confirmButtonText: button,
    closeOnPressEscape: true,
  }).then(
    () => true,
    () => false,
  )
}
