import 'katex/dist/katex.min.css'
import type { Element, Root } from 'hast'
import rehypeKatex from 'rehype-katex'
import { defaultRehypePlugins, defaultUrlTransform, type UrlTransform } from 'streamdown'
import type { PluggableList } from 'unified'
import { SKIP, visit } from 'unist-util-visit'
import { isDownloadableLocalHref } from '../../../agents/transcript/localLinks.ts'
import { isPlayableVideoUrl } from '../../../state/conversation/projection/videos.ts'
import { type MediaRoots, pathOfMediaTarget, resolveLocalImageUrl } from '../../media/localMediaUrls.ts'
import { splitLongWords } from '../text/plainText.ts'
import { boundPlugin } from './boundPlugin.ts'
import { nestingSteps } from './htmlNesting.ts'

const RAW_HTML_MAX_DEPTH = 1000

type Schema = {
  tagNames: string[]
  attributes: Record<string, unknown[]>
  protocols: Record<string, string[]>
}

/**
 * The renderer's default plugin `harden` isn't used, because it blocks the relative addresses that we open
 * ourselves.
 */
const { raw, sanitize, undoubleClobberPrefix } = defaultRehypePlugins
const [sanitizer, schema] = sanitize as unknown as [(schema: Schema) => unknown, Schema]

/**
 * Renders formulas. Runs after the sanitiser, which would remove their styles. That is safe, because formulas
 * can't contain links, and their size is limited.
 */
const typesetMath = boundPlugin(rehypeKatex, { strict: false, maxSize: 20, errorColor: 'var(--danger)' })

export const PREVIEW_HTML_PLUGINS: PluggableList = [
  guardRawHtmlDepth,
  raw!,
  boundPlugin(sanitizer, schema),
  alignTableCells,
  followDirection,
  undoubleClobberPrefix!,
  typesetMath,
  divideLongWords,
]

/**
 * Returns the plugins that process the HTML in messages. `roots` are the folders that relative paths start
 * from.
 */
export const messageHtmlPlugins = (roots: MediaRoots): PluggableList => [
  guardRawHtmlDepth,
  raw!,
  // Pass the folders as a normal option, and not through `boundPlugin`, which hides options from the
  // renderer. The renderer caches a parser for each set of options, and these folders differ between
  // projects.
  [resolveMediaSources, roots],
  boundPlugin(sanitizer, extendSanitizeSchema(schema)),
  alignTableCells,
  followDirection,
  markFileLinkLists,
  dropNewlinesAfterBreaks,
  undoubleClobberPrefix!,
  typesetMath,
  divideLongWords,
]

/**
 * Keeps the addresses of local media and downloads, which the renderer removes by default. They are safe,
 * because our own elements show these files, and never put the address in a plain link.
 */
export const markdownUrlTransform: UrlTransform = (url, key, node) => {
  const isVideoTag = node.tagName === 'video' || node.tagName === 'source'
  const passes =
    (key === 'src' && node.tagName === 'img' && /^(?:quorvane-local:\/\/|data:image\/)/.test(url)) ||
    ((key === 'src' || key === 'href') && isPlayableVideoUrl(url, isVideoTag ? 'video/*' : undefined)) ||
    (key === 'href' && isDownloadableLocalHref(url))
  return passes ? url : defaultUrlTransform(url, key, node)
}

function extendSanitizeSchema({ tagNames, attributes, protocols, ...rest }: Schema): Schema {
  const withLocal = (allowed: string[] = []) => [...allowed, 'quorvane-local', 'file']
  return {
    ...rest,
    tagNames: [...tagNames, 'video', 'source'],
    attributes: { ...attributes, video: ['src', 'title'], source: ['src', 'type'] },
    protocols: { ...protocols, src: [...withLocal(protocols.src), 'data'], href: withLocal(protocols.href) },
  }
}

/** Shows HTML as text if it is nested too deeply for the plugins that run after this one. */
function guardRawHtmlDepth() {
  return (tree: Root) => {
    let depth = 0
    visit(tree, (node: { type: string; value?: string }) => {
      if (node.type !== 'raw') return
      const isTooDeep = nestingSteps(node.value!).some(
        ({ step }) => (depth = Math.max(0, depth + step)) > RAW_HTML_MAX_DEPTH,
      )
      if (!isTooDeep) return
      node.type = 'text'
      depth = 0
    })
  }
}

/**
 * Resolves the addresses of images and videos, including those in HTML tags, and those that are defined
 * further down in the text.
 */
function resolveMediaSources(roots: MediaRoots) {
  return (tree: Root) =>
    visit(tree, 'element', ({ tagName, properties }) => {
      if (!/^(?:img|video|source)$/.test(tagName) || typeof properties.src !== 'string') return
      properties.src = resolveLocalImageUrl(pathOfMediaTarget(properties.src), roots) ?? properties.src
    })
}

/**
 * Splits very long words, which the browser would take seconds to wrap. Skips code blocks, because
 * `CodeCopyFrame` would join their text again.
 */
function divideLongWords() {
  return (tree: Root) =>
    visit(tree, (node, index, parent) => {
      if (node.type === 'element' && node.tagName === 'pre') return SKIP
      if (node.type !== 'text' || !parent || index === undefined) return undefined
      const pieces = splitLongWords(node.value)
      if (pieces.length === 1) return undefined
      parent.children.splice(index, 1, ...pieces.map((value) => ({ type: 'text' as const, value })))
      return index + pieces.length
    })
}

/** Sets the direction of each block by its own first letter, because Arabic and Hebrew start on the right. */
function followDirection() {
  return ({ children }: Root) => {
    for (const child of children) if (child.type === 'element') child.properties.dir ??= 'auto'
  }
}

/** React doesn't support `valign`, so it becomes a style. */
function alignTableCells() {
  return (tree: Root) =>
    visit(tree, 'element', ({ properties }) => {
      const { vAlign } = properties
      if (vAlign === undefined) return
      delete properties.vAlign
      if (/^(?:top|middle|bottom|baseline)$/i.test(String(vAlign)))
        properties.style = `vertical-align: ${String(vAlign)}`
    })
}

/** Removes the line break after each `br`. Messages keep their line breaks, so it would count twice. */
function dropNewlinesAfterBreaks() {
  return (tree: Root) =>
    visit(tree, { tagName: 'br' }, (_break, index, parent) => {
      const next = parent?.children[index! + 1]
      if (next?.type === 'text') next.value = next.value.replace(/^\n/, '')
    })
}

/**
 * Marks a list that contains only links to documents, archives and similar files. It is shown as a row of
 * chips.
 */
function markFileLinkLists() {
  return (tree: Root) =>
    visit(tree, 'element', (list) => {
      const items = list.tagName === 'ul' ? contentOf(list) : []
      if (items.length === 0 || !items.every((item) => item.type === 'element' && holdsOnlyFileLink(item)))
        return
      list.properties.className = [
        ...((list.properties.className as string[] | undefined) ?? []),
        'quorvane-chat-file-list',
      ]
    })
}

function holdsOnlyFileLink(element: Element): boolean {
  const [only, other] = contentOf(element)
  if (other || only?.type !== 'element') return false
  if (only.tagName === 'p') return holdsOnlyFileLink(only)
  return only.tagName === 'a' && isDownloadableLocalHref(String(only.properties.href ?? ''))
}

const contentOf = ({ children }: Element) =>
  children.filter((child) => child.type !== 'text' || child.value.trim())
