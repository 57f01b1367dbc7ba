/** The boxes of the voucher are printed already: a text must fit its own, or nothing is printed. */

const LARGEST_PT = 11
const SMALLEST_PT = 6
const BOX_TOLERANCE_PX = 1.5
const TOLERANCE_PX = 1

/** Gives each one-line field the largest half-point size at which it fits. */
export function shrinkVoucherFields(sheet: HTMLElement): void {
  atFullSize(sheet, () => {
    for (const field of sheet.querySelectorAll<HTMLElement>('.voucher-field:not(.multiline)'))
      for (let size = LARGEST_PT; size >= SMALLEST_PT; size -= 0.5) {
        field.style.fontSize = `${size}pt`
        // Sizes run from 11 pt down to 6 pt in half points, and the first that fits stays. If none
        // does, the field is left at 6 pt and assertVoucherFieldsFit refuses it.
        if (!isTooWide(field)) break
      }
  })
}

export function assertVoucherFieldsFit(root: Element): void {
  const sheet = root.querySelector<HTMLElement>('.voucher-sheet')
  if (!sheet) throw new Error('未找到凭证打印内容')
  shrinkVoucherFields(sheet)
  if (atFullSize(sheet, () => hasTextThatSticksOut(sheet)))
    throw new Error('凭证有文字超出固定栏位或纸张，请调整字体、偏移后重试；本次未发送打印')
}

/** A narrow window shows the sheet smaller than it is printed. */
function atFullSize<Result>(sheet: HTMLElement, measure: () => Result): Result {
  // The inline value overrides the stylesheet's scale, and emptying it afterwards brings that
  // scale back. `measure` must be synchronous, or it would read the reduced sheet.
  sheet.style.scale = 'none'
  const result = measure()
  sheet.style.scale = ''
  return result
}

function hasTextThatSticksOut(sheet: Element): boolean {
  const fields = [...sheet.querySelectorAll('.voucher-field')]
  // Boxes of empty fields count as well: text may not run into a field below just because that one
  // is blank.
  const boxes = fields.map((field) => field.getBoundingClientRect())
  const paper = sheet.getBoundingClientRect()
  return fields.some((field) => field.textContent?.trim() && sticksOut(field, boxes, paper))
}

function sticksOut(field: Element, boxes: DOMRect[], paper: DOMRect): boolean {
  const box = field.getBoundingClientRect()
  const text = textBoxOf(field)
  // Only fields that start lower and overlap sideways limit the text. If the nearest starts at 130
  // px, text ending at 132 px exceeds it by 2 px and is refused.
  const below = boxes.filter(
    ({ top, left, right }) => top > box.top + TOLERANCE_PX && left < box.right && right > box.left,
  )
  const excess = Math.max(
    paper.left - text.left,
    text.right - paper.right,
    paper.top - text.top,
    text.bottom - Math.min(paper.bottom, ...below.map(({ top }) => top)),
  )
  // Only multiline fields are held to their own height; one-line fields are limited by the paper
  // and the fields below.
  const isTooTall =
    field.classList.contains('multiline') && text.height > box.height + BOX_TOLERANCE_PX
  return isTooWide(field) || isTooTall || excess > TOLERANCE_PX
}

function isTooWide(field: Element): boolean {
  return textBoxOf(field).width > field.getBoundingClientRect().width + BOX_TOLERANCE_PX
}

function textBoxOf(field: Element): DOMRect {
  // The field's first child element must wrap its text: its rectangle is the extent of the text,
  // while the field's own is the space allowed.
  return field.children[0].getBoundingClientRect()
}
