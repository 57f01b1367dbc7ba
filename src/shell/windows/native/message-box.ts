import koffi from 'koffi'
import type { MessageBox } from '../../types.ts'
import { showOwnerWindow } from './owner-window.ts'

const user = koffi.load('user32.dll')
const sendMessage = user.func('int64 SendMessageW(void *, uint32, uint64, int64)')
const messageBox = user.func('int MessageBoxW(void *, str16, str16, uint32)')

koffi.pack('TaskButton', { id: 'int', text: 'str16' })
koffi.proto('int TaskDialogEvent(void *, uint32, uint64, int64, int64)')
koffi.pack('TaskDialog', {
  size: 'uint32',
  owner: 'void *',
  module: 'void *',
  flags: 'uint32',
  commonButtons: 'uint32',
  title: 'str16',
  icon: 'uint64',
  message: 'str16',
  detail: 'str16',
  buttonCount: 'uint32',
  buttons: 'TaskButton *',
  defaultButton: 'int',
  choiceCount: 'uint32',
  choices: 'void *',
  defaultChoice: 'int',
  tickText: 'str16',
  more: 'str16',
  lessText: 'str16',
  moreText: 'str16',
  footerIcon: 'uint64',
  footer: 'str16',
  onEvent: 'TaskDialogEvent *',
  eventData: 'int64',
  width: 'uint32',
})

const IN_MIDDLE_OF_OWNER = 0x1000
/** In quarters of a letter. Left to itself, Windows cuts long paths short. */
const WIDTH = 320
const [CREATED, ENABLE_BUTTON] = [0, 0x46f]
/** A button with this id is also pressed by Esc and by the box's closing cross. */
const CLOSES = 2
const FIRST_BUTTON = 100
const ICONS = { warning: 0xffff, error: 0xfffe, info: 0xfffd, question: 0xfffd }

const PLAIN_ICONS = { warning: 0x30, error: 0x10, info: 0x40, question: 0x40 }
const [WITH_CANCEL, CANCEL_IS_DEFAULT] = [0x1, 0x100]
const OK = 1

/** Answers the index of the pressed button. */
export function showMessageBox(box: MessageBox): number {
  const owner = showOwnerWindow()
  return askInTaskDialog(owner, box) ?? askPlainly(owner, box)
}

/** Older controls lack it, and have to do where the newer ones can't be loaded. */
function findTaskDialog() {
  try {
    return koffi
      .load('comctl32.dll')
      .func('int TaskDialogIndirect(TaskDialog *, _Out_ int *, void *, void *)')
  } catch {
    return undefined
  }
}

/** Nothing when Windows did not show it. */
function askInTaskDialog(owner: bigint, box: MessageBox): number | undefined {
  const closing = closingButton(box)
  const ids = box.buttons.map((_, index) => (index === closing ? CLOSES : FIRST_BUTTON + index))
  const buttons = box.buttons.map((text, index) => ({ id: ids[index], text: withoutKeyMark(text) }))
  const isWaiting = !buttons.length
  // Without a button of its own the box would get one that closes it.
  if (isWaiting) buttons.push({ id: FIRST_BUTTON, text: '请稍候' })

  const pressed = [0]
  const result = findTaskDialog()?.(
    {
      size: koffi.sizeof('TaskDialog'),
      owner,
      flags: IN_MIDDLE_OF_OWNER,
      title: box.title,
      icon: ICONS[box.type],
      message: box.message,
      detail: box.detail,
      buttonCount: buttons.length,
      buttons,
      defaultButton: ids[box.defaultButton ?? 0],
      onEvent(dialog: bigint, event: number) {
        if (event === CREATED && isWaiting) sendMessage(dialog, ENABLE_BUTTON, FIRST_BUTTON, 0)
        return 0
      },
      width: WIDTH,
    },
    pressed,
    null,
    null,
  )
  return result === 0 ? ids.indexOf(pressed[0]) : undefined
}

/**
 * Windows names the buttons of this box, so its text says what each of them does: “确定” the deed,
 * and “取消”, as closing the box, the way out.
 */
export function askPlainly(owner: bigint, box: MessageBox): number {
  const { type, title, message, detail, buttons, defaultButton } = box
  const wayOut = closingButton(box) ?? -1
  const deed = buttons.findIndex((_, index) => index !== wayOut)
  const isQuestion = buttons.length === 2 && wayOut >= 0
  const unopened = `提示框“${title}”没有打开，请重新启动电脑后再试`
  if (buttons.length > 1 && !isQuestion) throw new Error(unopened)

  const meaning = isQuestion
    ? `“确定”：${buttons[deed]}\n“取消”：${buttons[wayOut]}`
    : !buttons.length && '“确定”只关闭这个提示，程序继续工作。'
  const text = [message, detail, meaning].filter(Boolean).join('\n\n')
  const form = isQuestion ? WITH_CANCEL | (defaultButton === wayOut ? CANCEL_IS_DEFAULT : 0) : 0
  const pressed = messageBox(owner, text, title, form | PLAIN_ICONS[type])
  if (!pressed) throw new Error(unopened)
  return isQuestion && pressed === OK ? deed : wayOut
}

/** What closing the box answers; a question without a way out has to be answered. */
function closingButton({ cancelButton, buttons }: MessageBox) {
  return cancelButton ?? (buttons.length === 1 ? 0 : undefined)
}

/** In a button's text `&` marks the letter that presses it. */
function withoutKeyMark(text: string) {
  return text.replaceAll('&', '&&')
}
