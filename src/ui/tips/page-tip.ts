export interface PageTip {
  title: string
  /** A body holds its paragraphs on lines of their own and may be empty. */
  items: { heading: string; body: string }[]
}

/**
 * Reads a guide: `# ` begins its title, `## ` an item, and blank lines part paragraphs; nothing
 * else is markup. The lines of a paragraph are joined without a blank, as Chinese text wants it.
 */
export function parsePageTip(text: string): PageTip | undefined {
  let title = ''
  let paragraphs: string[] | undefined
  const items: { heading: string; paragraphs: string[] }[] = []
  for (const line of text.split('\n').map((raw) => raw.trim())) {
    if (line.startsWith('## ')) {
      paragraphs = ['']
      items.push({ heading: line.slice(3).trim(), paragraphs })
    } else if (line.startsWith('# ')) {
      paragraphs = undefined
      title = line.slice(2).trim()
    } else if (line) {
      paragraphs?.push((paragraphs.pop() ?? '') + line)
    } else {
      paragraphs?.push('')
    }
  }
  if (!title || !items.length) return undefined
  return {
    title,
    items: items.map(({ heading, paragraphs }) => ({
      heading,
      body: paragraphs.filter(Boolean).join('\n'),
    })),
  }
}
