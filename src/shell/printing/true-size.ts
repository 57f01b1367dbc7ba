/**
 * For every browser whose pages are printed. Without it, the browser shrinks all pages when anything
 * sticks out of one, and a Chinese one may refuse the type below 12 px that every wide sheet needs.
 */
export const TRUE_SIZE_SWITCH =
  '--blink-settings=printingMaximumShrinkFactor=1,minimumFontSize=0,minimumLogicalFontSize=0'
