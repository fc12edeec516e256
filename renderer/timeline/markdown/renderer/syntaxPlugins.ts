import type { Nodes, PhrasingContent, Root } from 'mdast'
import { mathFromMarkdown } from 'mdast-util-math'
import { combineExtensions } from 'micromark-util-combine-extensions'
import { defaultRemarkPlugins } from 'streamdown'
import type { PluggableList, Processor } from 'unified'
import { SKIP, visit } from 'unist-util-visit'
import type { VFile } from 'vfile'
import { parseUrl } from '../../../contracts/helpers/parseUrl.ts'
import { stripDriveLetterSlash } from '../../../frame/util/paths.ts'
import { buildLocalLinkUrl } from '../../../agents/transcript/localLinks.ts'
import { LINE_IN_WORDS, pathRefsIn, type ProjectPathRef } from '../../projectPathRef.ts'
import { decodePath } from '../../chatPaths.ts'
import { boundPlugin } from './boundPlugin.ts'
import { keepWrittenWords, linkAddresses } from './keepWrittenWords.ts'
import { takeOnlyMeantMarkup } from './meantMarkup.ts'
import { parserBudget, parseWithinBudget } from './parserBudget.ts'

type Extensions = { transforms?: unknown[] }[]

/**
 * Turns off the parser's own detection of web and email addresses in plain text. It tries every word as an
 * email address, and goes back to the last open bracket each time, which takes seconds for pasted JSON.
 * `linkAddresses` finds the addresses after parsing instead.
 */
export function leaveOutBareAddresses(this: Processor) {
  const data = this.data() as { micromarkExtensions?: unknown[]; fromMarkdownExtensions?: unknown[] }
  const without = { disable: { null: ['emailAutolink', 'wwwAutolink', 'protocolAutolink'] } }
  data.micromarkExtensions = [...(data.micromarkExtensions ?? []), without]
  data.fromMarkdownExtensions = (data.fromMarkdownExtensions as Extensions)
    .flat()
    .map(({ transforms: _transforms, ...extension }) => extension)
}

export function readFormulas(this: Processor) {
  const data = this.data() as { fromMarkdownExtensions?: unknown[] }
  data.fromMarkdownExtensions = [...(data.fromMarkdownExtensions ?? []), mathFromMarkdown()]
}

/**
 * Combines all extensions of the Markdown syntax once. The parser would do so for each block, which took a
 * fifth of its time. Also adds the time limit, so that no text can block the window.
 */
function combineSyntax(this: Processor) {
  const data = this.data() as { micromarkExtensions?: Parameters<typeof combineExtensions>[0] }
  data.micromarkExtensions = [combineExtensions([...(data.micromarkExtensions ?? []), parserBudget])]
  const parse = this.parser as (text: string, file: VFile) => Root
  this.parser = (text, file) => parseWithinBudget(text, () => parse(text, file))
}

/**
 * Removes bold inside bold. It looks the same, and thousands of asterisks would create as many nested
 * elements.
 */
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

type PathRefOptions = { parsePathRef: PathRefParser; folder?: string | undefined }

/** Turns paths in the text, and links that lead to a path, into links that open the file or folder. */
export function linkifyPathRefs({ parsePathRef, folder }: PathRefOptions) {
  const pattern = pathRefsIn(folder)
  return (tree: Root) =>
    visit(tree, (node, index, parent) => {
      if (node.type === 'link' && /^(?![a-z][a-z\d+.-]+:)[^#]|^file:/i.test(node.url)) {
        // Encode spaces and single percent signs, because not all agents do so. Some put a target with spaces
        // in angle brackets instead.
        const path = pathOfAddress(node.url.replace(/ |%(?![\da-f]{2})/gi, encodeURIComponent))
        const reference = parsePathRef(path) ?? parsePathRef(`./${path}`) // A name without an extension.
        if (reference) node.url = buildLocalLinkUrl({ ...reference, path: decodePath(reference.path) })
      }
      if (node.type === 'link' || node.type === 'linkReference') return SKIP
      if (node.type !== 'text' || !parent || index === undefined) return undefined
      const pieces = splitTextIntoPathLinks(node.value, pattern, parsePathRef)
      parent.children.splice(index, 1, ...pieces)
      return index + pieces.length
    })
}

/**
 * Returns the path in a `file:` address. The path is still percent-encoded, and includes the fragment, which
 * may be a line number.
 */
function pathOfAddress(address: string): string {
  const url = /^file:/i.test(address) ? parseUrl(address) : undefined
  return url
    ? stripDriveLetterSlash(`${url.hostname && `//${url.hostname}`}${url.pathname}${url.hash}`)
    : address
}

const LINE_BEHIND = new RegExp(`^${LINE_IN_WORDS}`)

function splitTextIntoPathLinks(
  text: string,
  pattern: RegExp,
  parsePathRef: PathRefParser,
): PhrasingContent[] {
  const pieces: PhrasingContent[] = []
  let end = 0
  for (const { 0: match, index } of text.matchAll(pattern)) {
    const value = match.replace(/\.+$/, '') // The full stop of the sentence.
    const named = parsePathRef(value)
    if (!named) continue
    const line = Number(LINE_BEHIND.exec(text.slice(index + value.length))?.[1])
    const reference = named.kind === 'file' && !named.line && line > 0 ? { ...named, line } : named
    pieces.push(
      { type: 'text', value: text.slice(end, index) },
      { type: 'link', url: buildLocalLinkUrl(reference), children: [{ type: 'text', value }] },
    )
    end = index + value.length
  }
  return [...pieces, { type: 'text', value: text.slice(end) }]
}

/** Keeps single line breaks, which Markdown would show as spaces. */
function keepLineBreaks() {
  return (tree: Root) =>
    visit(tree, 'text', (node, index, parent) => {
      if (!node.value.includes('\n')) return undefined
      const lines = node.value
        .split('\n')
        .flatMap((value): PhrasingContent[] => [{ type: 'break' }, { type: 'text', value }])
      parent!.children.splice(index!, 1, ...lines.slice(1))
      return index! + lines.length - 1
    })
}

/**
 * HTML tags that format text in a message. Any other tag is shown as it was written, because the message is
 * about the tag itself.
 */
const MESSAGE_TAGS =
  'a b blockquote br code dd del details dl dt em h1 h2 h3 h4 h5 h6 hr i img ins kbd li ol picture pre q rp rt ruby s ' +
  'samp source strike strong sub summary sup table tbody td tfoot th thead tr tt ul var video'
/** HTML tags that format text in a document, such as a previewed file. HTML comments are hidden. */
const DOCUMENT_TAGS =
  `${MESSAGE_TAGS} !-- p div span section article aside header footer main nav center font small big u mark abbr ` +
  'address caption col colgroup figure figcaption label wbr cite dfn time'

const syntaxOf = (tags: ReadonlySet<string>): PluggableList => [
  [(defaultRemarkPlugins.gfm as [never])[0], { singleTilde: false }],
  leaveOutBareAddresses,
  readFormulas,
  boundPlugin(takeOnlyMeantMarkup, { tags }),
  combineSyntax,
  boundPlugin(keepWrittenWords, { tags }),
  flattenStrongRuns,
  linkAddresses,
]
export const MESSAGE_SYNTAX = syntaxOf(new Set(MESSAGE_TAGS.split(' ')))
export const DOCUMENT_SYNTAX = syntaxOf(new Set(DOCUMENT_TAGS.split(' ')))
export const COMMENT_SYNTAX = [...DOCUMENT_SYNTAX, keepLineBreaks]
