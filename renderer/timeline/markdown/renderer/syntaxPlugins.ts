import type { Nodes, PhrasingContent, Root } from 'mdast'
import { mathFromMarkdown } from 'mdast-util-math'
import { math } from 'micromark-extension-llm-math'
import type { Processor } from 'unified'
import { SKIP, visit } from 'unist-util-visit'
import { buildLocalLinkUrl } from '../../../agents/transcript/localLinks.ts'
import { PROJECT_PATH_REF_PATTERN, type ProjectPathRef } from '../../../files/projectPathRef.ts'
import { decodePath } from '../../../thread-pane/pane/chatPaths.ts'

/**
 * While parsing, every word is tried as a mail address, and each try walks back to any open bracket: pasted JSON takes
 * seconds. These addresses are found in the finished tree as well.
 */
export function findBareAddressesAfterParsing(this: Processor) {
  const data = this.data() as { micromarkExtensions?: unknown[] }
  const without = { disable: { null: ['emailAutolink', 'wwwAutolink'] } }
  data.micromarkExtensions = [...(data.micromarkExtensions ?? []), without]
}

/** Math between dollar signs, `\( \)` and `\[ \]`. */
export function mathMarkdownPlugin(this: Processor) {
  const data = this.data() as { micromarkExtensions?: unknown[]; fromMarkdownExtensions?: unknown[] }
  data.micromarkExtensions = [...(data.micromarkExtensions ?? []), math({ singleDollarTextMath: true })]
  data.fromMarkdownExtensions = [...(data.fromMarkdownExtensions ?? []), mathFromMarkdown()]

  // "From $5 to $10" and "$HOME or $PATH" are no formulas: the closing sign of one follows no blank and precedes no digit.
  return (tree: Root, file: { toString(): string }) => {
    const source = file.toString()
    visit(tree, 'inlineMath', ({ position }, index, parent) => {
      const { start, end } = position!
      const written = source.slice(start.offset, end.offset)
      const isProse =
        /^\$[^$]/.test(written) && (/^\$\S[^]*\s\$$/.test(written) || /\d/.test(source.charAt(end.offset!)))
      if (isProse) parent!.children[index!] = { type: 'text', value: written }
    })
  }
}

/** Bold within bold looks no different, and thousands of asterisks would make as many levels. */
export function flattenStrongRuns() {
  return (tree: Root) => {
    const pending: Nodes[] = [tree]
    for (let node = pending.pop(); node; node = pending.pop()) {
      while (node.type === 'strong' && node.children.length === 1 && node.children[0]!.type === 'strong') {
        node.children = node.children[0]!.children
      }
      if ('children' in node) for (const child of node.children) pending.push(child)
    }
  }
}

export type PathRefParser = (candidate: string) => ProjectPathRef | undefined

const PATH_REF = new RegExp(PROJECT_PATH_REF_PATTERN, 'g')

/** Makes local links of the paths in running text, and of links that lead to one. */
export function linkifyPathRefs({ parsePathRef }: { parsePathRef: PathRefParser }) {
  return (tree: Root) =>
    visit(tree, (node, index, parent) => {
      if (node.type === 'link' && !/^(?:https?:\/\/|quorvane-local:\/\/|quorvane:)/i.test(node.url)) {
        // Agents encode the blanks in a link, or set it in angle brackets.
        const reference = parsePathRef(node.url.replace(/ |%(?![\da-f]{2})/gi, encodeURIComponent))
        if (reference) node.url = buildLocalLinkUrl({ ...reference, path: decodePath(reference.path) })
      }
      if (node.type === 'link' || node.type === 'linkReference') return SKIP
      if (node.type !== 'text' || !parent || index === undefined) return undefined
      const pieces = splitTextIntoPathLinks(node.value, parsePathRef)
      parent.children.splice(index, 1, ...pieces)
      return index + pieces.length
    })
}

function splitTextIntoPathLinks(text: string, parsePathRef: PathRefParser): PhrasingContent[] {
  const pieces: PhrasingContent[] = []
  let end = 0
  for (const { 0: match, index } of text.matchAll(PATH_REF)) {
    const value = match.replace(/\.+$/, '') // The full stop of its sentence.
    const reference = parsePathRef(value)
    if (!reference) continue
    pieces.push(
      { type: 'text', value: text.slice(end, index) },
      { type: 'link', url: buildLocalLinkUrl(reference), children: [{ type: 'text', value }] },
    )
    end = index + value.length
  }
  return [...pieces, { type: 'text', value: text.slice(end) }]
}
