import type { Html, Link, List, Nodes, Paragraph, Parents, PhrasingContent, Root, TableRow } from 'mdast'
import { SKIP, visit } from 'unist-util-visit'
import { splitAtAddresses } from '../text/webAddresses.ts'

type File = { toString(): string }

/**
 * Markdown drops some text without showing it, such as a link definition that no link uses. This plugin keeps
 * such text as it was written.
 */
export function keepWrittenWords({ tags }: { tags: ReadonlySet<string> }) {
  return (tree: Root, file: File) => {
    const source = file.toString()
    const written = ({ position }: Nodes) => source.slice(position?.start.offset, position?.end.offset)
    const used = new Set<string>()
    const usedNotes = new Set<string>()
    visit(tree, (node) => {
      if (node.type === 'linkReference' || node.type === 'imageReference') used.add(node.identifier)
      if (node.type === 'footnoteReference') usedNotes.add(node.identifier)
    })
    visit(tree, (node, index, parent) => {
      if (!parent || index === undefined) return undefined
      if (isIdentifier(node, written)) {
        parent.children[index] = { type: 'text', value: written(node) }
      } else if (node.type === 'link' && isCall(node, source)) {
        const link = written(node)
        const end = text(link.slice(link.lastIndexOf('](')))
        parent.children.splice(index, 1, text('['), ...node.children, end)
        return index
      } else if (node.type === 'definition' && !used.has(node.identifier)) {
        parent.children[index] = { type: 'paragraph', children: [text(written(node))] }
        return SKIP
      } else if (node.type === 'footnoteDefinition' && !usedNotes.has(node.identifier)) {
        const mark = text(`[^${node.label ?? node.identifier}]: `)
        const [first, ...rest] = node.children
        const words = first?.type === 'paragraph' ? first.children : []
        const begin: Paragraph = { type: 'paragraph', children: [mark, ...words] }
        parent.children.splice(index, 1, begin, ...(words.length > 0 ? rest : node.children))
        return index
      } else if (node.type === 'table') {
        for (const row of node.children) joinSpareCells(row, node.children[0]!.children.length)
      } else if (node.type === 'list' && node.ordered) {
        keepNumbers(node, written)
      }
      return undefined
    })
    showWrittenTags(tree, tags)
  }
}

const text = (value: string): PhrasingContent => ({ type: 'text', value })

/** Names such as `__init__` and `_private_name_` aren't emphasis. */
function isIdentifier(node: Nodes, written: (node: Nodes) => string): boolean {
  if (node.type === 'strong') return /^__[\p{L}\p{N}_]+__$/u.test(written(node))
  return node.type === 'emphasis' && /^_[\p{L}\p{N}]+(?:_[\p{L}\p{N}]+)+_$/u.test(written(node))
}

/** Whether a link is really code, such as `handlers[name](event)`. */
const isCall = ({ url, position }: Link, source: string) =>
  !/[/.#:]/.test(url) && /[\p{L}\p{N}_\])]\[$/u.test(source.slice(0, position!.start.offset! + 1).slice(-2))

/**
 * Keeps the numbers of a list's items as they were written, because "2. … 5. …" may refer to two steps of a
 * longer list. If all numbers are equal, the items are numbered automatically.
 */
function keepNumbers({ children }: List, written: (node: Nodes) => string): void {
  const numbers = children.map((item) => Number.parseInt(written(item), 10))
  if (new Set(numbers).size === 1) return
  for (const [index, item] of children.entries()) {
    if (numbers[index]! > 0) item.data = { hProperties: { value: String(numbers[index]) } }
  }
}

/** Merges the cells that a row has beyond its table's header, because they would be dropped. */
function joinSpareCells(row: TableRow, length: number): void {
  const spare = row.children.splice(length)
  row.children.at(-1)?.children.push(...spare.flatMap(({ children }) => [text(' | '), ...children]))
}

const TAGS = /<!--[^]*?-->|<(\/?)([a-z][a-z\d]*)(?=[\s/>])(?:"[^"]*"|'[^']*'|[^"'<>])*>/g
const VOID = new Set(['br', 'hr', 'img', 'input', 'source', 'wbr'])

type Tag = { parent: Parents; name: string; start: number; end: number; isDrawn: boolean }

/**
 * Shows tags as text if they aren't used as HTML, as in "Why does <details> stay closed". Otherwise, in a
 * block of HTML, `Array<string>` would lose `<string>`, and `if a <b` all text from `<b` to the next `>`.
 */
function showWrittenTags(tree: Root, drawn: ReadonlySet<string>): void {
  const tags = new Map<Html, Tag[]>()
  const open: Tag[] = []
  visit(tree, 'html', (node, _index, parent) => {
    const own: Tag[] = []
    tags.set(node, own)
    for (const { 0: whole, 1: slash, 2: name = '!--', index } of node.value.matchAll(TAGS)) {
      if (!drawn.has(name)) continue
      const tag = { parent: parent!, name, start: index, end: index + whole.length, isDrawn: false }
      own.push(tag)
      if (name === '!--' || VOID.has(name) || whole.endsWith('/>')) tag.isDrawn = true
      else if (!slash) open.push(tag)
      else {
        const isPair = (other: Tag) =>
          other.name === name && (other.parent === parent || isFlow(other.parent))
        const at = open.findLastIndex(isPair)
        if (at < 0) continue
        open[at]!.isDrawn = tag.isDrawn = true
        open.length = at
      }
    }
  })
  for (const [node, own] of tags) {
    const kept = own.filter(({ isDrawn }) => isDrawn)
    let end = 0
    const pieces = kept.flatMap((tag) => {
      const before = showBrackets(node.value.slice(end, tag.start))
      end = tag.end
      return [before, node.value.slice(tag.start, end)]
    })
    node.value = [...pieces, showBrackets(node.value.slice(end))].join('')
  }
}

const showBrackets = (html: string) => html.replace(/<(?=[a-z/!?])/gi, '&lt;')

const isFlow = ({ type }: Parents) => type !== 'paragraph' && type !== 'heading' && type !== 'tableCell'

/**
 * Turns web and email addresses in plain text into links. The parser could do so, but it takes too long and
 * often includes too much in a link.
 */
export function linkAddresses() {
  return (tree: Root) =>
    visit(tree, (node, index, parent) => {
      if (node.type === 'link' || node.type === 'linkReference') return SKIP
      if (
        node.type !== 'text' ||
        !parent ||
        index === undefined ||
        !/:\/\/|www\.|localhost:|@/i.test(node.value)
      )
        return undefined
      const pieces = splitAtAddresses(node.value, { withMail: true }).map((piece): PhrasingContent =>
        piece.url ? { type: 'link', url: piece.url, children: [text(piece.text)] } : text(piece.text),
      )
      parent.children.splice(index, 1, ...pieces)
      return index + pieces.length
    })
}
