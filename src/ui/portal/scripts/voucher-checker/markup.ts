/*
 * Builds the DOM elements that the panel and the report are made of, and names their colours.
 * Buttons are made through the same element function, so their labels go in as text too.
 */
import { COLOURS as STATUS_COLOURS } from '../common/status.ts'

const { err: error, warn, ok: good } = STATUS_COLOURS
export const COLOURS = { error, warn, good, muted: '#5c6a79' }

export type Content = Node | string

/** A text always goes in as text, so nothing that the portal says can become markup. */
export function element(tag: string, style: string, ...content: Content[]): HTMLElement {
  const made = document.createElement(tag)
  made.style.cssText = style
  made.append(...content)
  return made
}

export function button(label: string, onClick: () => unknown, id?: string): HTMLElement {
  const style = `padding: 2px 12px; border: 1px solid #cbd3dc; border-radius: 4px; cursor: pointer;
    color: #364250; background: #fff; font: 13px/1.6 "Microsoft YaHei", sans-serif`
  // The id is spread in only when given, since assigning undefined would set the id to the word
  // "undefined".
  return Object.assign(element('button', style, label), {
    ...(id && { id }),
    type: 'button',
    onclick(event: Event) {
      event.stopPropagation()
      onClick()
    },
  })
}
