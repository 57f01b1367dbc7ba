import { type ButtonRule, click, findButton, selectAll, visibleDocuments } from './elements.ts'

export const CONFIRM_LABELS = ['确定', '确认', '是', 'OK']
export const DIALOGS = '.window, .messager-window, .panel-window, .dialog, .messager-body'

export interface DialogRule extends ButtonRule {
  labels: readonly string[]
  /** Only a button inside such a box counts; without it, any button of a page does. */
  boxes?: string
  /** What the box must say. */
  question?: string
}

export function findButtonAcross(text: string, preferred: Document, rule?: ButtonRule) {
  return firstFound([preferred, ...visibleDocuments()], (page) => findButton(text, page, rule))
}

/** Presses one button that agrees; false when there is none. */
export function confirmDialog({ labels, boxes, question = '', ...rule }: DialogRule): boolean {
  const places = visibleDocuments().flatMap((page) =>
    boxes ? selectAll(page, boxes).filter((box) => box.textContent?.includes(question)) : page.body,
  )
  const button = firstFound(places, (place) =>
    firstFound(labels, (label) => findButton(label, place, rule)),
  )
  if (button) click(button)
  return button !== undefined
}

/** Looks no further than the first place that has something. */
export function firstFound<Place, Found>(
  places: readonly Place[],
  look: (place: Place) => Found | null | undefined,
): Found | undefined {
  for (const place of places) {
    const found = look(place)
    if (found) return found
  }
  return undefined
}
