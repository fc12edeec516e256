import type { Nodes } from 'mdast'
import { readMarkdown } from '../../../../timeline/markdown/renderer/parserBudget.ts'

/** What a reader sees of a text in Markdown, without its looks. Brings the parser: load it on first use. */
export function readableText(markdown: string): string {
  try {
    return read(readMarkdown(markdown), withoutTags(markdown))
      .replaceAll(/\n{3,}/g, '\n\n')
      .trim()
  } catch {
    // It takes too long to read, or nests deeper than the stack.
    return markdown
  }
}

const TAG = /<\/?([a-z][a-z\d]*)(?=[\s/>])[^>]*>/g

/** A tag that nothing closes, as in `Array<string>`, is meant as it stands. So is one with a capital. */
const withoutTags = (markdown: string) => (html: string) =>
  html
    .replaceAll(/<!--[^]*?-->/g, '')
    .replaceAll(TAG, (tag, name: string) =>
      name === 'br' ? '\n' : name === 'img' || markdown.includes(`</${name}>`) ? '' : tag,
    )

function read(node: Nodes, readHtml: (html: string) => string): string {
  const readAll = (children: readonly Nodes[]) => children.map((child) => read(child, readHtml)).join('')
  switch (node.type) {
    case 'text':
    case 'inlineCode':
      return node.value
    case 'code':
      return `${node.value}\n`
    case 'html':
      return readHtml(node.value)
    case 'image':
    case 'imageReference':
      return node.alt ?? ''
    case 'break':
      return '\n'
    case 'definition':
    case 'thematicBreak':
      return ''
    case 'listItem':
      return `• ${readAll(node.children).trim()}\n`
    case 'list':
      return `${readAll(node.children)}\n`
    case 'paragraph':
    case 'heading':
      return `${readAll(node.children)}\n\n`
    default:
      return 'children' in node ? readAll(node.children) : ''
  }
}
