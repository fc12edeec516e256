import type { Nodes } from 'mdast'
import { readMarkdown } from '../../../../timeline/markdown/renderer/parserBudget.ts'

/** Converts Markdown to plain text. Load this module lazily, because it includes the parser. */
export function readableText(markdown: string): string {
  try {
    return read(readMarkdown(markdown), withoutTags(markdown))
      .replaceAll(/\n{3,}/g, '\n\n')
      .trim()
  } catch {
    // Show the Markdown itself, because it takes too long to parse, or is nested too deeply for the stack.
    return markdown
  }
}

const TAG = /<\/?([a-z][a-z\d]*)(?=[\s/>])[^>]*>/g

/**
 * Removes HTML tags. Keeps text that only looks like a tag, such as `Array<string>`: it begins with a capital
 * letter, or is never closed.
 */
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
