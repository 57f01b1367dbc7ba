/**
 * Changes the XML of a workbook as text, so that all that is not changed stays byte for byte. Some
 * programs write every element with a prefix (<x:c>): it is passed over and kept.
 */

const ENTITIES: Record<string, string> = { lt: '<', gt: '>', quot: '"', apos: "'", amp: '&' }

export interface XmlElement {
  /** The whole element. */
  xml: string
  prefix: string
  content: string
}

/** For elements that never hold one of their own name. */
export function findElements(xml: string, name: string): XmlElement[] {
  return [...xml.matchAll(elementPattern(name))].map(toElement)
}

export function replaceElements(
  xml: string,
  name: string,
  replacement: (element: XmlElement) => string,
): string {
  return xml.replace(elementPattern(name), (...match: string[]) => replacement(toElement(match)))
}

export function attributeOf(element: string, name: string): string | undefined {
  const value = attributePattern(name).exec(startTagOf(element))?.[1]
  return value && unescapeXml(value.slice(1, -1))
}

/** An attribute without a value is taken away. */
export function withAttributes(
  element: string,
  attributes: Record<string, string | number | undefined>,
): string {
  const oldTag = startTagOf(element)
  let tag = oldTag
  for (const [name, value] of Object.entries(attributes)) {
    const text = value === undefined ? '' : ` ${name}="${value}"`
    const pattern = attributePattern(name)
    tag = pattern.test(tag) ? tag.replace(pattern, text) : tag.replace(/\/?>$/, `${text}$&`)
  }
  return tag + element.slice(oldTag.length)
}

export function withContent(element: string, content: string): string {
  const tag = startTagOf(element).replace(/\/>$/, '>')
  return `${tag}${content}</${/[\w:]+/.exec(tag)}>`
}

export function escapeXml(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
}

export function unescapeXml(text: string): string {
  return text.replace(/&(#?)(\w+);/g, (entity, isNumber: string, name: string) =>
    isNumber ? String.fromCodePoint(Number(`0${name}`)) : (ENTITIES[name] ?? entity),
  )
}

function elementPattern(name: string) {
  const attributes = `(?:\\s+[\\w:]+\\s*=\\s*(?:"[^"]*"|'[^']*'))*\\s*`
  return new RegExp(`<((?:\\w+:)?)${name}${attributes}(?:/>|>(.*?)</\\1${name}>)`, 'gs')
}

function attributePattern(name: string) {
  return new RegExp(`\\s(?:\\w+:)?${name}\\s*=\\s*("[^"]*"|'[^']*')`)
}

function startTagOf(element: string) {
  return /^<(?:"[^"]*"|'[^']*'|[^>])*>/.exec(element)?.[0] ?? ''
}

function toElement([xml, prefix, content = '']: string[]): XmlElement {
  return { xml, prefix, content }
}
