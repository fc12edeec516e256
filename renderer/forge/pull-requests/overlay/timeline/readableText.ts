import type { Nodes } from 'mdast'
import { fromMarkdown } from 'mdast-util-from-markdown'
import { nestsTooDeep } from '../../../../timeline/markdown/text/plainText.ts'

/** What a reader sees of a text in Markdown, without its looks. Brings the parser: load it on first use. */
export function readableText(markdown: string): string {
  // The parser would run out of stack.
  if (nestsTooDeep(markdown)) return markdown
  return read(fromMarkdown(markdown))
    .replaceAll(/\n{3,}/g, '\n\n')
    .trim()
}

function read(node: Nodes): string {
  switch (node.type) {
    case 'text':
    case 'inlineCode':
      return node.value
    case 'code':
      return `${node.value}\n`
    case 'image':
    case 'imageReference':
      return node.alt ?? ''
    case 'break':
      return '\n'
    case 'html':
    case 'definition':
    case 'thematicBreak':
      return ''
    case 'listItem':
      return `• ${node.children.map(read).join('').trim()}\n`
    case 'list':
      return `${node.children.map(read).join('')}\n`
    case 'paragraph':
    case 'heading':
      return `${node.children.map(read).join('')}\n\n`
    default:
      return 'children' in node ? node.children.map(read).join('') : ''
  }
}
