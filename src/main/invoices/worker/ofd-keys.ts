/** Every producer names an invoice's values in its own way; here all become one flat map. */

import { isRecord } from '../../../shared/json.ts'
import {
  CDATA,
  collectXmlTexts,
  contentOf,
  decodeEntities,
  OWN_TEXT,
  visitElements,
  type XmlDocument,
} from './ofd-xml.ts'

export type FlatKeyMap = Map<string, string>
type Store = (key: string, value: string) => void

/**
 * A longer value is left out, not cut short.
 */
const MAX_VALUE_LENGTH = 500
const NAME_MEMBERS = ['@Name', '@name', 'Name', 'name', '@Key', 'Key']
const VALUE_MEMBERS = ['@Value', 'Value', 'value', OWN_TEXT]
/**
 * Finds a name and a value in quotes within one tag, with the name standing first.
 */
const NAMED_BY_ATTRIBUTES =
  /(?:[Nn]ame|[Kk]ey)\s*=\s*("[^"<]*"|'[^'<]*')[^<>]*?[Vv]alue\s*=\s*("[^"<]*"|'[^'<]*')/g
/**
 * Takes text that stands directly before a closing tag, and the tag's name without its prefix. The
 * closing tag's name is not compared, so broken nesting does no harm.
 */
const ELEMENT_WITH_TEXT = /<(?:[\w.-]*:)?([^\s<>/:!?]+)(?:\s[^<>]*)?(?<!\/)>([^<]{1,500})(?=<\/)/g

export function buildFlatKeyMap(documents: XmlDocument[]): FlatKeyMap {
  const map: FlatKeyMap = new Map()
  const store: Store = (name, text) => {
    const [key, value] = [normalizeFlatKey(name), text.trim()]
    // A later value replaces an earlier one with the same key. Thus the text scan wins over the
    // tree, and a later document over those before it.
    if (key && value && value.length <= MAX_VALUE_LENGTH) map.set(key, value)
  }
  for (const { tree, text } of documents) {
    collectXmlKeyValues(tree, '', store)
    scanXmlKeyValues(text, store)
  }
  // Tagged texts come last and fill only keys that are still free.
  for (const [tag, text] of readTaggedTexts(documents.map(({ tree }) => tree)))
    if (!map.has(normalizeFlatKey(tag))) store(tag, text)
  return map
}

export function normalizeFlatKey(key: string): string {
  // Invoice_No, invoice-no and invoiceNo all become invoiceno.
  return key.replace(/[\s:_.-]/g, '').toLowerCase()
}

function collectXmlKeyValues(node: unknown, path: string, store: Store) {
  if (typeof node === 'string') store(path, node)
  // The index keeps repeated elements apart: the path item gives item_0 and item_1, stored as
  // item0 and item1.
  if (Array.isArray(node))
    for (const [index, element] of node.entries())
      collectXmlKeyValues(element, `${path}_${index}`, store)
  if (!isRecord(node)) return

  // A name found in the element itself also replaces the tag as the path of its children. Without
  // one the name is empty, and store ignores the pair.
  const name = firstText(node, NAME_MEMBERS)
  store(name, firstText(node, VALUE_MEMBERS))
  for (const [childName, child] of contentOf(node))
    collectXmlKeyValues(child, name || (childName === OWN_TEXT ? '' : childName), store)
}

function firstText(element: Record<string, unknown>, members: string[]): string {
  // The first member present decides, even if it is no string and so yields an empty text.
  const member = members.map((name) => element[name]).find((value) => value !== undefined)
  return typeof member === 'string' ? member.trim() : ''
}

/** Needs no tree, so a document that does not parse still gives what it can. */
function scanXmlKeyValues(text: string, store: Store) {
  // CDATA is escaped so that a < in it does not look like a tag; decodeEntities turns it back
  // later. The & has to be replaced first, or the one in &lt; would be escaped again.
  const xml = text.replace(CDATA, (_, content: string) =>
    content.replaceAll('&', '&amp;').replaceAll('<', '&lt;'),
  )
  for (const [, name, value] of xml.matchAll(NAMED_BY_ATTRIBUTES))
    store(name.slice(1, -1), decodeEntities(value.slice(1, -1)))
  for (const [, name, value] of xml.matchAll(ELEMENT_WITH_TEXT)) store(name, decodeEntities(value))
}

/** The tags of a fully digital invoice hold no values: they point at text objects of the page. */
function readTaggedTexts(trees: unknown[]): [tag: string, text: string][] {
  const textsById = new Map<unknown, string>()
  // Resolved only after the whole visit, as a tag may come before the text objects it points at.
  const tags: [tag: string, ids: string[]][] = []
  visitElements(trees, (name, element) => {
    if (name === 'TextObject')
      textsById.set(element['@ID'], collectXmlTexts(element.TextCode).join(''))
    if (element.ObjectRef) tags.push([name, collectXmlTexts(element.ObjectRef)])
  })
  // Several references are joined without a gap, and an unknown ID adds nothing.
  return tags.map(([tag, ids]) => [tag, ids.map((id) => textsById.get(id) ?? '').join('')])
}
