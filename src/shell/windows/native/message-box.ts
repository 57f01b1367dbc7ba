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
/** The button that closes the box is always the last. */
const PLAIN_FORMS = [
  { code: 0, closes: true, names: ['确定'], ids: [1] },
  { code: 1, closes: true, names: ['确定', '取消'], ids: [1, 2] },
  { code: 4, closes: false, names: ['是', '否'], ids: [6, 7] },
  { code: 3, closes: true, names: ['是', '否', '取消'], ids: [6, 7, 2] },
]

/** Answers the index of the pressed button. */
export function showMessageBox(box: MessageBox): number {
  const owner = showOwnerWindow()
  const showTaskDialog = findTaskDialog()
  return showTaskDialog ? askInTaskDialog(showTaskDialog, owner, box) : askPlainly(owner, box)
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

type TaskDialog = NonNullable<ReturnType<typeof findTaskDialog>>

function askInTaskDialog(show: TaskDialog, owner: bigint, box: MessageBox): number {
  const closing = closingButton(box)
  const ids = box.buttons.map((_, index) => (index === closing ? CLOSES : FIRST_BUTTON + index))
  const buttons = box.buttons.map((text, index) => ({ id: ids[index], text: withoutKeyMark(text) }))
  const isWaiting = !buttons.length
  // Without a button of its own the box would get one that closes it.
  if (isWaiting) buttons.push({ id: FIRST_BUTTON, text: '请稍候' })

  const pressed = [0]
  const result = show(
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
  if (result < 0) throw new Error(`提示框没有打开（系统错误 0x${(result >>> 0).toString(16)}）`)
  return ids.indexOf(pressed[0])
}

/** Windows names the buttons of this box, so its text says what each of them does. */
export function askPlainly(owner: bigint, box: MessageBox): number {
  const { title, message, detail, buttons, defaultButton = 0 } = box
  const closing = closingButton(box)
  const form = PLAIN_FORMS.find(
    ({ names, closes }) =>
      names.length === Math.max(buttons.length, 1) && closes === (closing !== undefined),
  )
  if (!form) throw new Error(`提示框没有打开：${message}`)

  const order = buttons.map((_, index) => index).sort((a, b) => +(a === closing) - +(b === closing))
  const meanings = order.map((button, place) => `“${form.names[place]}”：${buttons[button]}`)
  const text = [message, detail, buttons.length > 1 && meanings.join('\n')]
  const style = form.code | PLAIN_ICONS[box.type] | (order.indexOf(defaultButton) << 8)
  const pressed = messageBox(owner, text.filter(Boolean).join('\n\n'), title, style)
  return order[form.ids.indexOf(pressed)]
}

/** What closing the box answers; a question without a way out has to be answered. */
function closingButton({ cancelButton, buttons }: MessageBox) {
  return cancelButton ?? (buttons.length === 1 ? 0 : undefined)
}

/** In a button's text `&` marks the letter that presses it. */
function withoutKeyMark(text: string) {
  return text.replaceAll('&', '&&')
}
