import { XMLParser } from 'fast-xml-parser'
import { isRecord } from '../../../shared/json.ts'
import { messageOf } from '../../../shared/text.ts'

/** In a tree an element is its text, or a record of children, `@attributes` and `#text`. */
export interface XmlDocument {
  text: string
  /** Absent when the text does not parse; `error` then says why. */
  tree?: unknown
  error?: string
}

export const OWN_TEXT = '#text'
export const CDATA = /<!\[CDATA\[(.*?)\]\]>/gs

const ENTITIES: Record<string, string> = { lt: '<', gt: '>', amp: '&', quot: '"', '#39': "'" }

const parser = new XMLParser({
  ignoreDeclaration: true,
  ignoreAttributes: false,
  attributeNamePrefix: '@',
  removeNSPrefix: true,
  parseTagValue: false,
})

export function readXmlDocument(entryName: string, text: string): XmlDocument {
  try {
    return { text, tree: parser.parse(text, true) }
  } catch (error) {
    return { text, error: `${entryName} XML 解析失败：${messageOf(error)}` }
  }
}

/** The child elements and the own text by name; several of one name are a list. */
export function contentOf(element: Record<string, unknown>): [name: string, node: unknown][] {
  return Object.entries(element).filter(([name]) => !name.startsWith('@'))
}

export function collectXmlTexts(node: unknown): string[] {
  if (typeof node === 'string') return node.trim() ? [node.trim()] : []
  if (Array.isArray(node)) return node.flatMap(collectXmlTexts)
  return isRecord(node) ? contentOf(node).flatMap(([, child]) => collectXmlTexts(child)) : []
}

/** Visits every element that has attributes or children, in the order of the tree. */
export function visitElements(
  node: unknown,
  visit: (name: string, element: Record<string, unknown>) => void,
  name = '',
) {
  if (Array.isArray(node)) for (const element of node) visitElements(element, visit, name)
  if (!isRecord(node)) return
  visit(name, node)
  for (const [childName, child] of contentOf(node)) visitElements(child, visit, childName)
}

export function stripXmlTags(xml: string): string {
  return decodeEntities(
    xml
      .replace(/<\?xml[^>]*\?>/g, ' ')
      .replace(CDATA, '$1')
      .replace(/<[^<>]+>/g, '\n')
      .replace(/\n{2,}/g, '\n'),
  )
}

export function decodeEntities(text: string): string {
  return text.replace(/&(lt|gt|amp|quot|#39);/g, (_, name: string) => ENTITIES[name])
}
